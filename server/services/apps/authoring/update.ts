import { updated } from '../../../events/apps.ts';
import { aliasesOf, replaceSteps, workflowForUpdate } from '../workflows/index.ts';
import { type AuthoringPayload, checkNews } from './draft.ts';
import { changeApp, publishedApp } from './line.ts';
import { save } from './save.ts';
import { type AuthoringView, readBack } from './view.ts';

/**
 * The save of an agent, who may replace the steps of a workflow with it. `change` makes the new app of the present one:
 * nobody saves in between.
 */
export async function updateContainer(
  appId: string,
  change: (now: AuthoringView) => AuthoringPayload,
  workflow?: { alias?: unknown; steps: unknown },
): Promise<AuthoringView> {
  return changeApp(appId, async () => {
    const plan = () => workflowForUpdate(publishedApp(appId), workflow?.alias, workflow?.steps);
    // Before anything is written, and again when it is: it may have been started meanwhile.
    if (workflow) plan();
    const { view } = await readBack(publishedApp(appId));
    const next = change(view);
    checkNews(next, aliasesOf(publishedApp(appId)), { ...view });
    await save(publishedApp(appId), { ...next, selfGrant: false }, () => {
      if (!workflow) return;
      const { job, steps } = plan();
      replaceSteps(job.id, steps);
    });
    updated(appId);
    return (await readBack(publishedApp(appId))).view;
  });
}
