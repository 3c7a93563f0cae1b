// Where the backend's words go, so that the terminal is left to those for the user.
import {
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { join } from 'node:path';

const MAX_BYTES = 10 * 1024 * 1024;
const KEPT_MS = 72 * 3600 * 1000;

/** Opens the log in the data directory for appending; each day and each 10 MB get a file of their own. */
export function openLog(dataDir) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const path = join(dataDir, 'server.log');
  const stats = statSync(path, { throwIfNoEntry: false });
  const isOld = stats && stats.mtime.toDateString() !== new Date().toDateString();
  if (isOld || stats?.size > MAX_BYTES) renameSync(path, freeName(path, stats.mtime));
  if (stats) removeOldLogs(dataDir);
  return { path, file: openSync(path, 'a', 0o600) };
}

function freeName(path, date) {
  const dated = `${path}.${date.toISOString().slice(0, 10)}`;
  let name = dated;
  for (let n = 1; existsSync(name); n++) name = `${dated}.${n}`;
  return name;
}

function removeOldLogs(dataDir) {
  for (const name of readdirSync(dataDir)) {
    const path = join(dataDir, name);
    const isDated = /^server\.log\.\d{4}-\d{2}-\d{2}/.test(name);
    if (isDated && Date.now() - statSync(path).mtimeMs > KEPT_MS) rmSync(path, { force: true });
  }
}

export function lastLines(path, count) {
  return readFileSync(path, 'utf8').trimEnd().split('\n').slice(-count).join('\n');
}
