/**
 * Turns a byte count into short text, stepping up a unit per division by 1024.
 */
const UNITS = ['B', 'KB', 'MB', 'GB'];

/** "512 B", "1.5 KB" */
export function formatSize(bytes = 0): string {
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  // Plain bytes get no decimal; 1536 is divided once and reads 1.5 KB.
  return `${unit > 0 ? value.toFixed(1) : value} ${UNITS[unit]}`;
}
