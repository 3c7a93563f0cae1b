/** Lets a store be told when to follow live events and when to stop; `follow` begins and answers what ends it. */
export function liveConnection(follow: () => () => void) {
  let release = () => {};
  return {
    /** Safe to call again. */
    connectSSE(): void {
      release();
      release = follow();
    },
    cleanupSSE: (): void => release(),
  };
}
