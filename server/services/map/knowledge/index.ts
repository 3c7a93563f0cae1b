export { assembleKnowledge } from './assemble.ts';
export { describeKnowledge, summariseKnowledge } from './describeKnowledge.ts';
export { listOnDemand, readOnDemand, searchOnDemand } from './lookUp.ts';
