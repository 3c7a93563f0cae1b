export { changePlandeckMd } from './change.ts';
export { _migrateConventions, CONTENT } from './conventions.ts';
export { asWritten, mendDescription } from './description.ts';
export { fillPlandeckMd } from './fill.ts';
export { tagsOf, withFrontMatter } from './frontMatter.ts';
export { type CardGap, findGaps } from './gaps.ts';
export { withoutIndents } from './lines.ts';
export { parsePlandeckMd } from './read.ts';
export { toPlandeckMd } from './write.ts';
