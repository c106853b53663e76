/*
 * Drives the shot sound controller on an in-memory platform with fake time. Boards are played by
 * emitting events and the microphone by feeding it sound; `heard` gives the moments at which audio
 * was played. Because time moves only when a test advances it, work is started first, then time is
 * moved, and only then is the work awaited.
 */
import { describe, expect, it, vi } from 'vitest';
import { Broadcast } from '@/core/state';
import type { KeloShotLimitDecreaseEvent } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { bleId } from '@/platform/ports';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { mixed, shot } from '../testing/range-sounds';
import { RangeShotSoundController } from './shot-sound-controller';

withFakeTime();

/**
 * Advancing also lets pending promises go on, so one millisecond is enough for work that waits for
 * no longer timer.
 */
const soon = (ms = 1) => vi.advanceTimersByTimeAsync(ms);

/** A tablet at a location where games run. */
class Tablet {
  readonly platform = createMemoryPlatform();
  readonly fleet = { shotLimitDecreaseEvents: new Broadcast<KeloShotLimitDecreaseEvent>() };
  /**
   * Answers both questions about games: as long as it is not empty the microphone may listen, and
   * only boards in it sound when they count.
   */
  readonly playing = new Set(['board-1']);
  /**
   * Has to stand below the fields that `start` reads, since fields are set in the order they are
   * written.
   */
  sound = this.start();

  static async with(switches: { sound?: boolean; microphone?: boolean }): Promise<Tablet> {
    const tablet = new Tablet();
    tablet.platform.permissions.microphone = 'granted';
    await tablet.sound.initialize();
    // The sound goes first, because switching on the microphone asks for the permission and opens
    // it only while the sound is on.
    if (switches.sound) await tablet.finish(tablet.sound.setEnabled(true));
    if (switches.microphone) await tablet.finish(tablet.sound.setAcousticEnabled(true));
    return tablet;
  }

  start(): RangeShotSoundController {
    // Every controller made here uses the same platform, so a second one finds the switches that
    // the first one stored.
    const sound = new RangeShotSoundController(this.platform);
    sound.attachFleet(this.fleet, {
      acceptsLiveAcousticInput: () => this.playing.size > 0,
      isActivelyRunningGameDevice: (id) => this.playing.has(id),
    });
    return sound;
  }

  /** The board tells that so many shots are left after `shots` more. */
  count(deviceId: string, shots = 1): void {
    // With 5 shots this tells of a fall from 20 to 15, which the controller answers with 5 sounds.
    this.fleet.shotLimitDecreaseEvents.emit({ deviceId: bleId(deviceId), previousShots: 20, shots: 20 - shots });
  }

  hearShot(): void {
    this.platform.microphone.hear(mixed(100, [0, shot(2)]));
  }

  get heard(): readonly number[] {
    return this.platform.audio.played.map(({ at }) => at);
  }

  async finish(work: Promise<unknown>): Promise<void> {
    // Time has to move before the await, or work that waits for a timer would never end.
    await soon();
    await work;
  }
}

describe('the shots that boards count', () => {
  it('of eight lanes that fire as fast as they can sound once each, at once', async () => {
    const tablet = await Tablet.with({ sound: true });
    const boards = Array.from({ length: 8 }, (_, lane) => `lane-${lane}`);
    for (const board of boards) tablet.playing.add(board);
    const due: number[] = [];
    for (let number = 0; number < 20; number++) {
      for (const board of boards) {
        // One entry for each count, in the order of the counts. The check below pairs them with
        // the sounds by index: 20 rounds of 8 lanes make 160.
        due.push(performance.now());
        tablet.count(board);
      }
      await soon(100);
    }
    expect(tablet.heard).toHaveLength(160);
    // Sounds of one board begin 70 ms apart, as the next test shows. Were the lanes to share one
    // queue, the second lane would already be later than the 50 ms allowed here.
    expect(Math.max(...tablet.heard.map((at, index) => at - (due[index] as number)))).toBeLessThan(50);
  });

  it('that come together follow each other, until the sound is switched off', async () => {
    const tablet = await Tablet.with({ sound: true });
    tablet.count('board-1', 5);
    // Long enough for three of the five sounds, at 0, 70 and 140 ms.
    await soon(150);
    const [first = 0] = tablet.heard;
    expect(tablet.heard.map((at) => at - first)).toEqual([0, 70, 140]);
    await tablet.finish(tablet.sound.setEnabled(false));
    await soon(1000);
    // The two sounds still owed are dropped, even though there was a whole second for them.
    expect(tablet.heard).toHaveLength(3);
  });

  it('make no sound without a game, at another location, or before somebody wants it', async () => {
    const tablet = await Tablet.with({ sound: true });
    // This board is not in `playing`. The next count comes from one that is, but after the fleet
    // was left.
    tablet.count('board-2');
    tablet.sound.detachFleet();
    tablet.count('board-1');
    await soon(100);
    const quiet = await Tablet.with({});
    quiet.count('board-1');
    await soon(100);
    expect([...tablet.heard, ...quiet.heard]).toEqual([]);
  });
});

