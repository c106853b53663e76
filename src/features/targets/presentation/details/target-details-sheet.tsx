/*
 * Shows one target in a sheet with tabs for control, sensors, settings and device, above which
 * stand notices about its link and state. One set of details is opened for the life of the sheet
 * and handed to the sections, so they share the same target, readings and tuning. Choosing a tab
 * may also ask the target for fresh data. While the hub has no node for the target, a smaller
 * sheet explains the wait instead, and the details stay open underneath.
 */
import RefreshIcon from '@mui/icons-material/Refresh';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { unawaited } from '@/core/log';
import { openSheet, Sheet } from '@/core/ui';
import type { TargetHub } from '../../hardware/application/target-hub';
import type { TargetNode } from '../../hardware/domain';
import { FirmwareProgressLine } from '../firmware/progress-line';
import { firmwareProgress, hasTrialSettings, targetTitle, trialSettingsText } from '../hub/hub-state';
import { TargetControlsPanel } from './controls/controls-panel';
import { MotionButtons } from './controls/motion-buttons';
import {
  type TargetDetailsSection,
  TargetDetailsTabs,
  type TargetSettingsSection,
  TargetSettingsTabs,
} from './details-tabs';
import { DeviceSection } from './device-section';
import { type OpenedTarget, type TargetAccess, targetIsSilent } from './opened-target';
import { PlacementSection } from './placement/placement-section';
import type { PlaceReports } from './placement/target-relocation';
import { TargetSensorsPanel } from './sensors/sensors-panel';
import { ConfigurationEditor } from './settings/configuration-editor';
import { useOpenedDetails } from './target-details';

/**
 * The fields inherited from TargetAccess are gathered by the sheet with a rest pattern and passed
 * on whole when the details are made.
 */
interface TargetDetailsProps extends TargetAccess {
  readonly controller: TargetHub;
  readonly address: number;
  /** Opens the firmware of the shown target. */
  readonly onOpenFirmware: (node: TargetNode) => Promise<unknown>;
  readonly places: PlaceReports;
}

/**
 * Shared by the full sheet and the one for a missing target, so the height does not jump when one
 * takes the place of the other.
 */
const sheetHeight = 0.9;

/** Ends when the sheet is closed. */
export async function showTargetDetailsSheet(props: TargetDetailsProps): Promise<void> {
  await openSheet(() => <TargetDetailsSheet {...props} />);
}

/** All that is done to one target by hand. */
export function TargetDetailsSheet({ controller, address, onOpenFirmware, places, ...access }: TargetDetailsProps) {
  // This and the state hooks below must stay above the early return, because React needs the same
  // hooks in the same order whether or not the node is there.
  const details = useOpenedDetails(controller, address, access);
  const [section, setSection] = useState<TargetDetailsSection>('control');
  const [settingsSection, setSettingsSection] = useState<TargetSettingsSection>('motor');
  const { target, readings } = details;
  const { node } = target;
  // Past this line the node is known to exist, which the sections and the title rely on.
  if (!node) return <MissingTarget target={target} />;

  const select = (next: TargetDetailsSection) => {
    // Pressing the tab already shown does nothing, so it does not send another question to the
    // target.
    if (next === section) return;
    setSection(next);
    // A full refresh reads the configuration and the Hall calibration too; the timer of the
    // readings asks for the sensors alone once the settings are known.
    if (next === 'sensors') void readings.refresh({ full: true });
    // The lifetime counter is not part of the regular reading, so it is asked for when its section
    // is opened.
    if (next === 'device') void readings.refreshLifetime();
  };
  // Functions and not ready elements, so that only the chosen section is built at each redraw.
  const contents: Readonly<Record<TargetDetailsSection, () => ReactNode>> = {
    // The node is copied with the status from the readings, which is the freshly read one when
    // there is one and the hub's own otherwise.
    control: () => <TargetControlsPanel node={{ ...node, status: readings.status }} details={details} />,
    sensors: () => <TargetSensorsPanel details={details} />,
    // The settings tab has two parts of its own. Their choice is kept in the sheet, so it survives
    // a visit to another tab.
    settings: () =>
      settingsSection === 'motor' ? (
        <ConfigurationEditor details={details} />
      ) : (
        <PlacementSection node={node} details={details} places={places} />
      ),
    device: () => (
      <DeviceSection
        node={node}
        details={details}
        onOpenFirmware={(shown) => unawaited(onOpenFirmware(shown), 'open the firmware of a target')}
      />
    ),
  };
  return (
    <Sheet
      testId="target-details"
      title={targetTitle(node)}
      subtitle={<LinkLine target={target} />}
      height={sheetHeight}
      top={
        <>
          <Notices target={target} />
          <TargetDetailsTabs selected={section} onSelect={select} />
          {section === 'settings' && <TargetSettingsTabs selected={settingsSection} onSelect={setSettingsSection} />}
        </>
      }
      footer={<MotionButtons details={details} />}
    >
      <FromTop key={`${section} ${settingsSection}`}>{contents[section]()}</FromTop>
    </Sheet>
  );
}

