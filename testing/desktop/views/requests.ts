import { refusable } from '../app.ts';
import type { Session as Protocol } from '../chromium.ts';
import type { View } from './view.ts';

interface Header {
  name: string;
  value: string;
}

interface Paused {
  requestId: string;
  frameId: string;
  request: { url: string; method: string };
  redirectedRequestId?: string;
  resourceType: string;
  responseHeaders?: Header[];
  responseStatusCode?: number;
  responseErrorReason?: string;
}

/** Lets what a view asks for pass the application's filters, on the way out and back. */
export async function passRequest(view: View, page: Protocol, paused: Paused): Promise<void> {
  const isAnswer = Boolean(paused.responseHeaders || paused.responseErrorReason);
  // A page that has gone on meanwhile no longer waits for it.
  await (isAnswer ? passAnswer(view, page, paused) : passQuestion(view, page, paused)).catch(() => {});
}

async function passQuestion(view: View, page: Protocol, paused: Paused): Promise<void> {
  const { requestId, frameId, resourceType, redirectedRequestId } = paused;
  const { url, method } = paused.request;
  const isMainFrame = frameId === view.targetId;
  if (await view.session.refuses({ url, method, resourceType, webContents: view })) {
    await page.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    return;
  }
  const event = Object.assign(refusable(), { url, isMainFrame });
  if (resourceType === 'Document') {
    if (redirectedRequestId) view.emit('will-redirect', event, url, false, isMainFrame);
    // Nobody may refuse what the application itself has asked for.
    else if (isMainFrame && !view.isLoadingOwn) view.emit('will-navigate', event, url);
  }
  if (event.defaultPrevented) await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  else await page.send('Fetch.continueRequest', { requestId });
}

async function passAnswer(view: View, page: Protocol, paused: Paused): Promise<void> {
  const { requestId, request, responseHeaders = [], responseStatusCode: responseCode } = paused;
  const byName = Object.groupBy(responseHeaders, ({ name }) => name);
  const headers = Object.fromEntries(
    Object.entries(byName).map(([name, list = []]) => [name, list.map(({ value }) => value)]),
  );
  const changed = paused.responseHeaders && (await view.session.filterAnswer(request.url, headers));
  if (!changed) {
    await page.send('Fetch.continueResponse', { requestId });
    return;
  }
  // A policy that the browser has read already only goes with an answer made anew.
  const { body, base64Encoded } = await page.send('Fetch.getResponseBody', { requestId });
  await page.send('Fetch.fulfillRequest', {
    requestId,
    responseCode,
    responseHeaders: Object.entries(changed).flatMap(([name, values]) =>
      values.map(value => ({ name, value })),
    ),
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  });
}
