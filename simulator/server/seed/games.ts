/*
 * Invents the games of the past, with players, lanes, shots and audit lines. seedGames and
 * playBusyDays only choose the instants at which games start; a SeedGame then derives the rest
 * from its index and a shared random generator. The index settles what must be predictable, such
 * as preset, operator, lanes and cancellation, while the generator gives shot intervals and hits.
 * Since every draw moves the generator on, one more draw anywhere changes all games after it.
 * Devices must already be in the world.
 */
import type { SimAdjustment, SimGame, SimLane, SimPlayer, SimPreset } from '../games/game-records';
import { catalogueOf } from '../games/presets';
import { countShot } from '../games/shots';
import type { SimDevice } from '../records';
import { refuseField } from '../server-error';
import type { ServerWorld } from '../world';
import { SeedRandom } from './random';

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const day = 24 * hour;
/**
 * Also separates the logged start of a game from its first possible shot time, see play().
 */
const countdownMs = 3 * second;

/** Both zones keep one offset all year. */
const places = [
  { name: 'arena', locationId: 'loc_arena', utcOffset: 3 * hour, operators: ['usr_operator', 'usr_admin'] },
  { name: 'north', locationId: 'loc_north', utcOffset: 5 * hour, operators: ['usr_owner'] },
] as const;
type Place = (typeof places)[number];

const pastDays = 27;
const openingHour = 10;
/**
 * Starting hours, not closing time: 10 to 20 o'clock, so the last game may begin at 20:35.
 */
const openHours = 11;

/**
 * Players come first because lanes() looks them up. Both places draw from one generator, so the
 * games at the arena also influence those in the north. The index starts again at 0 for each
 * place, which the place name in the id makes up for.
 */
export function seedGames(world: ServerWorld): void {
  seedPlayers(world);
  const random = new SeedRandom(20_25);
  for (const place of places) {
    const devices = [...world.devices.values()].filter(({ locationId }) => locationId === place.locationId);
    if (devices.length === 0) continue;
    const starts = startTimes(world.now(), place, random);
    for (const [index, startedAt] of starts.entries())
      new SeedGame(world, place, devices, random, index).play(startedAt);
  }
}

function seedPlayers(world: ServerWorld): void {
  const players: Omit<SimPlayer, 'organizationId'>[] = [
    { id: 'ply_1', displayName: 'Анна Смирнова', externalReference: 'A-101' },
    { id: 'ply_2', displayName: 'Борис Ильин', notes: 'Левша.' },
    { id: 'ply_3', displayName: 'Вера Котова' },
  ];
  for (const player of players) world.players.set(player.id, { organizationId: 'org_demo', ...player });
}

/** Three to seven games on each past day, never two in one hour, then four within the last hours. */
function startTimes(now: number, place: Place, random: SeedRandom): number[] {
  // Midnight in the local time of the place, as a UTC instant. At 22:30 UTC with an offset of 3
  // hours it is already 01:30 of the next day there, so the result is 21:00 UTC.
  const midnight = Math.floor((now + place.utcOffset) / day) * day - place.utcOffset;
  const starts: number[] = [];
  for (let daysAgo = pastDays; daysAgo > 0; daysAgo -= 1) {
    const hours = Array.from({ length: openHours }, (_, index) => openingHour + index);
    const games = random.between(3, 7);
    // Striking out random hours, rather than drawing them, keeps the rest distinct and in
    // ascending order.
    while (hours.length > games) hours.splice(random.between(0, hours.length - 1), 1);
    // A start at minute 35 leaves 25 minutes before the next hour, just enough for 500 shots at
    // the slowest interval of 3 seconds.
    for (const at of hours) starts.push(midnight - daysAgo * day + at * hour + random.between(0, 35) * minute);
  }
  // Also right after midnight somebody has played today.
  const between = Math.min(20 * minute, Math.floor((now - midnight) / 5));
  // Oldest first. At 00:50 the gap is a fifth of 50 minutes, so the games began 40, 30, 20 and 10
  // minutes ago, all of them today; from 01:40 on it stays at 20 minutes.
  return [...starts, ...[4, 3, 2, 1].map((games) => now - games * between)];
}

