import type { SqlDatabase, SqliteFactory, SqlSchema } from '@/platform/ports';

const never = new Promise<never>(() => undefined);

/** The databases of one page. After its end the next page finds what was written, and nobody hears the answers. */
export class KillableSqlite implements SqliteFactory {
  private readonly disk: SqliteFactory;
  private readonly databases: SqlDatabase[] = [];
  private killed = false;

  constructor(disk: SqliteFactory) {
    this.disk = disk;
  }

  async kill(): Promise<void> {
    this.killed = true;
    await Promise.all(this.databases.map((database) => database.close()));
  }

  async open(file: string, schema?: SqlSchema): Promise<SqlDatabase> {
    const database = await this.disk.open(file, schema);
    this.databases.push(database);
    const whileAlive = async <T>(work: () => Promise<T>): Promise<T> => {
      if (this.killed) return never;
      const result = await work().catch((error) => (this.killed ? never : Promise.reject(error)));
      return this.killed ? never : result;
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
