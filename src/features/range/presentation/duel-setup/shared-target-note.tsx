/*
 * Tells what the two players will shoot at, as one note with an icon. `targetNote` goes from the
 * gravest state to the normal one and returns the first that fits, and the component reads the
 * targets through `useNotifier`, so the note follows their changes. A warning only changes the
 * words and colours: nothing here keeps the duel from starting.
 */
import AdsClickIcon from '@mui/icons-material/AdsClick';
import WarningIcon from '@mui/icons-material/Warning';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useNotifier } from '@/core/state';
import type { TargetsToHit } from '../../application/targets-to-hit';

interface Note {
  readonly title: string;
  readonly text: string;
  /** The duel can be played, and nobody can win it. */
  readonly isWarning?: boolean;
}

const promise = 'Оба привода стреляют по одной мишени. Выбирать мишень сейчас не нужно.';

/**
 * A hub that is away and a running demo come before the counts, so the counts are looked at only
 * when neither applies.
 */
function targetNote({ count, areInDemo, isHubAway }: TargetsToHit): Note {
  if (isHubAway) {
    return {
      title: 'TARGET HUB НЕ НА СВЯЗИ',
      text: 'Выключен, далеко или на другом планшете. Выстрелы посчитаем, а попадания могут не засчитаться.',
      isWarning: true,
    };
  }
  if (areInDemo) {
    return {
      title: 'ИДЁТ ДЕМО МИШЕНЕЙ',
      text: 'Оно само поднимает и опускает их. Остановите его в разделе «Мишени», чтобы играть по ним.',
      isWarning: true,
    };
  }
  // Has to come before the check of `standing`: with no targets at all none stands either, and the
  // note would ask to raise one that does not exist. An unknown `count` matches neither check and
  // gives no warning.
  if (count?.all === 0) {
    return {
      title: 'МИШЕНЕЙ НЕТ',
      text: 'Выстрелы посчитаем, но попасть нельзя: победителя не будет.',
      isWarning: true,
    };
  }
  if (count?.standing === 0) {
    return {
      title: 'ВСЕ МИШЕНИ ОПУЩЕНЫ',
      text: 'Попасть нельзя: поднимите хотя бы одну в разделе «Мишени».',
      isWarning: true,
    };
  }
  // An unknown count is treated like a full one, so no numbers are shown. With 3 of 5 standing the
  // text ends in «Стоит мишеней: 3 из 5.»
  const isWhole = !count || count.standing === count.all;
  const text = isWhole ? promise : `${promise} Стоит мишеней: ${count.standing} из ${count.all}.`;
  return { title: 'ОДНА ОБЩАЯ МИШЕНЬ', text };
}

/** What the two will shoot at. */
export function SharedTargetNote({ targets }: { targets: TargetsToHit }) {
  const { title, text, isWarning = false } = targetNote(useNotifier(targets));
  const Icon = isWarning ? WarningIcon : AdsClickIcon;
  return (
    <Box data-testid="duel-shared-target-note" sx={{ display: 'flex', gap: 1.5, alignItems: 'center', px: 0.5 }}>
      <Icon color={isWarning ? 'warning' : 'primary'} />
      <Box>
        <Typography variant="body2" color={isWarning ? 'warning' : undefined} sx={{ fontWeight: 700 }}>
          {title}
        </Typography>
        <Typography variant="body2" color="textSecondary">
          {text}
        </Typography>
      </Box>
    </Box>
  );
}
