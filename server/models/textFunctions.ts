import type { Database } from 'better-sqlite3';
import { foldText } from '../shared/rules/text/foldText.ts';
import { searchable } from '../shared/rules/text/searchable.ts';

/** What SQLite does for the letters of English alone: `searchable(text)`, and `folded(text)`, which leaves out accents too. */
export function addTextFunctions(db: Database): void {
  add('searchable', searchable);
  add('folded', foldText);

  function add(name: string, change: (text: string) => string): void {
    db.function(name, { deterministic: true }, (value: unknown) =>
      typeof value === 'string' ? change(value) : value,
    );
  }
}
