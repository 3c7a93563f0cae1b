export { changePlandeckMd } from './change.ts';
export { _migrateConventions } from './conventions.ts';
export { fillPlandeckMd } from './fill.ts';
export { tagsOf, withFrontMatter } from './frontMatter.ts';
export { type CardGap, findGaps } from './gaps.ts';
export { parsePlandeckMd } from './read.ts';
export { toPlandeckMd } from './write.ts';
