/** The workflows of an app: its own steps, and the copies of other jobs that belong to it. */
export { attachWorkflow, cloneSnapshot, type WorkflowSource } from './attach.ts';
export { aliasesOf, isRunning, resolveWorkflowJob, workflowsOf } from './list.ts';
export { makeAlias, prepareWorkflowRefs, prepareWorkflowSnapshots } from './prepare.ts';
export { readWorkflowSnapshots, type WorkflowSnapshot } from './snapshots.ts';
export { portableSteps, replaceSteps, stepsForWrite, type WrittenStep, workflowForUpdate } from './steps.ts';
