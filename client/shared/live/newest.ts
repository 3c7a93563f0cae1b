/**
 * Lets only the newest of several requests act on its answer, so that a slow one never replaces what the user has asked
 * for since. Each call begins a request and answers how to ask whether it is still the newest.
 */
export function newestOnly(): () => () => boolean {
  let begun = 0;
  return () => {
    const own = ++begun;
    return () => own === begun;
  };
}

/**
 * Drops only answers that are older than one that was taken: for what is read again and again, which would otherwise never
 * come while there is news faster than answers. Each call asks, and answers how to find out whether the answer is to be
 * taken.
 */
export function neverOlder(): () => () => boolean {
  let asked = 0;
  let taken = 0;
  return () => {
    const own = ++asked;
    return () => {
      const isNews = own > taken;
      if (isNews) taken = own;
      return isNews;
    };
  };
}
