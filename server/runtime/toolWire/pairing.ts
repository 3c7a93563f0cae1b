import type { WireMessage } from '../llm/types.ts';
import { givenId } from './calls.ts';

/** Leaving a call or a result alone costs as much as pairing two that stand this many places apart. */
const UNPAIRED_COST = 4;

/**
 * Finds for each call the position of its result, or -1. Calls and results find each other by id; where
 * several calls share an id, by the alignment that moves them least; in old histories without ids, by place.
 */
export function pairResults(rawCalls: { id?: unknown }[], results: WireMessage[]): number[] {
  const callsById = positionsById(rawCalls.map(call => givenId(call?.id)));
  const resultIds = results.map(result => givenId(result.tool_call_id));
  const resultsById = positionsById(resultIds);
  const paired: number[] = rawCalls.map(() => -1);
  const claimed = new Set<number>();
  const pair = (call: number, result: number) => {
    paired[call] = result;
    claimed.add(result);
  };

  for (const [id, calls] of callsById) {
    const candidates = resultsById.get(id) ?? [];
    const [only, ...others] = calls;
    if (others.length > 0) for (const [call, result] of align(calls, candidates)) pair(call, result);
    else if (only !== undefined && candidates.length > 0) pair(only, nearest(only, candidates));
  }

  for (const [place, raw] of rawCalls.entries()) {
    if (paired[place] !== -1 || place >= results.length || claimed.has(place)) continue;
    const callId = givenId(raw?.id);
    const resultId = resultIds[place] ?? '';
    const idsDiffer = callId !== resultId;
    if (idsDiffer && ((callId && resultId) || callsById.has(resultId))) continue;
    pair(place, place);
  }
  return paired;
}

function positionsById(ids: string[]): Map<string, number[]> {
  const positions = new Map<string, number[]>();
  for (const [position, id] of ids.entries()) {
    if (!id) continue;
    const known = positions.get(id);
    if (known) known.push(position);
    else positions.set(id, [position]);
  }
  return positions;
}

function nearest(position: number, candidates: number[]): number {
  return candidates.reduce((best, candidate) =>
    Math.abs(candidate - position) < Math.abs(best - position) ? candidate : best,
  );
}

interface Alignment {
  cost: number;
  pair?: [call: number, result: number];
  before?: Alignment;
}

/** Pairs two lists of positions in order at the least total distance. */
function align(calls: number[], results: number[]): [call: number, result: number][] {
  // One cell for each number of results looked at, one row after the other for each call.
  let row: Alignment[] = [{ cost: 0 }];
  for (const _ of results) row.push(unpaired(row.at(-1)!));
  for (const call of calls) {
    const above = row;
    row = [unpaired(above[0]!)];
    for (const [r, result] of results.entries()) {
      const before = above[r]!;
      const paired: Alignment = {
        cost: before.cost + Math.abs(call - result),
        pair: [call, result],
        before,
      };
      row.push(cheapest(paired, unpaired(above[r + 1]!), unpaired(row[r]!)));
    }
  }
  const pairs: [number, number][] = [];
  for (let cell = row.at(-1); cell; cell = cell.before) if (cell.pair) pairs.push(cell.pair);
  return pairs;
}

function unpaired(before: Alignment): Alignment {
  return { cost: before.cost + UNPAIRED_COST, before };
}

/** The first one among equals. */
function cheapest(first: Alignment, ...others: Alignment[]): Alignment {
  return others.reduce((best, other) => (other.cost < best.cost ? other : best), first);
}
