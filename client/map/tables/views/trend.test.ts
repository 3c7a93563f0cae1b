/*
 * Covers both steps of a trend: rows become one mean per date, and these points become SVG paths
 * and labels. The expected coordinates follow from the 640 × 220 space and its margin of 28.
 */
import { expect, test } from 'vitest';
import type { TableField, TableRow } from '../../../../server/shared/records/tables.ts';
import { drawTrend, trendPoints } from './trend.ts';

test('a trend has the mean of each date that has a number', () => {
  const row = (day: string | null, cost?: unknown) => ({ values: { day, cost } }) as unknown as TableRow;
  // 2 and 5 share a date and give 3.5. The 9 has no date and the third row no number, so both drop
  // out, but a cost of 0 counts.
  const rows = [
    row('2024-05-01', 2),
    row(null, 9),
    row('2024-05-02'),
    row('2024-05-01', 5),
    row('2024-05-03', 0),
  ];
  expect(trendPoints(rows, { id: 'day' } as TableField, { id: 'cost' } as TableField)).toEqual([
    { date: '2024-05-01', value: 3.5 },
    { date: '2024-05-03', value: 0 },
  ]);
});

test('a trend is drawn from its smallest value, and has room for its dates', () => {
  const points = (...values: number[]) => values.map((value, at) => ({ date: `2024-05-${10 + at}`, value }));
  expect(drawTrend(points(5)).line).toBe('M320.0 28.0');
  // The range runs from -4 to 1, so -2 lies at 192 - 2/5 × 164 = 126.4.
  expect(drawTrend(points(-4, -2)).area).toBe('M28.0 192.0 L612.0 126.4 L612.0 192.0 L28.0 192.0Z');
  const { labels } = drawTrend(points(...Array(20).keys()));
  expect(labels.map(({ text }) => text)).toEqual([0, 3, 6, 9, 12, 15, 18, 19].map(at => `05-${10 + at}`));
  expect(labels.filter(({ isCrowded }) => isCrowded).map(({ text }) => text)).toEqual(['05-29']);
});
