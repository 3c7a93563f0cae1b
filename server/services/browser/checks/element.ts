/*
 * Resolves refs against the map that the session keeps, and holds the small tests that the other
 * checks share.
 */
import type { SnapshotElement } from '../../../shared/records/browser.ts';
import { failure } from '../failures.ts';
import type { BrowserSession } from '../sessions.ts';

/** What agents send: whatever their model wrote. */
export type Asked = Record<string, unknown>;

/** The element that a request names, as the latest snapshot saw it. */
export function findElement({ refs }: BrowserSession, { ref }: Asked): SnapshotElement {
  if (typeof ref !== 'string' || !ref) {
    throw failure('INVALID_ACTION', '元素操作必须使用最新快照返回的 ref');
  }
  const element = refs.get(ref);
  if (!element) throw failure('STALE_ELEMENT', '元素引用不存在或已过期，请重新快照');
  return element;
}

/**
 * The key alone counts: even `{ index: undefined }` is refused.
 */
export const namesOtherwise = (asked: Asked) => 'selector' in asked || 'index' in asked;

export function requireSnapshot({ version }: BrowserSession): void {
  if (!version) throw failure('SNAPSHOT_REQUIRED', '请先获取最新页面快照');
}

/**
 * Both ends belong to the range. Fractions, NaN and numbers written as strings fail, so "5" is not
 * within 1 to 10.
 */
export const isWithin = (value: unknown, lowest: number, highest: number): value is number =>
  Number.isInteger(value) && (value as number) >= lowest && (value as number) <= highest;
