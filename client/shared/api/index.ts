import { appAuthoringApi } from './appAuthoring.ts';
import { appsApi } from './apps.ts';
import { browserApi } from './browser.ts';
import { chatApi } from './chat.ts';
import { connectorsApi } from './connectors.ts';
import { docsApi } from './docs.ts';
import { hooksApi } from './hooks.ts';
import { jobsApi } from './jobs.ts';
import { librariesApi } from './libraries.ts';
import { mailApi } from './mail.ts';
import { mapApi } from './map.ts';
import { mapPackagesApi } from './mapPackages.ts';
import { mapTablesApi } from './mapTables.ts';
import { plandecksApi } from './plandecks.ts';
import { runtimeApi } from './runtime.ts';
import { settingsApi } from './settings.ts';
import { teamTwinsApi } from './teamTwins.ts';
import { templatesApi } from './templates.ts';

/** One method for each route of the backend that the page uses. */
export const api = {
  ...settingsApi,
  ...runtimeApi,
  ...chatApi,
  ...browserApi,
  ...hooksApi,
  ...jobsApi,
  ...mailApi,
  ...connectorsApi,
  ...plandecksApi,
  ...docsApi,
  ...librariesApi,
  ...mapApi,
  ...mapTablesApi,
  ...appsApi,
  ...appAuthoringApi,
  ...mapPackagesApi,
  ...teamTwinsApi,
  ...templatesApi,
};

export { isMissing, isRefusedWith, RequestError, Unreachable } from './request.ts';
