/*
 * Gives the agent two tools for the page of a mini app, which both end in one POST to the browser
 * route of that app. A tool looks up the app, `ask` sends the request and takes `result` out of
 * the reply, and `report` turns the outcome into JSON text or a ToolFailure. All the work runs
 * inside `report`, so a failed lookup or bad JSON is told in the same form as a failed request.
 */
import { messageOf } from '../../../shared/messageOf.ts';
import { isFeatureOn } from '../../../storage/settings/index.ts';
import { ToolFailure } from '../../session/toolRegistry.ts';
import { parseWritten } from '../../toolWire/index.ts';
import { apiCall } from '../apiCall.ts';
import { openMiniApp, requireApp } from '../apps/requireApp.ts';
import { parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';

const APP = {
  ...TEXT,
  description: 'Mini App id (published job id) using ui.type=web and renderer=webview',
};

/** The pages of mini apps, as the workbench shows them. */
export const appBrowserTools: ToolFamily = () => ({
  vnxapp_browser_snapshot: {
    description:
      'Open if needed and take a snapshot of a Mini App controlled-browser page: returns url/title/version and up to 200 interactive elements with indices for vnxapp_browser_act, including upload-only file inputs; optionally filtered by text/role.',
    parameters: parameters({ app_id: APP }, { text: TEXT, role: TEXT }),
    execute: ({ app_id: appId, text, role }, { signal }) =>
      report('snapshot', async () => {
        const { id } = requireApp(appId);
        // Has to be done before the request; `vnxapp_browser_act` has no such step.
        await openMiniApp(id);
        return ask(id, { kind: 'snapshot', text, role }, signal);
      }),
  },
  vnxapp_browser_act: {
    description:
      'Perform an action on a Mini App controlled-browser page (click/type/enter/upload/scroll/navigate).',
    parameters: parameters({
      app_id: APP,
      action_json: { ...TEXT, description: 'Action object JSON, e.g. {"action":"click","index":3}' },
    }),
    execute: ({ app_id: appId, action_json: json }, { signal }) =>
      report('act', async () => {
        // Parsed before the app is looked up: "{" for an unknown app is answered with the JSON
        // error.
        const action = parseWritten(textOf(json));
        return ask(requireApp(appId).id, { kind: 'act', action }, signal);
      }),
  },
});

appBrowserTools.isOfUse = () => isFeatureOn('lightApp');

async function ask(appId: string, payload: object, signal?: AbortSignal): Promise<unknown> {
  // Encoded so that the id stays one segment of the path: "a/b" becomes "a%2Fb".
  const path = `/api/apps/${encodeURIComponent(appId)}/browser/request`;
  return (await apiCall('POST', path, { payload }, undefined, signal)).result;
}

async function report(verb: string, work: () => Promise<unknown>): Promise<string> {
  try {
    return JSON.stringify(await work());
  } catch (error) {
    throw new ToolFailure(`Browser ${verb} failed: ${messageOf(error)}`);
  }
}
