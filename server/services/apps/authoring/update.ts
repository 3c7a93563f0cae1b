import { updated } from '../../../events/apps.ts';
import { replaceSteps, workflowForUpdate } from '../workflows/index.ts';
import type { AuthoringPayload } from './draft.ts';
import { changeApp, publishedApp } from './line.ts';
import { save } from './save.ts';
import { type AuthoringView, readBack } from './view.ts';

/** The save of an agent, who may replace the steps of a workflow with it. */
export async function updateContainer(
  appId: string,
  payload: AuthoringPayload,
  workflow?: { alias?: unknown; steps: unknown },
): Promise<AuthoringView> {
  return changeApp(appId, async () => {
    const plan = () => workflowForUpdate(publishedApp(appId), workflow?.alias, workflow?.steps);
    // Before anything is written, and again when it is: it may have been started meanwhile.
    if (workflow) plan();
    await save(publishedApp(appId), { ...payload, selfGrant: false }, () => {
      if (!workflow) return;
      const { job, steps } = plan();
      replaceSteps(job.id, steps);
    });
    updated(appId);
    return (await readBack(publishedApp(appId))).view;
  });
}
