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
