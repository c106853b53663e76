import type { SqlDatabase, SqliteFactory, SqlSchema } from '@/platform/ports';

/** A new one each time: a promise that never ends keeps whoever waits for it. */
export const never = () => new Promise<never>(() => undefined);

/** The databases of one page. After its end the next page finds what was written, and nobody hears the answers. */
export class KillableSqlite implements SqliteFactory {
  private readonly disk: SqliteFactory;
  private readonly databases: Promise<SqlDatabase>[] = [];
  private killed = false;

  constructor(disk: SqliteFactory) {
    this.disk = disk;
  }

  async kill(): Promise<void> {
    this.killed = true;
    await Promise.allSettled(this.databases.map(async (database) => (await database).close()));
  }

  async open(file: string, schema?: SqlSchema): Promise<SqlDatabase> {
    if (this.killed) return never();
    const opening = this.disk.open(file, schema);
    this.databases.push(opening);
    const database = await opening;
    const whileAlive = async <T>(work: () => Promise<T>): Promise<T> => {
      if (this.killed) return never();
      const result = await work().catch((error) => (this.killed ? never() : Promise.reject(error)));
      return this.killed ? never() : result;
    };
    return {
      all: (...call) => whileAlive(() => database.all(...call)),
      run: (...call) => whileAlive(() => database.run(...call)),
      transaction: (body) => whileAlive(() => database.transaction(body)),
      close: () => whileAlive(() => database.close()),
    };
  }

  exists(file: string): Promise<boolean> {
    return this.disk.exists(file);
  }

  delete(file: string): Promise<void> {
    return this.disk.delete(file);
  }
}
