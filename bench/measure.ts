/** The middle one of many runs, which a busy moment of the machine doesn't move. */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/** Prints a figure beside that of a bare program, measured in the same run, and their ratio. */
export function report(what: string, ours: number, bare: number, unit: string): void {
  const show = (value: number) => `${value.toLocaleString('en-US', { maximumSignificantDigits: 3 })} ${unit}`;
  console.log(`${what}: ${show(ours)}; bare ${show(bare)}; ratio ${(ours / bare).toFixed(2)}`);
}
