/** How jobs are made, run, helped along and stopped. */
export { resolveStepAgent } from './agents.ts';
export { cancelJob } from './cancel.ts';
export { createJobOfUser } from './create.ts';
export { createJobByAgent, type StepPlan, startJobByAgent } from './createByAgent.ts';
export { stopJobsOfCrew } from './crewJobs.ts';
export { completeWorkflow } from './endings.ts';
export { reconcileInterrupted } from './interrupted.ts';
export { startPatrol } from './patrol.ts';
export { findPushedWork } from './pushedReply.ts';
export { retryStep } from './retryStep.ts';
export { startScheduler } from './scheduler.ts';
export { completeStep, skipStep } from './settleStep.ts';
export { type StartAnswer, startWorkflow } from './start.ts';
export { getWorkflowStatus } from './status.ts';
export { startTask } from './task.ts';
