/*
 * Lists one folder as text, with a heading, a dashed rule and a line per entry. Each entry is
 * looked up once, and the result serves both sorting and description.
 */
import { readdirSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { ToolRefusal } from '../definition.ts';

/** A folder's entries, folders first. */
export function listFolder(path: string): string {
  const folder = statSync(path, { throwIfNoEntry: false });
  if (!folder) throw new ToolRefusal(`Directory not found: ${path}`);
  if (!folder.isDirectory()) throw new ToolRefusal(`Not a directory: ${path}`);
  // With "accent", "a" equals "A" but not "á".
  const byName = new Intl.Collator(undefined, { sensitivity: 'accent' });
  const entries = readdirSync(path)
    .map(name => ({ name, stats: look(join(path, name)) }))
    .sort((a, b) => rank(a.stats) - rank(b.stats) || byName.compare(a.name, b.name));
  return [`Contents of ${path}:`, '-'.repeat(40), ...entries.map(describe)].join('\n');
}

/**
 * Names decide only between equal ranks; entries without stats rank with files.
 */
const rank = (stats: Stats | undefined): number => (stats?.isDirectory() ? 0 : 1);

/** Links are followed; one that leads nowhere still has its name. */
function look(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    // One unreadable entry mustn't end the whole listing.
    return undefined;
  }
}

function describe({ name, stats }: { name: string; stats?: Stats }): string {
  if (stats?.isDirectory()) return `[DIR]  ${name}`;
  // Only regular files show a size.
  return `[FILE] ${name}${stats?.isFile() ? ` (${stats.size} bytes)` : ''}`;
}
