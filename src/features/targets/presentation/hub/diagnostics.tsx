/*
 * Builds a collapsible read-out of what the hub's link and journal report: the bridge session, the
 * clock's uncertainty and how shots were paired with falls. The outer section takes its figures
 * straight from the hub and passes the hub on to an inner component, which watches the journal's
 * evidence itself. A plain function turns each pairing into a line of text. The hub is only read
 * here, never commanded.
 */
import ExpandMoreIcon from '@mui/icons-material/ExpandMore';
import Accordion from '@mui/material/Accordion';
import AccordionDetails from '@mui/material/AccordionDetails';
import AccordionSummary from '@mui/material/AccordionSummary';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { usePacedNotifier } from '@/core/state';
import type { TargetHub } from '../../hardware/application/target-hub';
import { bootIdHex, type ShotTargetMatch } from '../../hardware/domain';

/**
 * Caps the list to the tail of `matches`, printed backwards: of 7 matches, the 7th down to the 3rd
 * are shown. `slice` makes a copy first, so `reverse` leaves the journal's own array in order.
 */
const mostMatches = 5;

/** Whether the hub's clock and the pairing of shots with falls work, for whoever has to find out why not. */
export function HubDiagnosticsSection({ hub }: { hub: TargetHub }) {
  const { journal } = hub;
  const { session } = hub.link;
  return (
    <Accordion disableGutters slotProps={{ transition: { unmountOnExit: true } }}>
      <AccordionSummary expandIcon={<ExpandMoreIcon />}>Диагностика</AccordionSummary>
      <AccordionDetails>
        <Stack spacing={1}>
          {session && (
            <Typography variant="body2">
              {`Bridge v${session.info.protocolVersion} · boot ${bootIdHex(session.info.bootId)}`}
            </Typography>
          )}
          {journal.clockUncertaintyUs !== undefined && (
            <Typography variant="body2">{`Синхронизация: ±${Math.round(journal.clockUncertaintyUs)} мкс`}</Typography>
          )}
          <ShotCorrelation hub={hub} />
        </Stack>
      </AccordionDetails>
    </Accordion>
  );
}

function ShotCorrelation({ hub }: { hub: TargetHub }) {
  const { evidence, discardedCount } = hub.journal;
  // Called for its effect alone: the evidence is read from the same object below, and without this
  // call the counts would wait for a render of the parent.
  usePacedNotifier(evidence);
  const { matches, unmatchedShots, unmatchedTransitions, uncertainShots, uncertainTransitions } = evidence.correlation;
  // A shot lands in one of three lists, so 3 matched, 1 unmatched and 2 uncertain make 6. Falls
  // are not summed this way; their total comes from the evidence.
  const shotCount = matches.length + unmatchedShots.length + uncertainShots.length;
  // The sum is compared with zero, so a single uncertain fall or a single discarded entry is
  // enough for the warning.
  const hasSkipped = uncertainShots.length + uncertainTransitions.length + discardedCount > 0;
  return (
    <>
      <Typography sx={{ fontWeight: 700 }}>Сопоставление выстрелов</Typography>
      <Typography variant="body2">
        {`Выстрелов: ${shotCount} · падений: ${evidence.fallCount} · совпадений: ${matches.length}`}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        Используются синхронизированные журналы всех подключённых приводов Kelo; идентификатор привода берётся из NRF
        ID.
      </Typography>
      {hasSkipped && (
        <Typography variant="body2" sx={{ color: 'warning.main' }}>
          {`Автосопоставление пропущено: низкая точность времени (выстрелов ${uncertainShots.length}, мишеней ${uncertainTransitions.length}) или старая эпоха хаба (${discardedCount}).`}
        </Typography>
      )}
      {matches.length === 0 ? (
        <Typography variant="body2">
          Ожидаю журнал Palvex V2 и события мишеней с синхронизированным временем.
        </Typography>
      ) : (
        matches
          .slice(-mostMatches)
          .reverse()
          .map((match) => (
            <Typography key={match.shot.captureKey} variant="body2">
              {matchText(match)}
            </Typography>
          ))
      )}
      {unmatchedShots.length + unmatchedTransitions.length > 0 && (
        <Typography variant="body2">
          {`Без пары: выстрелов ${unmatchedShots.length}, падений ${unmatchedTransitions.length}`}
        </Typography>
      )}
    </>
  );
}

function matchText({ shot, transition, delayUs, correlationConfidence, ambiguous }: ShotTargetMatch): string {
  // The delay arrives in microseconds: 12345 becomes 12.345 ms and is printed as 12.3.
  const delay = `${(delayUs / 1000).toFixed(1)} мс`;
  // Confidence is a fraction, so 0.876 is printed as 88%.
  const confidence = `${Math.round(correlationConfidence * 100)}%`;
  const match = `${shot.deviceIdentity} → мишень №${transition.address} · ${delay} · ${confidence}`;
  return ambiguous ? `${match} · неоднозначно` : match;
}
