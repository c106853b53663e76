import { BoundedMap, Epoch, Limiter } from '@/core/async';
import { logFailure } from '@/core/log';
import { addMs, type Instant } from '@/core/time/instant';
import type { IntervalLoader, StatisticsPicture } from './interval-loader';
import { isWhole, type StatisticsQuestion } from './statistics-server';

const keptPictures = 15;
const freshForMs = 120_000;
const neighbourDistance = 2;
const loadsAtOnce = 2;

/** All of the question: a part that was left out would show the picture of another one. */
export function questionKey({ locations, interval, ...where }: StatisticsQuestion): string {
  const places = locations.map(({ id, name }) => [id, name]).sort();
  const { period, timeZone, startUtc, endUtc } = interval;
  return JSON.stringify([Object.entries(where).sort(), places, period, timeZone, startUtc, endUtc]);
}

/** The intervals that were shown or lie beside the one on screen, so that leafing to them takes no time. */
export class PictureCache {
  private readonly loader: IntervalLoader;
  private readonly now: () => Instant;
  private readonly pictures = new BoundedMap<string, StatisticsPicture>(keptPictures);
  private readonly limiter = new Limiter(loadsAtOnce);
  private readonly loading = new Map<string, Promise<void>>();
  private readonly passes = new Epoch();
  private anchor: string | undefined;

  constructor(loader: IntervalLoader, now: () => Instant) {
    this.loader = loader;
    this.now = now;
  }

  close(): void {
    this.passes.next();
    this.limiter.close();
    this.pictures.clear();
  }

  find(question: StatisticsQuestion): StatisticsPicture | undefined {
    return this.pictures.get(questionKey(question));
  }

  /** Only what the server has told as a whole: days without it would look like days without games later. */
  remember(picture: StatisticsPicture): void {
    if (picture.isOffline || !isWhole(picture.server)) return;
    this.pictures.set(questionKey(picture.question), picture);
  }

  /** Loads what a person may leaf to next, the nearest first. `latest` is the interval of the present moment. */
  async loadNeighbours({ question }: StatisticsPicture, latest: Instant): Promise<void> {
    const anchor = questionKey(question);
    if (anchor !== this.anchor) this.passes.next();
    this.anchor = anchor;
    const pass = this.passes.mark();
    for (let distance = 1; distance <= neighbourDistance && pass.live; distance += 1) {
      const neighbours = [-distance, distance].map((count) => question.interval.shifted(count));
      await Promise.all(
        neighbours
          .filter(({ startUtc }) => startUtc <= latest)
          .map((interval) => this.load({ ...question, interval }, () => pass.live)),
      );
    }
  }

  private load(question: StatisticsQuestion, isWanted: () => boolean): Promise<void> {
    const key = questionKey(question);
    if (this.isFresh(this.pictures.get(key))) return Promise.resolve();
    const running = this.loading.get(key);
    // Somebody who leafs on gives it up before its turn.
    if (running) return running.then(() => (isWanted() ? this.load(question, isWanted) : undefined));
    const load = this.limiter
      .run(async () => {
        if (!isWanted()) return;
        const tablet = this.loader.offlineGames(question);
        const picture = await this.loader.ofServer(question, { tablet, known: this.find(question)?.server, isWanted });
        if (isWanted()) this.remember(picture);
      })
      .catch((error) => {
        if (isWanted()) logFailure('load a neighbouring interval of the statistics', error);
      })
      .finally(() => this.loading.delete(key));
    this.loading.set(key, load);
    return load;
  }

  private isFresh(picture: StatisticsPicture | undefined): boolean {
    if (!picture) return false;
    const now = this.now();
    return picture.takenAt <= now && now <= addMs(picture.takenAt, freshForMs);
  }
}