export interface BusyDays {
  readonly locationId: string;
  /** Instants in milliseconds; `to` is no longer one of them. */
  readonly from: number;
  readonly to: number;
  /**
   * Spread evenly over the opening hours; 0 plays nothing.
   */
  readonly gamesPerDay: number;
}

/** A range that is never empty: as many games on each day as wanted, all through the opening hours. */
export function playBusyDays(world: ServerWorld, { locationId, from, to, gamesPerDay }: BusyDays): void {
  // An unknown location is refused with status 400 before anything is played, as refuseField
  // throws.
  const place = places.find((one) => one.locationId === locationId) ?? refuseField('location_id');
  const devices = [...world.devices.values()].filter((device) => device.locationId === locationId);
  // Seeded with the start of the range, so the same range draws the same numbers.
  const random = new SeedRandom(from);
  // Counts the games of all places, so the new ids lie beyond those that seedGames gave at this
  // one.
  let index = world.games.size;
  // `from` is taken as local midnight, for the opening hour is added to it. A day that has begun
  // before `to` is played in full: a range of a day and a half gives two days.
  for (let midnight = from; midnight < to; midnight += day) {
    for (let game = 0; game < gamesPerDay; game += 1) {
      // With 22 games a day the step is 30 minutes: 10:00, 10:30 and so on up to 20:30.
      const startedAt = midnight + openingHour * hour + Math.floor((game * openHours * hour) / gamesPerDay);
      index += 1;
      new SeedGame(world, place, devices, random, index).play(startedAt);
    }
  }
}

/**
 * What plan() settles before any lane exists. Without `seconds` only the number of shots ends the
 * game.
 */
interface GamePlan {
  readonly title: string;
  readonly shots: number;
  readonly seconds?: number;
  readonly amountMinor: number;
  readonly currency: string;
  readonly isDuel: boolean;
}

const addedShots = 5;

/**
 * Whether five more shots fit into the time even at the slowest pace, which must stay in step with
 * the 3000 ms in shoot(). 20 shots need 25 times 3, or 75 seconds: a limit of 60 is too short, one
 * of 90 will do, and no limit does too.
 */
function hasTimeForMore({ shots = 0, timeSeconds = Number.POSITIVE_INFINITY }: SimPreset): boolean {
  const slowestSeconds = 3;
  return (shots + addedShots) * slowestSeconds <= timeSeconds;
}

/** One game of the past with its lanes, shots, added limits and lines in the audit log. */
class SeedGame {
  private readonly world: ServerWorld;
  private readonly place: Place;
  private readonly devices: readonly SimDevice[];
  private readonly random: SeedRandom;
  private readonly index: number;
  private readonly id: string;
  private readonly operator: string;
  private readonly isExtended: boolean;

  constructor(world: ServerWorld, place: Place, devices: readonly SimDevice[], random: SeedRandom, index: number) {
    this.world = world;
    this.place = place;
    this.devices = devices;
    this.random = random;
    this.index = index;
    // Indexes 3, 13, 23 and so on get extra shots on their first lane.
    this.isExtended = index % 10 === 3;
    this.id = `gam_${place.name}_${index + 1}`;
    // Operators take turns. The fallback only satisfies the type, as the remainder is within the
    // list.
    this.operator = place.operators[index % place.operators.length] ?? place.operators[0];
  }

