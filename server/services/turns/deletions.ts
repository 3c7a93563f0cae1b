/** Agents and crews that were deleted since the start: what their last work still tells is for nobody. */
const deleted = new Set<string>();

export const noteDeleted = (id: string): void => void deleted.add(id);

/** An agent is there again once somebody has put its file back. */
export const noteCreated = (id: string): void => void deleted.delete(id);

export const isForNobody = (...owners: (string | null | undefined)[]): boolean =>
  owners.some(owner => owner && deleted.has(owner));
