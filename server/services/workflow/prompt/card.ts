import { type AppWorkspace, applyAppWorkspace } from '../../../storage/appWorkspace.ts';
import { getPlandeckMd } from '../../../storage/plandecks/index.ts';
import { applyJobVars } from './runValues.ts';

/** The text of a card with the run's values in it; null when there is none, or none that can be read. */
export function readCard(
  plandeckId: string,
  vars: Record<string, unknown>,
  workspace: AppWorkspace | null,
): string | null {
  try {
    const markdown = getPlandeckMd(plandeckId);
    return markdown && applyAppWorkspace(applyJobVars(markdown, vars), workspace);
  } catch (error) {
    console.warn('[Workflow] A Plandeck could not be read:', (error as Error).message);
    return null;
  }
}
