/** Answers take a moment, and tell whole seconds: less than this is no difference. */
const TOLERANCE_MS = 60_000;

let aheadMs = 0;

/** Learns from an answer of the company's server what time it is there. */
export function learnTime({ headers }: Response): void {
  const difference = Date.parse(headers.get('date') ?? '') - Date.now();
  if (!Number.isNaN(difference)) aheadMs = Math.abs(difference) < TOLERANCE_MS ? 0 : difference;
}

/** The time by which the company says who may work at a row, and until when; this device's clock may be wrong. */
export const companyNow = (): number => Date.now() + aheadMs;
