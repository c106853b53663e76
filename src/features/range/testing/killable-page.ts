import { never } from '@/features/offline/testing/killable-sqlite';

/** What a killed page still asks for reaches nobody, and it hears no answer. */
export class KillablePage {
  /** Then it is killed. */
  answersLeft = Number.POSITIVE_INFINITY;

  get isAlive(): boolean {
    return this.answersLeft > 0;
  }

  kill(): void {
    this.answersLeft = 0;
  }

  /** The target as the page reaches it. */
  reach<T extends object>(target: T): T {
    return new Proxy(target, {
      get: (object, name) => {
        const value = Reflect.get(object, name);
        if (typeof value !== 'function') return value;
        return (...args: unknown[]) => {
          if (!this.isAlive) return never();
          const answer = value.apply(object, args);
          if (!(answer instanceof Promise)) return answer;
          return answer.finally(() => {
            this.answersLeft -= 1;
            return this.isAlive ? undefined : never();
          });
        };
      },
    });
  }
}