describe('the microphone', () => {
  it('hears each shot once, and the board that counts it later is silent', async () => {
    const tablet = await Tablet.with({ sound: true, microphone: true });
    expect(tablet.sound.acousticState).toBe('listening');
    tablet.hearShot();
    await soon(100);
    // The microphone has answered this shot already and still listens, so the count adds no second
    // sound.
    tablet.count('board-1');
    await soon(100);
    expect(tablet.heard).toHaveLength(1);

    tablet.playing.clear();
    // The controller does not watch the set; it asks again only when it is told to.
    tablet.sound.refreshGameActivity();
    await soon();
    expect([tablet.sound.acousticState, tablet.platform.microphone.listening]).toEqual(['waitingForGame', false]);
  });

  it.each<[string, string, (tablet: Tablet) => void]>([
    ['is unplugged', 'error', ({ platform }) => platform.microphone.end()],
    [
      'is forbidden in the middle',
      'permissionPermanentlyDenied',
      ({ platform }) => {
        // Changed before the stream ends, so the pass that follows the loss reads the new
        // permission and shows that rather than `error`.
        platform.permissions.microphone = 'permanentlyDenied';
        platform.microphone.end();
      },
    ],
    ['is left behind in the background', 'background', ({ sound }) => sound.setAppForeground(false)],
  ])('that %s is closed, and the boards are heard', async (_, state, happen) => {
    const tablet = await Tablet.with({ sound: true, microphone: true });
    happen(tablet);
    await soon();
    expect([tablet.sound.acousticState, tablet.platform.microphone.listening]).toEqual([state, false]);
    // Nothing was heard through the microphone before, so no recent shot holds this count back.
    tablet.count('board-1');
    await soon();
    expect(tablet.heard).toHaveLength(1);
  });

  it('is asked for when it is switched on, and again after a refusal', async () => {
    const tablet = await Tablet.with({ sound: true });
    const { permissions, microphone } = tablet.platform;
    Object.assign(permissions, { microphone: 'denied', nextAnswer: 'denied' });
    await tablet.finish(tablet.sound.setAcousticEnabled(true));
    expect([tablet.sound.acousticState, permissions.requests]).toEqual(['permissionDenied', 1]);

    permissions.nextAnswer = 'granted';
    // The permission is granted this time, so the state shows the failed start and not a refusal.
    microphone.startFailure = new Error('No microphone.');
    await tablet.finish(tablet.sound.retryAcousticInput());
    expect(tablet.sound.acousticState).toBe('error');
    microphone.startFailure = undefined;
    // Trying again also clears the remembered failure; a mere new pass would stay at `error`.
    await tablet.finish(tablet.sound.retryAcousticInput());
    expect(tablet.sound.acousticState).toBe('listening');
  });

  it('is closed with the console, also when it was only just being opened', async () => {
    const tablet = await Tablet.with({ sound: true });
    // Not awaited, so that the controller is disposed of while the switch is still being turned
    // on.
    const opening = tablet.sound.setAcousticEnabled(true);
    tablet.sound.dispose();
    await tablet.finish(opening);
    await soon();
    expect(tablet.platform.microphone.listening).toBe(false);
  });
});

it('both switches survive a restart, and one that cannot be stored goes back', async () => {
  const tablet = await Tablet.with({ sound: true, microphone: true });
  tablet.sound.dispose();
  const again = tablet.start();
  await tablet.finish(again.initialize());
  // Loading opens the microphone without a new question, because the permission is already
  // granted.
  expect([again.enabled, again.acousticEnabled, again.acousticState]).toEqual([true, true, 'listening']);

  tablet.platform.preferences.refuseWrites = true;
  await expect(again.setAcousticEnabled(false)).rejects.toThrow('Память планшета заполнена. Освободите место.');
  // The switch had moved at once and was turned back after the refused write, and the controller
  // is ready for another change.
  expect([again.acousticEnabled, again.isSaving]).toEqual([true, false]);
});
