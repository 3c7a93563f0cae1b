/*
 * Gives agents' tools one object for making, reading, changing, running, verifying and exporting
 * mini apps. What an agent writes passes through withChecksPlaced on its way to createContainer or
 * updateContainer, so both store checks alike. The methods that run programs look the app up by id
 * and hand it to the programs or delivery code; starting and verifying go through refuseUnasked
 * first.
 */
import { t } from '../../i18n/index.ts';
import type { AgentApps, AuthoredApp } from '../../runtime/tools/apps/types.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { AppVerification } from '../../shared/records/apps.ts';
import { placeChecks } from '../../shared/rules/appChecks.ts';
import { RUNTIME_PLATFORMS } from '../../shared/rules/appForms.ts';
import { workspacePath } from '../agents/index.ts';
import { createContainer } from './authoring/create.ts';
import { type AuthoringPayload, checkNews } from './authoring/draft.ts';
import { importRuntimeFiles } from './authoring/importFiles.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import { updateContainer } from './authoring/update.ts';
import { readBack } from './authoring/view.ts';
import { currentPlatform } from './declaration/index.ts';
import { verify } from './delivery/verify.ts';
import type { LogQuery } from './logs/read.ts';
import { normalizeUi } from './manifest/index.ts';
import { exportAppToFile, scanApp } from './packages/index.ts';
import { placesToWrite } from './permissions/index.ts';
import {
  ensureRunning,
  logAttempts,
  queryLogs,
  refuseUnasked,
  restart,
  status,
  stop,
} from './programs/index.ts';
import { leadsToProject } from './programs/ownProjects.ts';
import { latest } from './verification/index.ts';

/**
 * A cast and nothing more: no field is looked at when it runs.
 */
const asAuthored = (view: object): AuthoredApp => view as AuthoredApp;

/** Agents needn't know that what has to be on a page is stored in one of two places. */
function withChecksPlaced(payload: AuthoringPayload): AuthoringPayload {
  // A missing `page` counts as an empty list, but missing `checks` don't. Without two lists of
  // records the payload goes on untouched, for checkDeclaration to judge as it was sent.
  const { verification, ui, runtime } = payload;
  const { checks, page = [] } = isRecord(verification) ? verification : {};
  const isList = (value: unknown) => Array.isArray(value) && value.every(isRecord);
  if (!isList(checks) || !isList(page)) return payload;
  const declared = verification as unknown as AppVerification;
  return { ...payload, verification: placeChecks(declared, normalizeUi(ui, runtime)) };
}

/** What the tools of agents do with mini apps. */
export const agentApps: AgentApps = {
  // checkNews gets the payload as the agent wrote it, and nothing to compare it with, so a page or
  // inputs that are there count as new.
  create: payload => createContainer(withChecksPlaced(payload), aliases => checkNews(payload, aliases)),
  read: async appId => asAuthored((await changeApp(appId, () => readBack(publishedApp(appId)))).view),
  // `change` is a function of the app as it is when its turn comes, not of an earlier reading.
  update: async (appId, change, workflow) =>
    asAuthored(await updateContainer(appId, now => withChecksPlaced(change(asAuthored(now))), workflow)),
  leadsToProject,
  placesToWrite,
  async importFiles(appId, mappings, { agentId, mode }) {
    // workspacePath throws for an id that names no agent, so nothing is imported then.
    const imported = await importRuntimeFiles(appId, mappings, {
      workspaceRoot: workspacePath(agentId),
      mode,
    });
    const here = currentPlatform();
    // Null when this machine is none of RUNTIME_PLATFORMS.
    return { ...imported, platform: RUNTIME_PLATFORMS.find(platform => platform === here) ?? null };
  },
  async verify(appId, chatSessionId = null) {
    // Its result is unused: it can stop the run only by throwing, so it has to come first.
    refuseUnasked(publishedApp(appId));
    return verify(publishedApp(appId), { mode: 'full', hold: true, chatSessionId });
  },
  async start(appId, options) {
    refuseUnasked(publishedApp(appId));
    return (options.restart ? restart : ensureRunning)(publishedApp(appId), { hold: true });
  },
  stop: appId => stop(publishedApp(appId)),
  runtime: async appId => ({ runtime: status(publishedApp(appId)), verification: await latest(appId) }),
  async logs(appId, query, { withAttempts }) {
    const page = await queryLogs(appId, query as LogQuery);
    return withAttempts ? { ...page, attempts: await logAttempts(appId, String(query.componentId)) } : page;
  },
  async exportToFile(appId) {
    // Nobody is asked about them here.
    const { sensitive } = await scanApp(appId);
    // Each finding gets `strip`, as there is no answer to choose by.
    const stripped = sensitive.map(({ value, kind }) => ({ value, kind, action: 'strip' }));
    const exported = await exportAppToFile(appId, undefined, { sensitive: stripped });
    const { ready, verification } = exported;
    const { platforms, applicable: runtimeIncluded } = status(publishedApp(appId));
    // The reason of the verification goes before the general text.
    const reason = ready ? null : (verification.reason ?? t('appVerification.notDelivered'));
    return { ...exported, ready, reason, platforms, runtimeIncluded };
  },
};
