/*
 * Installs a batch device by device and tells a BatchProgress how each one ends. Before a device
 * it waits for the hub, then installs; a target whose session changed during a failed attempt is
 * waited for and tried once more. install checks the hub, the board and the release directly
 * before each attempt, because they may have changed since the batch was made.
 */
import { pollUntil } from '@/core/async';
import type { TargetHub } from '../../../hardware/application/target-hub';
import { FirmwareSiteException, TargetCatalogVersion, TargetHubException } from '../../../hardware/domain';
import { isHubIdle } from '../../hub/hub-state';
import { targetErrorText } from '../../target-error-text';
import type { BatchProgress } from './batch-progress';
import type { FirmwareBatch, FirmwareOffer } from './firmware-batch';

const hubIsBack = { everyMs: 500, withinMs: 120_000 };
const targetHasFailed = 'Пропущено из-за ошибки обновления мишени';
const siteIsOut = 'Сайт с прошивками недоступен. Проверьте интернет: обновление будет предложено снова.';

/**
 * One device after another. A failed one does not stop the other targets, but the hub is then left as it is. Without the
 * site there is nothing to install: false, the rest can be offered again when it is back.
 */
export async function installBatch(hub: TargetHub, batch: FirmwareBatch, progress: BatchProgress): Promise<boolean> {
  const failures: string[] = [];
  let isSiteThere = true;
  for (const offer of batch.offers) {
    // While the site is away the hub gets no note, since a failed target is then not what holds it
    // back. A skipped device adds no failure.
    const isHubAfterFailure = isSiteThere && offer.address === undefined && failures.length > 0;
    if (isHubAfterFailure || progress.isStopRequested || !isSiteThere) {
      progress.end(offer, 'skipped', isHubAfterFailure ? targetHasFailed : undefined);
      continue;
    }
    progress.start(offer);
    try {
      await untilHubIsBack(hub, batch, progress);
      // A stop request also ends the wait above, so it is asked for again before anything is
      // installed.
      if (progress.isStopRequested) {
        progress.end(offer, 'skipped');
        continue;
      }
      await installDespiteBreaks(hub, batch, offer);
      progress.end(offer, 'completed');
    } catch (error) {
      isSiteThere = !(error instanceof FirmwareSiteException);
      failures.push(isSiteThere ? `${offer.title}: ${targetErrorText(error)}` : siteIsOut);
      progress.end(offer, 'failed');
    }
  }
  progress.finish(failures);
  return isSiteThere;
}

/** A target whose link broke may have got all of its firmware, or none: as soon as it answers again that shows. */
async function installDespiteBreaks(hub: TargetHub, batch: FirmwareBatch, offer: FirmwareOffer): Promise<void> {
  const { session } = hub.link;
  try {
    await install(hub, batch, offer);
  } catch (error) {
    const { address, uid = '' } = offer;
    // With an unchanged session no link was lost, so the error goes straight on. The hub itself is
    // not tried a second time.
    if (address === undefined || hub.link.session === session) throw error;
    const isBack = () => {
      const node = hub.targets.nodes.get(address);
      const isThere = node?.online === true && node.identity.uidHex === uid && !hub.firmware.isUnconfirmed(uid);
      return (isHubIdle(hub, 'update') && isThere) || undefined;
    };
    // When the wait runs out, the error of the first attempt is reported, not that of the wait.
    await pollUntil(isBack, hubIsBack).catch(() => {
      throw error;
    });
    // If the firmware did arrive, install finds no newer release and a sufficient version, and
    // returns without another transfer. A second error goes to the caller.
    await install(hub, batch, offer);
  }
}

/** A link that breaks for a moment ends no batch. Whoever is not back in time fails by itself. */
async function untilHubIsBack(hub: TargetHub, batch: FirmwareBatch, progress: BatchProgress): Promise<void> {
  const isDecided = () => isHubIdle(hub, 'update') || isOtherHub(hub, batch) || progress.isStopRequested || undefined;
  await pollUntil(isDecided, hubIsBack).catch(() => undefined);
}

function isOtherHub(hub: TargetHub, { session }: FirmwareBatch): boolean {
  // A missing session is not another hub. remoteId is compared because the same hub may come back
  // with a new session object.
  return hub.link.session !== undefined && hub.link.session.peripheral.remoteId !== session.peripheral.remoteId;
}

async function install(hub: TargetHub, batch: FirmwareBatch, offer: FirmwareOffer): Promise<void> {
  const { address, uid, release } = offer;
  if (isOtherHub(hub, batch)) throw new TargetHubException('подключён другой Target Hub');
  const identity = address === undefined ? undefined : hub.targets.nodes.get(address)?.identity;
  // For the hub both sides are undefined and it passes; a target missing from the nodes has no uid
  // to match and is turned away.
  if (identity?.uidHex !== uid) throw new TargetHubException('плата на адресе RS-485 изменилась');

  const { firmware } = hub;
  // Asked anew, so what gets installed is the release offered now, even if the batch holds another
  // one.
  const update =
    address === undefined ? firmware.offers.hubFirmwareUpdate : firmware.offers.targetFirmwareUpdate(address);
  if (!update) {
    const installed = address === undefined ? hub.link.session?.firmwareRevision : identity?.firmwareVersion;
    if (isAtLeast(installed, release.version)) return;
    throw new TargetHubException('обновление больше недоступно');
  }
  const order = address === undefined ? {} : { targetAddress: address, confirmInstall: async () => true };
  // A false result has to become an error, or installBatch would record the device as completed.
  if (!(await firmware.installFirmwareRelease(update, order))) throw new TargetHubException('обновление не выполнено');
}

function isAtLeast(installed: string | undefined, wanted: string): boolean {
  // A version that cannot be read counts as not new enough, so install throws instead of taking
  // the device as updated. An equal version is enough: 1.5.0 meets 1.5.0.
  const [present, least] = [installed, wanted].map((text) => TargetCatalogVersion.tryParse(text ?? ''));
  return present !== undefined && least !== undefined && present.compareTo(least) >= 0;
}
