import { chatApi } from './chat.ts';
import { runtimeApi } from './runtime.ts';
import { settingsApi } from './settings.ts';

/** One method for each route of the backend that the page uses. */
export const api = { ...settingsApi, ...runtimeApi, ...chatApi };

export { RequestError } from './request.ts';
