import type { Database, RunResult, Statement } from 'better-sqlite3';
import { isDamage } from './damage.ts';

type Value = string | number | bigint | Uint8Array | null;
/** What a row holds, by the names of its columns. Those names are written into the statement. */
type Columns = Record<string, Value>;

/** A connection to a database; its statements are prepared once. */
export class Statements {
  protected readonly db: Database;
  readonly #prepared = new Map<string, Statement>();
  readonly #onDamage: () => void;

  constructor(db: Database, onDamage = () => {}) {
    this.db = db;
    this.#onDamage = onDamage;
  }

  get<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.#try(() => this.#prepare(sql).get(...values)) as Row | undefined;
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.#try(() => this.#prepare(sql).all(...values)) as Row[];
  }

  run(sql: string, ...values: Value[]): RunResult {
    return this.#try(() => this.#prepare(sql).run(...values));
  }

  insert(table: string, row: Columns): RunResult {
    const names = Object.keys(row);
    const places = names.map(() => '?').join(', ');
    return this.run(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${places})`, ...Object.values(row));
  }

  update(table: string, id: string, changes: Columns): RunResult {
    const names = Object.keys(changes).map(name => `${name} = ?`);
    return this.run(`UPDATE ${table} SET ${names.join(', ')} WHERE id = ?`, ...Object.values(changes), id);
  }

  close(): void {
    this.db.close();
  }

  #try<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (isDamage(error)) this.#onDamage();
      throw error;
    }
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
