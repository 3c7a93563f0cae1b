/** Who has written a fact, as SQL reads it; indexed in just these words. */
export const MEMBER = `fact_json ->> '$.actor.memberId'`;
