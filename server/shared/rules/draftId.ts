/** The id of a draft whose author has given it a key. */
export const draftIdOf = (key: string): string => `draft-${key}`;
