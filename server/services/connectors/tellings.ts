let last = 0;

/** The time, but later than at every call before; also after a restart. */
export function nextTelling(): number {
  last = Math.max(Date.now(), last + 1);
  return last;
}
