import { StateError, TimeoutError } from '@/core/errors';
import { answerMs } from './board-services';

interface Question<A> {
  hear(answer: A): void;
  fail(error: Error): void;
}

/** Questions whose answers come as reports: one at a time, and nothing waits longer than the link stands. */
export class Answers<A> {
  private readonly numberOf: (answer: A) => number;
  private readonly limit: number;
  private question: (Question<A> & { readonly number: number }) | undefined;
  private lastNumber = 0;
  private ended = false;

  /** Numbers of questions begin again at `limit`. */
  constructor(numberOf: (answer: A) => number, limit: number) {
    this.numberOf = numberOf;
    this.limit = limit;
  }

  /** What answers no open question counts for nothing. */
  hear(answer: A): void {
    if (this.numberOf(answer) === this.question?.number) this.question.hear(answer);
  }

  end(): void {
    this.ended = true;
    this.fail(new StateError('The link to the board is lost.'));
  }

  fail(error: Error): void {
    this.question?.fail(error);
  }

  /** All answers to one question, up to the one that `isLast`. */
  ask(
    send: (number: number) => Promise<void>,
    isLast: (answer: A) => boolean,
    withinMs = answerMs,
  ): Promise<readonly A[]> {
    this.lastNumber = (this.lastNumber + 1) % this.limit;
    const number = this.lastNumber;
    return new Promise((resolve, reject) => {
      if (this.ended) return reject(new StateError('There is no link to the board.'));
      const answers: A[] = [];
      const close = (settle: () => void) => {
        clearTimeout(timer);
        if (this.question?.number === number) this.question = undefined;
        settle();
      };
      const fail = (error: Error) => close(() => reject(error));
      const timer = setTimeout(() => fail(new TimeoutError('The board does not answer.')), withinMs);
      const hear = (answer: A) => {
        answers.push(answer);
        if (isLast(answer)) close(() => resolve(answers));
      };
      this.question = { number, hear, fail };
      send(number).catch(fail);
    });
  }
}
