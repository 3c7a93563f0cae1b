/** The businesses that a company's team shares: this device's copies of them, and the work that is asked for there. */
export { CompanyRefusal } from './companyRequest.ts';
export { resumeTeamTwins, synchronize } from './resume.ts';
export * from './teamMap/index.ts';
export { TwinExecutionService } from './twinExecution/index.ts';
export * from './twinReplica/index.ts';
export * from './twinResources/index.ts';
export * from './twinUpgrade/index.ts';