  /**
   * Stores the game with its final status first, then logs, shoots and sets the end. The end can't
   * be known earlier because it depends on the random intervals.
   */
  play(startedAt: number): void {
    const plan = this.plan();
    // Indexes 7, 22, 37 and so on. They end in 7 or 2, so a cancelled game is never an extended
    // one.
    const isCancelled = this.index % 15 === 7;
    const lanes = this.lanes(plan);
    const game: SimGame = {
      id: this.id,
      organizationId: 'org_demo',
      locationId: this.place.locationId,
      clientRequestId: `seed-${this.id}`,
      title: plan.title,
      shotLimit: plan.shots,
      timeLimitMs: plan.seconds && plan.seconds * second,
      finishRule: 'first_limit',
      countdownMs,
      price: { amountMinor: plan.amountMinor, currency: plan.currency },
      createdAt: startedAt - countdownMs - second,
      createdBy: this.operator,
      status: isCancelled ? 'cancelled' : 'finished',
      startedAt,
      startedBy: this.operator,
      pauseAccumulatedMs: 0,
      endedBy: this.operator,
      endReason: isCancelled ? 'cancelled' : 'limits_reached',
      lanes,
      adjustments: [],
    };
    // The stored object is the one changed below: extend() adds adjustments to it, and endedAt
    // follows after the last shot.
    this.world.games.set(game.id, game);
    this.log('game.create', game.createdAt, { lanes: lanes.length });
    // Created 4 seconds before startedAt and started 3 before it, which leaves room for the
    // countdown.
    this.log('game.start', game.createdAt + second);
    // A cancelled game stops halfway, rounded up: 10 of 20 shots, 8 of 15.
    const lastShots = lanes.map((lane, index) => {
      const limit = isCancelled ? Math.ceil(plan.shots / 2) : plan.shots;
      return this.shoot(game, lane, { limit, seconds: plan.seconds, isExtended: this.isExtended && index === 0 });
    });
    // In a duel the slower lane decides.
    game.endedAt = Math.max(...lastShots) + second;
    this.log(isCancelled ? 'game.cancel' : 'game.finish', game.endedAt, { reason: game.endReason });
  }

  private plan(): GamePlan {
    // Index 50 is reached on the arena's past days alone, as 27 days with at least three games
    // make 81. It is neither a duel nor cancelled nor extended.
    if (this.place.name === 'arena' && this.index === 50)
      return { title: 'Марафон', shots: 500, amountMinor: 500_000, currency: 'RUB', isDuel: false };
    const presets = catalogueOf(this.world, this.place.locationId).presets;
    const isDuel = this.index % 6 === 5 && this.devices.length > 1;
    const fitting = presets.filter(
      (preset) => preset.isDuel === isDuel && (!this.isExtended || hasTimeForMore(preset)),
    );
    // The catalogue must hold a fitting preset for each case, also for a duel with time for more
    // shots: index 23 is both. With none, the cast hides an undefined that fails at preset.name.
    const preset = fitting[this.index % fitting.length] as SimPreset;
    const inDollars = this.place.name === 'arena' && this.index === 51;
    return {
      title: preset.name,
      shots: preset.shots ?? 0,
      seconds: preset.timeSeconds,
      ...(inDollars ? { amountMinor: 1500, currency: 'USD' } : preset.price),
      isDuel,
    };
  }

  private lanes({ isDuel, shots, seconds }: GamePlan): SimLane[] {
    const first = this.index % this.devices.length;
    // Turns the list so that the boards take turns. With three boards, index 5 begins at the
    // third; being a duel, it takes the third and the first.
    const used = [...this.devices.slice(first), ...this.devices.slice(0, first)].slice(0, isDuel ? 2 : 1);
    return used.map((device, position) => {
      // With three seeded players, remainders 3 and 4 find nobody, so two lanes in five belong to
      // a guest.
      const player = [...this.world.players.values()][(this.index + position) % 5];
      return {
        id: `lan_${this.place.name}_${this.index + 1}_${position + 1}`,
        laneNumber: isDuel ? position + 1 : (device.laneNumber ?? 1),
        deviceId: device.id,
        serialNumber: device.serialNumber,
        deviceName: device.displayName,
        playerId: player?.id,
        playerName: player?.displayName,
        playerLabel: player ? undefined : 'Гость',
        shotLimit: shots,
        timeLimitMs: seconds && seconds * second,
        shotsCount: 0,
        hitsCount: 0,
        scoreTotal: 0,
      };
    });
  }

