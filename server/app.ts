/*
 * Builds the Express application and hands it back without listening. A request passes the checks
 * of headers and origin, then the parsing of its body, then the key check for `/api`, and then the
 * routes in the order of their set-up. What needs its own treatment of the body stands before the
 * general parser. Two error handlers share the failures: the first takes those from the lines
 * above it, the second those from the routes between the two.
 */
import express, { type Express } from 'express';
import { IS_DEV } from './config.ts';
import { setupSSE } from './events/sse.ts';
import { t } from './i18n/index.ts';
import { apiKeyAuth } from './middleware/auth.ts';
import { followCallerTrail } from './middleware/callerTrail.ts';
import { answerErrors } from './middleware/errors.ts';
import { protectAnswers } from './middleware/headers.ts';
import { allowLocalPages, refuseToolServerCalls } from './middleware/origin.ts';
import { setupAdapterConnectRoute, setupAdapterDisconnectRoute } from './routes/adapters/adapters.ts';
import { PROGRESS_PATH, setupProgressRoute } from './routes/adapters/progress.ts';
import { setupWebhookRoutes } from './routes/adapters/webhook.ts';
import { setupAgentsRoutes } from './routes/agents/agents.ts';
import { setupAppsRoutes } from './routes/apps/apps.ts';
import { setupAppBridgeRoutes, setupAppPageActionRoutes, setupAppUploadRoute } from './routes/apps/bridge.ts';
import { setupAppContainerRoutes } from './routes/apps/container.ts';
import { setupAppPackageRoutes } from './routes/apps/packages.ts';
import { setupAppPages } from './routes/apps/pages.ts';
import { setupAgentBrowserRoutes } from './routes/browser/browser.ts';
import { setupCrewaiChatRoutes } from './routes/chat/crewaiChat.ts';
import { setupLogsRoutes } from './routes/chat/logs.ts';
import { setupMessagesRoutes } from './routes/chat/messages.ts';
import { setupBrandingRoutes } from './routes/company/branding.ts';
import { setupCompanyRoutes } from './routes/company/company.ts';
import { setupTemplateRoutes } from './routes/company/templates.ts';
import { setupTokenRoutes } from './routes/company/token.ts';
import { setupConnectorsRoutes } from './routes/connectors/connectors.ts';
import { setupLocalFileRoutes, setupStoredUploads, setupUploadRoute } from './routes/files/files.ts';
import { setupHealthRoutes } from './routes/health.ts';
import { setupHooksRoutes } from './routes/hooks/hooks.ts';
import { setupDocsRoutes } from './routes/knowledge/docs.ts';
import { setupLibrariesRoutes } from './routes/knowledge/libraries.ts';
import { setupMailRoutes } from './routes/mail/mail.ts';
import { setupMapRoutes } from './routes/map/map.ts';
import { setupMapPackageRoutes } from './routes/map/mapPackages.ts';
import { setupMapTablesRoutes } from './routes/map/mapTables.ts';
import { setupOfflineHelp, setupPage } from './routes/page.ts';
import { setupPlandecksRoutes } from './routes/plandecks/plandecks.ts';
import { setupConfigRoutes } from './routes/settings/config.ts';
import { setupCrewaiSettingsRoutes } from './routes/settings/crewaiSettings.ts';
import { setupTeamTwinRoutes } from './routes/twins/teamTwins.ts';
import { setupCrewaiJobRoutes } from './routes/workflow/crewaiJobs.ts';
import { setupJobStepsRoutes } from './routes/workflow/jobSteps.ts';
import { setupJobsRoutes } from './routes/workflow/jobs.ts';
import { setupTasksRoutes } from './routes/workflow/tasks.ts';
import { setupWorkflowRoutes } from './routes/workflow/workflow.ts';
import { getProxyStatus } from './runtime/llmProxy/index.ts';
import { activeAdapters } from './services/adapters/activeAdapters.ts';
import { listAgents } from './services/agents/index.ts';
import { isMailRunning, mailFaults } from './services/mail/index.ts';
import { damagedFiles } from './storage/damagedFiles.ts';

/**
 * 26,214,400 bytes. One more is answered with 413, and the tests expect that message to name 25MB.
 */
const MAX_JSON_BYTES = 25 * 1024 * 1024;

