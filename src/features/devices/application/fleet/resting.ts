import { delayAt } from '@/core/async';
import { StateError } from '@/core/errors';
import { isBlocked, playedElsewhereText, serialKey } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext } from './context';
import { readMemoryStatus } from './shots/shot-reading';

/*
 * A gun speaks with one console at a time. One that nobody needs has no link: it rests, every console of the hall hears
 * it, and whoever wants to do something with it links it then.
 */

/** After its last use a gun keeps its link for the next customer. */
const keptUs = 10e6;
/** So long at least it takes another console to look at a gun. */
const lookedAtUs = 1e6;
/** A gun that was only out of reach looks as if somebody had looked at it. Whoever is there does so again by then. */
const othersStayUs = 1800e6;
/** Whoever has looked at a gun so long ago may be gone. */
const othersLeaveUs = 120e6;
/** Its console has noticed by then that it has lost a gun, and links it again. */
export const missedUs = 5e6;
const lookPausesMs = [5000, 10_000, 20_000, 40_000, 80_000, 160_000, 320_000, 640_000];
/** Another console may just be looking at it. */
const reachMs = 12_000;

/** For each second of a link. */
export function mayRest(fleet: FleetContext, link: BoardLink, session: BoardSession): boolean {
  const nowUs = fleet.options.clock.monotonicUs();
  if (fleet.use.needs(link)) link.usedAtUs = nowUs;
  const { hasCanonicalIdleLimits, initialShots } = link.snapshot;
  // Nobody would notice when one is switched on that unlocks itself.
  const isSafe = hasCanonicalIdleLimits && !initialShots.value && fleet.options.ble.hears;
  const isRead = session.isAcquainted && session.isIdle;
  return isSafe && isRead && nowUs - link.usedAtUs >= keptUs && leavesGunsToOthers(fleet);
}

/** The only counter of a hall has no reason to. One at which nobody has ever played does not know whether it is alone. */
export function leavesGunsToOthers({ use, options }: FleetContext): boolean {
  const { armedBoards, clock } = options;
  const areSeen = clock.monotonicUs() - use.othersSeenAtUs < othersStayUs;
  return use.inPlay !== undefined && (areSeen || armedBoards.hasNeighbours || !armedBoards.isAtCounter);
}

/** A gun that somebody else has touched is looked at again, but two consoles must not do so in turns for ever. */
export function isLookDue({ options }: FleetContext, link: BoardLink): boolean {
  const nowUs = options.clock.monotonicUs();
  const isFree = nowUs - Math.max(link.advertisesSinceUs, link.touchedAtUs) >= missedUs;
  return link.mayHaveBeenArmed && isFree && nowUs - link.readAtUs >= delayAt(lookPausesMs, link.vainLooks) * 1000;
}

/** Whether it still stands as this console has left it: nothing else has to be read, and hardly anybody notices the look. */
export async function isAsBefore(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const { knownSession } = link;
  const { shots } = session.connection;
  if (!link.isResting || !shots) return false;
  const { limits } = await session.run((board) => link.limits.read(board));
  await readMemoryStatus(fleet, link, session, shots);
  if (!isBlocked(limits) || link.knownSession !== knownSession) return false;
  link.readAtUs = fleet.options.clock.monotonicUs();
  link.vainLooks += 1;
  return true;
}

/** Completes when the gun has a link. Fails when another console has been faster. */
export async function reach(fleet: FleetContext, connector: Connector, link: BoardLink): Promise<void> {
  link.usedAtUs = fleet.options.clock.monotonicUs();
  if (!link.isResting) return;
  await link.reaching.run(async () => {
    connector.chosen(link);
    await becomes(fleet, () => !link.isResting, reachMs);
    link.rest(false);
    if (link.readySession) return;
    const isPlayed = link.snapshot.playedElsewhere;
    throw new StateError(isPlayed ? playedElsewhereText : 'Плата выключена или на связи с другим планшетом');
  });
}

/** Nobody can say any more what a gun does that somebody else may have armed since it was looked at. */
export function doubtResting({ links, options }: FleetContext): void {
  const nowUs = options.clock.monotonicUs();
  for (const link of links.values()) {
    const isSilent = !link.session && nowUs - Math.max(link.heardAtUs, link.linkedUntilUs) > lookedAtUs;
    if (isSilent || link.mayHaveBeenArmed) link.rest(false);
  }
}

/** A gun that is there has no other reason to be silent for a moment. */
export function noticeOthers({ use, options }: FleetContext, link: BoardLink, silentForUs: number): void {
  if (silentForUs <= lookedAtUs) return;
  link.touchedAtUs = options.clock.monotonicUs();
  if (!link.isResting) return;
  use.othersSeenAtUs = link.touchedAtUs;
}

/** Others play in this hall, and nobody at this console. As long as they are gone all guns are at hand here. */
export function isVisitor({ links, use, options }: FleetContext): boolean {
  const areGone = options.clock.monotonicUs() - use.othersSeenAtUs > othersLeaveUs;
  const here = [...links.values()].filter(({ session, isResting }) => session || (isResting && areGone));
  return options.armedBoards.isVisitor(new Set(here.map(({ snapshot }) => serialKey(snapshot.serialNumber))));
}
