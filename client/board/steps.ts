import type { StepType } from '../../server/shared/records/jobs.ts';

/** Whatever else a stored step says is a task. */
export function kindOf(stepType: string | null | undefined): StepType {
  return stepType === 'plandeck' || stepType === 'review' ? stepType : 'task';
}

/** Which step follows which verdict, as it is stored. */
export function readTransitions(json: string | null | undefined): Record<string, string> {
  try {
    return (json && JSON.parse(json)) || {};
  } catch {
    return {};
  }
}

/** The step that a transition leads to: by its id, its node or its position, counted from 1. */
export function findTarget<Step extends { id?: string; node_id?: string | null }>(
  steps: Step[],
  target: string | undefined,
): Step | undefined {
  if (!target) return undefined;
  const named = steps.find(({ id, node_id }) => id === target || node_id === target);
  const [, position] = /^(?:step-)?(\d+)$/i.exec(target) ?? [];
  return named ?? steps[Number(position) - 1];
}
