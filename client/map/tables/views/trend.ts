/*
 * Turns table rows into a line chart in two steps that need no state between them. `trendPoints`
 * groups the numbers by day and takes their means; `drawTrend` scales such points into SVG path
 * strings and label positions. Points are spaced by their index and not by the time between them,
 * so they should come in the order in which they are to be drawn.
 */
import type { TableField, TableRow } from '../../../../server/shared/records/tables.ts';
import { isEmpty } from '../row/edits.ts';

export interface TrendPoint {
  /** "YYYY-MM-DD" */
  date: string;
  value: number;
}

/** The mean of a number field for each date, in the order of the rows. */
export function trendPoints(rows: TableRow[], date: TableField, number: TableField): TrendPoint[] {
  const values = new Map<string, number[]>();
  for (const row of rows) {
    const day = String(row.values[date.id] ?? '').slice(0, 10);
    const value = row.values[number.id];
    // Emptiness is tested first, because `Number('')` and `Number(null)` are 0 and would pull the
    // mean down.
    if (!day || isEmpty(value) || !Number.isFinite(Number(value))) continue;
    values.set(day, [...(values.get(day) ?? []), Number(value)]);
  }
  return [...values].map(([day, all]) => ({
    date: day,
    value: all.reduce((sum, value) => sum + value, 0) / all.length,
  }));
}

const WIDTH = 640;
const HEIGHT = 220;
const MARGIN = 28;
const MAX_LABELS = 8;
/** What a date needs beside another, of the whole width. */
const LABEL_SHARE = 0.1;

/** How a trend is drawn in a space of 640 × 220. */
export function drawTrend(points: TrendPoint[]) {
  const last = points.length - 1;
  const values = points.map(({ value }) => value);
  const top = Math.max(1, ...values);
  // With 0 and 1 always in range, the height to divide by is at least 1, even if all values are 0.
  const bottom = Math.min(0, ...values);
  const x = (at: number) => (last < 1 ? WIDTH / 2 : MARGIN + (at / last) * (WIDTH - 2 * MARGIN));
  const y = (value: number) =>
    HEIGHT - MARGIN - ((value - bottom) / (top - bottom || 1)) * (HEIGHT - 2 * MARGIN);
  const place = (at: number, value: number) => `${x(at).toFixed(1)} ${y(value).toFixed(1)}`;
  const line = points.map(({ value }, at) => `${at === 0 ? 'M' : 'L'}${place(at, value)}`).join(' ');
  const step = Math.max(1, Math.ceil(points.length / MAX_LABELS));
  return {
    line,
    area: `${line} L${place(last, bottom)} L${place(0, bottom)}Z`,
    base: `M${place(0, bottom)} L${place(last, bottom)}`,
    dots: points.map(({ date, value }, at) => ({
      date,
      path: `M${place(at, value)}h0`,
      title: `${date} · ${value.toFixed(1)}`,
    })),
    labels: points.flatMap(({ date }, at) => {
      const sinceLabel = at % step;
      if (sinceLabel > 0 && at < last) return [];
      // Only the last label can stand closer than a full step. With 10 points it follows its
      // neighbour by 1/9 of the width and isn't crowded; with 20 points by 1/19, and is.
      const isCrowded = sinceLabel > 0 && sinceLabel / last < LABEL_SHARE;
      return { date, text: date.slice(5), left: `${(x(at) / WIDTH) * 100}%`, isCrowded };
    }),
  };
}
