/*
 * Tells the user in English why a call to a model failed and what to do about it, largely sorted
 * by HTTP status. Most texts end with the raw error as `{error}`, so that the provider's own words
 * aren't lost when the advice doesn't fit. The texts under `official` are kept with the shared
 * rules, and only their English version is taken in here.
 */
import { OFFICIAL_REFUSALS } from '../../../shared/rules/messages/officialRefusals.ts';

/**
 * Most statuses are written into their texts, but `serverError` takes its own as `{code}`, so one
 * text serves several: 503 gives 'a server error (503)'. `picturesTooLarge` names two possible
 * causes, as a 413 can come from the size of the pictures or from the length of the context.
 * `notHttps` and `proxy` say just 'Raw error', since what failed there lies before the provider's
 * answer. `official` must hold a string or a group of strings to pass the `Catalogue` check, and
 * the catalogue test compares it with the Chinese one too.
 */
export default {
  unsupportedContent:
    'Your message contains content in a format the current model does not support (e.g. images or files). Please review and resend, or switch to another model. Raw error from the provider: {error}',
  tooLong:
    'The request is longer than the window of this model. Enter the real size, such as 8192, under "Context Window" in the model\'s "Advanced Options" (System → LLM), then send your message again. Raw error from the provider: {error}',
  picturesTooLarge:
    'The model service refused the request as too large (413). The pictures may be the reason: please send fewer or smaller ones. If it still refuses, enter the real size, such as 8192, under "Context Window" in the model\'s "Advanced Options" (System → LLM). Raw error from the provider: {error}',
  notHttps:
    'The server of this model does not speak https. Let its Base URL begin with http:// instead of https:// (System → LLM). Raw error: {error}',
  notAnAddress:
    'The Base URL of this model, "{address}", must begin with http:// (as for a model on your own computer) or https://. Please correct it under System → LLM.',
  badRequest:
    'The model service rejected the request (400); the parameters or content may be invalid. Please check your input and retry. Raw error from the provider: {error}',
  insufficientBalance:
    "The model account has insufficient balance (402). Please top up on the provider's platform and retry. Raw error from the provider: {error}",
  unauthorized:
    'The API key is invalid or expired (401). Please check the key in Settings → Models. Raw error from the provider: {error}',
  forbidden:
    'The model service denied access (403); quota exhaustion, plan or region restrictions may apply. Please check your account. Raw error from the provider: {error}',
  notFound:
    'The model does not exist or the endpoint URL is wrong (404). Please check the model name and Base URL. Raw error from the provider: {error}',
  rateLimit:
    'Rate limit hit on the model service (429). Please try again later. Raw error from the provider: {error}',
  serverError:
    'The model service encountered a server error ({code}), usually a temporary provider issue. Please retry later. Raw error from the provider: {error}',
  proxy:
    "The proxy refuses the user name or password (407), so the model service can't be reached. Please check the proxy settings of this computer. Raw error: {error}",
  connection:
    'The connection to the model service was interrupted. Please check your network or proxy settings and retry. Raw error from the provider: {error}',
  official: OFFICIAL_REFUSALS['en-US'],
};
