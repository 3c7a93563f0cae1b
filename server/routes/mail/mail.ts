/*
 * Maps HTTP requests under `/api/mail` to calls on the mail service. Handlers wrapped by `answer`
 * get the running service and the request, and what they return is spread into a JSON object
 * beside `success: true`. Account and draft bodies and the thread query first pass through small
 * helpers that pick or check their fields. A single thread takes another path, because it arrives
 * as bytes and is sent without being parsed. The file routes join the same router, so they run
 * under the same middleware.
 */
import express, { type Express, type Request, type RequestHandler } from 'express';
import { blameRequest, tellFailuresAs } from '../../middleware/errors.ts';
import {
  addAccount,
  deleteAccount,
  deleteDraft,
  getThread,
  listAccounts,
  listDrafts,
  listFolders,
  listOutbox,
  listThreads,
  type MailService,
  mailFaults,
  mailService,
  performAction,
  providers,
  reconcileOutbox,
  resolveOutbox,
  retryOutbox,
  saveDraft,
  sendDraft,
  setRemoteContentAllowed,
  storeSent,
  testAccount,
  updateAccount,
} from '../../services/mail/index.ts';
import type { MailAccountInput, MailDraftInput } from '../../shared/records/mail.ts';
import { expectShapes } from '../input.ts';
import { setupMailFileRoutes } from './mailFiles.ts';

type IdRequest = Request<{ id: string }>;

/** The user's mail. While it has not started, or could not, every route says so. */
export function setupMailRoutes(app: Express): void {
  // The router is mounted while still empty. That works because Express looks through it when a
  // request arrives, so routes added further down still run after `tellFailuresAs` and before
  // `blameRequest`.
  const routes = express.Router();
  // Most of what fails here fails at a mail server, which the user can do more about than we.
  app.use('/api/mail', tellFailuresAs('error'), routes, blameRequest('[Mail]'));

  routes.get(
    '/providers',
    answer(() => ({ providers: providers() })),
  );
  routes.get(
    '/accounts',
    answer(mail => ({ accounts: listAccounts(mail), faults: mailFaults() })),
  );
  routes.post(
    '/accounts',
    answer(async (mail, req) => ({ account: await addAccount(mail, accountInput(req.body)) })),
  );
  routes.patch(
    '/accounts/:id',
    answer(async (mail, req: IdRequest) => ({
      account: await updateAccount(mail, req.params.id, accountInput(req.body)),
    })),
  );
  routes.delete(
    '/accounts/:id',
    answer((mail, req: IdRequest) => deleteAccount(mail, req.params.id)),
  );
  routes.post(
    '/accounts/:id/sync',
    answer((mail, req: IdRequest) => mail.imap.syncAccount(req.params.id)),
  );
  routes.post(
    '/accounts/:id/test',
    answer((mail, req: IdRequest) => testAccount(mail, req.params.id)),
  );
  routes.get(
    '/accounts/:id/folders',
    answer((mail, req: IdRequest) => ({ folders: listFolders(mail, req.params.id) })),
  );

  routes.get(
    '/threads',
    answer((mail, req) => listThreads(mail, threadQuery(req.query))),
  );
  // Goes without `answer`, since `getThread` yields JSON that is already serialized. Its bytes are
  // set between a hand-written head and a closing brace, so they must form one complete JSON
  // value.
  routes.get('/threads/:id', async (req, res) => {
    const thread = await getThread(mailService(), req.params.id);
    // The type has to be set first: Express sends a Buffer as `application/octet-stream` if no
    // type is given.
    res
      .type('json')
      .send(Buffer.concat([Buffer.from('{"success":true,"thread":'), thread, Buffer.from('}')]));
  });
  routes.put(
    '/accounts/:accountId/messages/:messageId/remote-content',
    answer((mail, req: Request<{ accountId: string; messageId: string }>) => ({
      remoteContent: setRemoteContentAllowed(mail, { ...req.params, allowed: req.body.allowed }),
    })),
  );

  routes.post(
    '/actions/:type',
    answer(async (mail, req: Request<{ type: string }>) => ({
      operation: await performAction(mail, req.params.type, req.body),
    })),
  );

  routes.get(
    '/drafts',
    answer((mail, { query }) => ({ drafts: listDrafts(mail, textIn(query.accountId)) })),
  );
  routes.post(
    '/drafts',
    answer((mail, { body }) => ({ draft: saveDraft(mail, draftInput(body)) })),
  );
  // The `id` of the path is spread last and so wins over an `id` in the body. Creating and
  // changing both end in `saveDraft`, and here the `id` is certain to be there.
  routes.patch(
    '/drafts/:id',
    answer((mail, { params: { id }, body }: IdRequest) => ({
      draft: saveDraft(mail, draftInput({ ...body, id })),
    })),
  );
  routes.delete(
    '/drafts/:id',
    answer((mail, req: IdRequest) => deleteDraft(mail, req.params.id)),
  );
  routes.post(
    '/drafts/:id/send',
    answer(async (mail, req: IdRequest) => ({ outbox: await sendDraft(mail, req.params.id) })),
  );

  routes.get(
    '/outbox',
    answer((mail, { query }) => ({ outbox: listOutbox(mail, textIn(query.accountId)) })),
  );
  // Each key becomes the last part of a path, as in `/outbox/7/store-sent`. A function fits in
  // here if the mail and the id are all it needs; `resolve` stands apart because it also takes an
  // outcome from the body.
  const mends = { retry: retryOutbox, reconcile: reconcileOutbox, 'store-sent': storeSent };
  for (const [name, mend] of Object.entries(mends)) {
    routes.post(
      `/outbox/:id/${name}`,
      answer(async (mail, req: IdRequest) => ({ outbox: await mend(mail, req.params.id) })),
    );
  }
  routes.post(
    '/outbox/:id/resolve',
    answer(async (mail, { params, body }: IdRequest) => ({
      outbox: await resolveOutbox(mail, params.id, body.outcome),
    })),
  );

  setupMailFileRoutes(routes);
}

/** Does something with the mail and answers what comes of it. */
function answer<Params>(
  work: (mail: MailService, req: Request<Params>) => object | Promise<object>,
): RequestHandler<Params> {
  // The service is fetched for each request, inside the async function, so a throw from
  // `mailService()` becomes a rejection just like a failure of `work`. Nothing is sent before
  // `work` has finished. Its result is spread last, so a `success` member in it would replace the
  // `true`.
  return async (req, res) => {
    res.json({ success: true, ...(await work(mailService(), req)) });
  };
}

function accountInput(body: Record<string, unknown>): MailAccountInput {
  return expectShapes(body, { displayName: 'text', username: 'text' }) as MailAccountInput;
}

function draftInput(body: Record<string, unknown>): MailDraftInput {
  const names = ['id', 'accountId', 'messageId', 'subject', 'text', 'html', 'replaces'] as const;
  return expectShapes(body, Object.fromEntries(names.map(name => [name, 'text'])));
}

/**
 * Picks five names and drops the rest: `?limit=20&x=1` gives `limit: '20'` and four undefined
 * members. The limit stays a text.
 */
function threadQuery(query: Request['query']): Record<string, string | undefined> {
  const names = ['accountId', 'folderId', 'query', 'cursor', 'limit'];
  return Object.fromEntries(names.map(name => [name, textIn(query[name])]));
}

/** An empty parameter counts as none. */
const textIn = (parameter: unknown): string | undefined => (parameter ? String(parameter) : undefined);
