import type { Database } from 'better-sqlite3';

const ACCENTS = /[\u0300-\u036f]/g;

/** What SQLite does for the letters of English alone: `lowered(text)`, and `folded(text)`, which leaves out accents too. */
export function addTextFunctions(db: Database): void {
  add('lowered', text => text.toLowerCase());
  add('folded', text => text.normalize('NFD').replace(ACCENTS, '').normalize('NFC').toLowerCase());

  function add(name: string, change: (text: string) => string): void {
    db.function(name, { deterministic: true }, (value: unknown) =>
      typeof value === 'string' ? change(value) : value,
    );
  }
}
