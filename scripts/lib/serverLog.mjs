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

/** Opens the log in the data directory for appending. */
export function openLog(dataDir) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  rotateLog(dataDir);
  const path = join(dataDir, 'server.log');
  return { path, file: openSync(path, 'a', 0o600) };
}

/**
 * Gives each day and each 10 MB a file of their own, and removes old ones; answers what it did. A log that can't be
 * moved goes on as it is.
 */
export function rotateLog(dataDir) {
  const done = [];
  try {
    const path = join(dataDir, 'server.log');
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats) return done;
    const isOld = stats.mtime.toDateString() !== new Date().toDateString();
    if (isOld || stats.size > MAX_BYTES) {
      const name = freeName(path, stats.mtime);
      renameSync(path, name);
      done.push(`The log was moved to ${name}`);
    }
    for (const name of removeOldLogs(dataDir)) done.push(`The old log ${name} was removed`);
  } catch (error) {
    done.push(`The log could not be rotated: ${error.message}`);
  }
  return done;
}

function freeName(path, date) {
  const dated = `${path}.${date.toISOString().slice(0, 10)}`;
  let name = dated;
  for (let n = 1; existsSync(name); n++) name = `${dated}.${n}`;
  return name;
}

function removeOldLogs(dataDir) {
  const old = readdirSync(dataDir).filter(
    name =>
      /^server\.log\.\d{4}-\d{2}-\d{2}/.test(name) &&
      Date.now() - statSync(join(dataDir, name)).mtimeMs > KEPT_MS,
  );
  for (const name of old) rmSync(join(dataDir, name), { force: true });
  return old;
}

export function lastLines(path, count) {
  return readFileSync(path, 'utf8').trimEnd().split('\n').slice(-count).join('\n');
}
