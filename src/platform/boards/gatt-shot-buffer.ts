import { TimeoutError } from '@/core/errors';
import { BoardLinkError, type BufferedShot, type ShotBuffer } from '@/platform/board-connection';
import { ShotAnswer, ShotRequest } from '@/platform/board-wire';
import type { GattCharacteristic } from '@/platform/ports';
import { Answers } from './answers';
import { onBoard } from './board-errors';
import { answerMs } from './board-services';
import type { Patience } from './patience';

/** Whoever agrees on no more than every device does sends so much at once, and the rest of an answer is lost. */
const shortestPacket = 20;
/** As many as a board sends for one request. */
const shotsAtOnce = 64;
/** Mostly the answer is there after a tenth of that. What the board has not told yet is gone with its battery. */
const soonMs = 1000;
/** Between two questions the board has told other things. */
const silencesOfUnfit = 2;

type Numbered<R> = R extends ShotRequest ? Omit<R, 'number'> : never;

/** Asks for the shots that a board keeps. */
export class GattShotBuffer implements ShotBuffer {
  private readonly request: GattCharacteristic;
  private readonly patience: Patience;
  private readonly follow: () => Promise<void>;
  private longest = 0;
  private silences = 0;
  private readonly answers = new Answers<ShotAnswer>(({ number }) => number, 0x10000);

  /** `follow`: from then on its answers are heard. */
  constructor(request: GattCharacteristic, patience: Patience, follow: () => Promise<void>) {
    this.request = request;
    this.patience = patience;
    this.follow = follow;
  }

  /** A damaged report is dropped: what it told is asked for again. */
  hear(value: Uint8Array): void {
    this.longest = Math.max(this.longest, value.length);
    try {
      this.answers.hear(ShotAnswer.decode(value));
    } catch {
      // Whoever waits for it hears nothing, which is the truth.
      if (this.longest === shortestPacket) this.answers.fail(unfit());
    }
  }

  end(): void {
    this.answers.end();
  }

  async status() {
    const [answer] = await this.ask({ do: 'status' });
    if (answer?.is !== 'status') throw unexpected();
    return answer.state;
  }

  async openSession(): Promise<void> {
    const [answer] = await this.ask({ do: 'openSession' });
    if (answer?.is !== 'done') throw unexpected();
  }

  /** Only an unbroken row from the asked one on: behind a lost report a shot would be missed. */
  async read(sessionId: number, fromSequence: number): Promise<readonly BufferedShot[]> {
    const answers = await this.ask({ do: 'read', sessionId, fromSequence, count: shotsAtOnce });
    const shots: BufferedShot[] = [];
    for (const answer of answers) {
      if (answer.is !== 'shot') continue;
      const { bootId, sessionId: from, sequence, ticks, odoTotal, source } = answer.shot;
      if (from !== sessionId) throw unexpected();
      if (sequence === fromSequence + shots.length) shots.push({ bootId, sequence, ticks, odoTotal, source });
    }
    if (shots.length === 0 && answers.some(({ is }) => is === 'shot')) throw unexpected();
    return shots;
  }

  private async ask(question: Numbered<ShotRequest>): Promise<readonly ShotAnswer[]> {
    await onBoard(this.follow());
    const send = (number: number) =>
      this.request.write(ShotRequest.encode({ ...question, number } as ShotRequest), false, answerMs);
    const ask = (withinMs: number) => this.answers.ask(send, (answer) => answer.is !== 'shot' || answer.last, withinMs);
    const asking = this.patience.measure(ask(Math.max(soonMs, this.patience.ms)).catch(again(ask)));
    const answers = await onBoard(asking.catch((error) => this.noteSilence(error)));
    if (answers.some(({ is }) => is === 'refused')) {
      throw new BoardLinkError('rejected', 'The board does not keep this session.');
    }
    return answers;
  }

  /** A board that answers everywhere else has not heard these questions: they were cut off. */
  private noteSilence(error: unknown): never {
    if (error instanceof TimeoutError && this.longest === 0) this.silences += 1;
    throw this.silences >= silencesOfUnfit ? unfit() : error;
  }
}

/** It changes nothing on the board: a session that was opened just before has no shots to lose. */
function again<T>(ask: (withinMs: number) => Promise<T>): (error: unknown) => Promise<T> {
  return async (error) => {
    if (error instanceof TimeoutError) return ask(answerMs);
    throw error;
  };
}

function unfit(): BoardLinkError {
  return new BoardLinkError('unfit', 'The board agrees on packets that are too short for its shots.');
}

function unexpected(): BoardLinkError {
  return new BoardLinkError('malformed', 'The shot memory answers something else.');
}