/**
 * The HTTP application. A request meets the middleware and then the first route that fits, so the order of
 * these lines decides who answers; routes below the error handler answer their own failures.
 */
export function createApp(): Express {
  const app = express();
  app.disable('x-powered-by');

  // Stands first so that it also takes part in requests that the next lines refuse.
  app.use(protectAnswers);
  app.use(refuseToolServerCalls);
  // Runs before any parser, so a page of a foreign origin is refused before its body is read.
  app.use(allowLocalPages);
  // Outside agent frameworks report whole turns, and a reply is never too large to be kept.
  app.use(PROGRESS_PATH, apiKeyAuth, express.json({ limit: Number.POSITIVE_INFINITY }));
  // Set up before the JSON parser, so the body reaches it unread, and before the key check for
  // `/api`, so it has to ask for the key itself.
  setupAppUploadRoute(app);
  // A body already read for `PROGRESS_PATH` isn't read again, so this limit doesn't touch it.
  app.use(express.json({ limit: MAX_JSON_BYTES }));
  // The parser skips a body of another type, such as `text/plain`, which ends up here as `{}`. A
  // parsed body stays as it is, since `??=` replaces only null and undefined.
  app.use((req, _res, next) => {
    // Routes read members of the body without asking whether there was one.
    req.body ??= {};
    next();
  });
  // Guards only what is set up below it and lies under `/api`. The health routes at `/health`
  // answer without a key.
  app.use('/api', apiKeyAuth, followCallerTrail);

  // Takes functions instead of values, because adapters, mail and damaged files change while the
  // backend runs and have to be read when somebody asks.
  setupHealthRoutes(app, {
    adapterNames: () => [...activeAdapters.keys()],
    probeRuntime: listAgents,
    gatewayStatus: getProxyStatus,
    mailStatus: () => ({ status: isMailRunning() ? 'up' : 'down', faults: mailFaults() }),
    // The kind of damage selects the text, and the file's name is put into it.
    fileFaults: () => damagedFiles().map(({ kind, file }) => t(`damagedFiles.${kind}`, { file })),
  });
  setupSSE(app);
  setupConfigRoutes(app);
  setupCompanyRoutes(app);
  setupTokenRoutes(app);
  setupAgentsRoutes(app);
  setupMessagesRoutes(app);
  setupLogsRoutes(app);
  setupCrewaiSettingsRoutes(app);
  setupCrewaiChatRoutes(app);
  setupJobsRoutes(app);
  setupJobStepsRoutes(app);
  setupTasksRoutes(app);
  setupCrewaiJobRoutes(app);
  setupPlandecksRoutes(app);
  setupWorkflowRoutes(app);
  setupWebhookRoutes(app);
  setupHooksRoutes(app);
  setupMailRoutes(app);
  setupConnectorsRoutes(app);
  setupDocsRoutes(app);
  setupLibrariesRoutes(app);
  setupMapRoutes(app);
  setupMapPackageRoutes(app);
  setupMapTablesRoutes(app);
  setupAppPackageRoutes(app);
  setupAppsRoutes(app);
  setupAppContainerRoutes(app);
  setupAppBridgeRoutes(app);
  setupAppPageActionRoutes(app);
  setupAppPages(app);
  setupAgentBrowserRoutes(app);
  setupTeamTwinRoutes(app);
  setupTemplateRoutes(app);
  setupUploadRoute(app);
  // Express hands an error to the next error handler below the place where it arose. This one
  // therefore also takes those of the body parsers, such as invalid JSON. The text comes from a
  // function, so it is translated when needed and not at start.
  app.use(answerErrors(() => t('api.uploadFailed')));

  // Failures from here on pass to the last handler and its general text, not to the one about
  // uploads.
  setupStoredUploads(app);
  setupBrandingRoutes(app);
  setupAdapterConnectRoute(app);
  setupProgressRoute(app);
  setupLocalFileRoutes(app);
  setupAdapterDisconnectRoute(app);
  setupOfflineHelp(app);
  // Comes after the routes so that they are asked first. In development the backend doesn't serve
  // the page.
  if (!IS_DEV) setupPage(app);
  // Has to stay last: errors from routes set up below it would not reach it.
  app.use(answerErrors(() => 'Internal Server Error'));
  return app;
}
