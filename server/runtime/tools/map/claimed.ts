import type { TableService } from './types.ts';

type Claimed = ReturnType<TableService['claimRows']>;

interface Claim {
  fromState: string;
  toState?: string;
  /** A sub-agent works in the turn of another, and can't know whose the rows are that this has claimed before. */
  isHelper: boolean;
}

/** So many rows are shown again to an agent that has claimed more than it can keep in view. */
const UNFINISHED_ROWS = 50;

/** What an agent is told that has claimed rows. */
export function describeClaim(claimed: Claimed, claim: Claim): object {
  const { rows, unfinished, leftBefore } = claimed;
  const wasLeft = new Set(leftBefore);
  const shown = claim.isHelper ? [] : unfinished.slice(0, UNFINISHED_ROWS);
  return {
    claimed: rows.length,
    // Before the rows, as the end of a long result goes to a file.
    note: noteOn(claimed, claim),
    unfinished: shown.length > 0 ? shown.map(({ id, values }) => ({ id, values })) : undefined,
    rows: rows.map(({ id, values }) => ({ id, values, taken_before: wasLeft.has(id) || undefined })),
  };
}

const TAKEN_BEFORE = `finish those that you have not given to others. "unfinished" has the oldest ${UNFINISHED_ROWS}; claim again for the next ones.`;
const TAKEN_BY_CALLER = 'leave them alone, unless they were given to you.';

/** What the agent has to know about the rows that it gets and those that it doesn't; nothing where all is as usual. */
function noteOn(
  { rows, unfinished, inWork, leftBefore }: Claimed,
  { fromState, toState, isHelper }: Claim,
): string | undefined {
  const notes = [
    !toState &&
      rows.length > 0 &&
      `These rows stay at "${fromState}" until you change that: give each its next state with update_table_row as soon as its work is done. Those that you leave are free again when your turn ends.`,
    leftBefore.length > 0 &&
      'Rows marked taken_before were taken in an earlier turn that ended before they were done: find out first which part of their work exists already.',
    unfinished.length > 0 &&
      `${unfinished.length} more row(s) at "${fromState}" have been claimed earlier in this turn: ${isHelper ? TAKEN_BY_CALLER : TAKEN_BEFORE}`,
    inWork.length > 0 &&
      `${inWork.length} more row(s) at "${fromState}" are being worked on by ${[...new Set(inWork.map(row => row.agentId))].join(', ')}: leave them alone.`,
  ];
  return notes.filter(Boolean).join(' ') || undefined;
}
