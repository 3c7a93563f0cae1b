import type { Database } from 'better-sqlite3';
import { foldText } from '../shared/rules/text/foldText.ts';

/** What SQLite does for the letters of English alone: `lowered(text)`, and `folded(text)`, which leaves out accents too. */
export function addTextFunctions(db: Database): void {
  add('lowered', text => text.toLowerCase());
  add('folded', foldText);

  function add(name: string, change: (text: string) => string): void {
    db.function(name, { deterministic: true }, (value: unknown) =>
      typeof value === 'string' ? change(value) : value,
    );
  }
}
