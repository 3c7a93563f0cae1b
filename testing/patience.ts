/** How long tests wait for what they expect: the machine may be busy with other tests. */
export const PATIENCE = { timeout: 30_000, interval: 20 };