  /** Fires until a limit is reached and gives the instant of the last shot. */
  private shoot(
    game: SimGame,
    lane: SimLane,
    rules: { readonly limit: number; readonly seconds?: number; readonly isExtended: boolean },
  ): number {
    const startedAt = game.startedAt ?? game.createdAt;
    const timeIsUp = startedAt + (rules.seconds ?? Number.POSITIVE_INFINITY) * second;
    let limit = rules.limit;
    let shotAt = startedAt;
    // The limit is read again on each round, so an extension takes effect while the loop runs.
    for (let index = 1; index <= limit; index += 1) {
      const interval = this.random.between(800, 3000);
      // A shot that would fall exactly on the end of the time is no longer fired.
      if (shotAt + interval >= timeIsUp) break;
      shotAt += interval;
      this.fire(game, lane, { index, interval, shotAt, startedAt });
      // Compared with the original limit, so it happens once. Of 20 shots the 18th triggers it,
      // and the loop goes on to 25.
      if (rules.isExtended && index === rules.limit - 2) limit += this.extend(game, lane, shotAt + 100);
    }
    return shotAt;
  }

  private fire(
    game: SimGame,
    lane: SimLane,
    { index, interval, shotAt, startedAt }: { index: number; interval: number; shotAt: number; startedAt: number },
  ): void {
    // Two shots in three hit.
    const isHit = this.random.between(1, 3) < 3;
    const clientEventId = `seed-${lane.id}-${index}`;
    const event = {
      client_event_id: clientEventId,
      game_lane_id: lane.id,
      device_id: lane.deviceId,
      shot_index: index,
      shot_at: new Date(shotAt).toISOString(),
      elapsed_ms: shotAt - startedAt,
      interval_ms: interval,
      hit: isHit,
      score: isHit ? 1 : 0,
      battery_mv: 7900 - index,
      trigger_ms: 41,
      motor_on_ms: 62,
      motor_off_ms: 18,
      cycle_ms: 121,
    };
    // The lanes start with all counts at 0; each shot goes through countShot rather than being
    // added up here.
    countShot(this.world, game, lane, { clientEventId, shotIndex: index, shotAt, event });
  }

  /**
   * The 2 shots recorded as remaining rely on shoot() calling this exactly two shots before the
   * limit. The result is what shoot() adds to that limit.
   */
  private extend(game: SimGame, lane: SimLane, at: number): number {
    const added: SimAdjustment = {
      id: `seed-${lane.id}-added`,
      laneId: lane.id,
      deviceId: lane.deviceId,
      shotsAmount: addedShots,
      timeAmountMs: 0,
      remainingShotsBefore: 2,
      remainingShotsAfter: 2 + addedShots,
      reason: 'operator_correction',
      occurredAt: at,
      acceptedAt: at + 150,
      actorId: this.operator,
    };
    game.adjustments.push(added);
    this.log('game.shotAllowance.add', at, { amount: added.shotsAmount, reason: added.reason });
    return added.shotsAmount;
  }

  /**
   * Ids are numbered by the length of the whole log, so they stay unique while entries are only
   * appended.
   */
  private log(action: string, createdAt: number, payload?: object): void {
    const { audit } = this.world;
    audit.push({
      id: `aud_g${audit.length + 1}`,
      requestId: `seed-${audit.length + 1}`,
      action,
      createdAt,
      organizationId: 'org_demo',
      locationId: this.place.locationId,
      entity: { type: 'game', id: this.id },
      actorId: this.operator,
      payload,
    });
  }
}