/**
 * Shows the address the opened target holds now, not the one the sheet was called with.
 */
function LinkLine({ target }: { target: OpenedTarget }) {
  return (
    <Box component="span" sx={{ color: target.isOnline ? 'success.main' : 'text.secondary' }}>
      {`${target.isOnline ? 'На связи' : 'Нет связи'} · RS-485 №${target.address}`}
    </Box>
  );
}

/** While its address is changed a target stands at neither. */
function MissingTarget({ target }: { target: OpenedTarget }) {
  // The order of the cases matters: firmware progress explains the absence best, and a changed
  // identity is announced only when no operation is under way, since an operation may itself be
  // what made the node disappear. Whatever is left is shown as waiting.
  const progress = firmwareProgress(target.hub, target.address);
  return (
    <Sheet testId="target-details" title="Мишень" height={sheetHeight}>
      {progress ? (
        <FirmwareProgressLine progress={progress} />
      ) : target.identityState === 'changed' && !target.isBusy ? (
        <Typography>Подключено другое устройство. Выберите мишень заново.</Typography>
      ) : (
        <Waiting>{target.isSilent ? targetIsSilent : 'Восстановление связи с мишенью…'}</Waiting>
      )}
    </Sheet>
  );
}

/**
 * The status role lets screen readers announce the text when it changes, without moving the focus.
 */
function Waiting({ children }: { children: ReactNode }) {
  return (
    <Box role="status" sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
      <CircularProgress size={16} color="inherit" sx={{ flex: 'none' }} />
      <Typography variant="body2" color="textSecondary">
        {children}
      </Typography>
    </Box>
  );
}

/**
 * Gathers the messages that hold for all tabs. Several can be shown at once, since each has its
 * own condition.
 */
function Notices({ target }: { target: OpenedTarget }) {
  const { error, identityState, isInDemo } = target;
  // A target restarts into its new firmware: that it is away for a moment is no news.
  const progress = firmwareProgress(target.hub, target.address);
  // Kept as a separate flag because it also silences the notice about trial settings below.
  const isChanged = identityState === 'changed' && !progress;
  const isRecovering = target.isRecovering && !progress;
  // Trial settings are looked up by the UID of the opened target, so the notice is withheld once
  // another device answers in its place.
  const isOfTrial = !isChanged && hasTrialSettings(target.hub, target.uid);
  // A refusal is worth telling only when nothing more obvious explains it: being offline, an
  // update of the firmware and a running operation each have their own sign.
  const refusal = target.isOnline && !progress && !target.isBusy ? target.controlRefusal : undefined;
  // Without this the padded box would leave an empty strip above the tabs. A new kind of notice
  // has to be added to this condition as well, or it will not appear by itself.
  if (!error && !isChanged && !isRecovering && !isInDemo && !progress && !isOfTrial && !refusal) return null;
  return (
    <Box sx={{ px: 2, pt: 1.5, pb: 0.5, display: 'flex', flexDirection: 'column', gap: 1, flex: 'none' }}>
      {isChanged && (
        <Alert severity="warning">Подключено другое устройство. Закройте окно и выберите мишень заново.</Alert>
      )}
      <FirmwareProgressLine progress={progress} />
      {isInDemo && <Alert severity="info">Демо выполняется…</Alert>}
      {refusal && <Alert severity="info">{refusal}</Alert>}
      {isOfTrial && <Alert severity="warning">{trialSettingsText}</Alert>}
      {isRecovering && (
        <Waiting>
          {target.isSilent
            ? targetIsSilent
            : 'Восстановление связи… Настройки включатся после проверки Target Hub, адреса и UID мишени.'}
        </Waiting>
      )}
      {error && (
        <Alert
          data-testid="target-operation-error"
          severity="error"
          variant="outlined"
          action={
            error.retry && (
              <Button
                color="inherit"
                size="small"
                startIcon={<RefreshIcon />}
                disabled={!target.canConfigure}
                onClick={() => void error.retry?.()}
              >
                Повторить
              </Button>
            )
          }
        >
          {error.text}
        </Alert>
      )}
    </Box>
  );
}

/** A section begins at its beginning, however far the one before was scrolled. */
function FromTop({ children }: { children: ReactNode }) {
  const top = useRef<HTMLDivElement>(null);
  // Runs once for each mount. The sheet gives this component a key made of both tab choices, so
  // going from "control motor" to "sensors motor" mounts it anew, and the layout effect resets the
  // scroll before the browser paints.
  useLayoutEffect(() => {
    // Scrolls the direct parent, so this works only as long as no other element is put between
    // this div and the one that scrolls.
    top.current?.parentElement?.scrollTo({ top: 0 });
  }, []);
  return <div ref={top}>{children}</div>;
}
