import { SerialQueue, sleep, type Work } from '@/core/async';

/** An answer that is nearly there is waited for; one that was lost holds nobody up. */
const usualAnswerMs = 300;

/** One question after the other. What cannot wait comes before all others, and beside one that is not answered. */
export class QuestionTurns {
  private readonly usual = new SerialQueue();
  private readonly urgent = new SerialQueue();
  private answered: Promise<unknown> = Promise.resolve();

  inTurn<T>(ask: Work<T>): Promise<T> {
    return this.usual.run(async () => {
      do {
        await this.urgent.idle();
        await this.answered;
      } while (this.urgent.pending > 0);
      return this.begin(ask);
    });
  }

  async atOnce<T>(ask: Work<T>): Promise<T> {
    const begun = await this.urgent.run(async () => {
      await Promise.race([this.answered, sleep(usualAnswerMs)]);
      return { answer: this.begin(ask) };
    });
    return begun.answer;
  }

  private begin<T>(ask: Work<T>): Promise<T> {
    const answer = ask();
    this.answered = answer.catch(() => undefined);
    return answer;
  }
}
