const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/;

/** Whether a version is the one that is asked for or a later one; null if one of them isn't a version. */
export function versionAtLeast(actual: unknown, required: unknown): boolean | null {
  const [mine, theirs] = [actual, required].map(version => VERSION.exec(String(version ?? '')));
  if (!mine || !theirs) return null;
  for (const part of [1, 2, 3]) {
    const difference = Number(mine[part]) - Number(theirs[part]);
    if (difference !== 0) return difference > 0;
  }
  return true;
}
