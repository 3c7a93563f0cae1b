import type { Database, RunResult, Statement } from 'better-sqlite3';

type Value = string | number | bigint | Uint8Array | null;

/** A connection to a database; its statements are prepared once. */
export class Statements {
  protected readonly db: Database;
  readonly #prepared = new Map<string, Statement>();

  constructor(db: Database) {
    this.db = db;
  }

  get<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.#prepare(sql).get(...values) as Row | undefined;
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.#prepare(sql).all(...values) as Row[];
  }

  run(sql: string, ...values: Value[]): RunResult {
    return this.#prepare(sql).run(...values);
  }

  close(): void {
    this.db.close();
  }

  #prepare(sql: string): Statement {
    let statement = this.#prepared.get(sql);
    if (!statement) {
      statement = this.db.prepare(sql);
      this.#prepared.set(sql, statement);
    }
    return statement;
  }
}
