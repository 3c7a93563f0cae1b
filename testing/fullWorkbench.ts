/*
 * Starts the servers a workbench talks to, opens it in a browser and fills it through its HTTP
 * interface. The model, mail and company servers come first, since the workbench and its settings
 * refer to them. Chats, knowledge and the map are then filled side by side, the mail account
 * follows, and the page is loaded again. The caller owns the result: disposing of it ends the
 * servers too.
 */
import { toPlandeckMd } from '../server/shared/rules/plandeckMarkdown/index.ts';
import { appCalls, withApps } from './apps.ts';
import { type TestBackend, waitUntil } from './backend.ts';
import { openWorkbench, type Workbench } from './browser.ts';
import { say, withModel } from './chat.ts';
import { startCompanyServer } from './companyServer.ts';
import { join } from './companyTwins.ts';
import { mail, startImapServer } from './imap/index.ts';
import { addJob, finish, markerIn } from './jobs.ts';
import { addNodes, addTable, mapCalls } from './map.ts';
import { startModelServer } from './modelServer.ts';
import { startSmtpServer } from './smtpServer.ts';
import { offerTemplates } from './templates.ts';

/**
 * Serves both as the model's usual answer and as the content of a note, so a table, a task list
 * and a long line of code show up in both places.
 */
const REPLY = `## Prices

| Tent | Price |
| -- | --: |
| Ridge | 1,399 |

- [x] asked
- [ ] ordered

\`\`\`js
const tents = ['Ridge', 'Dome', 'Tunnel'].map(name => ({ name, price: 1399, isSold: false, seasons: [3, 4] }));
\`\`\``;

/** Opens a workbench in which every screen has something to show. */
export async function openFullWorkbench(): Promise<Workbench> {
  // If a step below throws, everything started so far is disposed of, the latest first.
  await using parts = new AsyncDisposableStack();
  const model = parts.use(await startModelServer());
  const imap = parts.use(await startImapServer());
  const smtp = parts.use(await startSmtpServer());
  const company = parts.use(await startCompanyServer());
  offerTemplates(company, [
    { id: 'ada', type: 'agent', name: 'Ada', content_json: '{"role":"Writer","goal":"Short letters"}' },
  ]);
  // Requests in which `markerIn` finds something belong to jobs and get `finish`; the others get
  // the fixed text.
  model.answerAlways(request => (markerIn(request) ? finish(request) : REPLY));
  const workbench = parts.use(await openWorkbench(withApps(withModel(model, { agents: ['ann', 'ben'] }))));
  const { backend } = workbench;

  // This `join` comes from `companyTwins.ts` and has nothing to do with paths.
  await join(backend, company);
  // These can run at once, as none needs what another creates.
  await Promise.all([fillChats(backend), fillKnowledge(backend), fillMap(backend)]);
  const inbox = imap.folder('INBOX');
  inbox.add(mail({ subject: 'Order', from: 'Bob <bob@example.org>', text: 'Can you send some?' }));
  await backend.json('/api/mail/accounts', {
    body: {
      email: 'ann@example.com',
      password: 'secret',
      provider: 'custom',
      imapHost: '127.0.0.1',
      imapPort: imap.port,
      imapSecurity: 'none',
      smtpHost: '127.0.0.1',
      smtpPort: smtp.port,
      smtpTls: false,
    },
  });
  // The page was opened before this data existed.
  await workbench.page.reload();
  // Empties `parts`, so leaving the function ends nothing. The new stack disposes of it all later,
  // through the method that replaces the workbench's own below.
  const all = parts.move();
  return { ...workbench, [Symbol.asyncDispose]: () => all.disposeAsync() };
}

/**
 * Uses the agents `ann` and `ben`, so the workbench has to be set up with both. The job comes
 * before the publishing, which needs its id.
 */
async function fillChats(backend: TestBackend): Promise<void> {
  const crew = { name: 'Desk', description: 'Texts', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  await backend.json('/api/crewai/crews', { body: { ...crew, process: 'hierarchical' } });
  await say(backend, 'ann', 'What do tents cost?');
  const steps = [{ title: 'Collect' }, { title: 'Write' }];
  const { id } = await addJob(backend, steps, { title: 'Report', agent: 'ann' });
  const inputs = [{ key: 'kind', label: 'Kind', type: 'select', options: ['Tents', 'Bags'] }];
  await appCalls(() => backend).ask(`PUT /${id}/publish`, { buttonText: 'Write report', inputs });
}

async function fillKnowledge(backend: TestBackend): Promise<void> {
  const workflow = [{ index: 1, name: 'Ask', description: 'Whoever knows' }];
  const markdown = toPlandeckMd({ id: 'PD-001', name: 'Offer', agent: 'ann', workflow });
  await backend.json('/api/plandecks/import', { body: { markdown } });
  await backend.json('/api/docs', { body: { title: 'Notes', content: REPLY } });
  const { id } = await backend.json('/api/libraries', { body: { name: 'Tents' } });
  const form = new FormData();
  form.append('file', new Blob(['A blue kettle\n'.repeat(200)]), 'kettle.txt');
  await backend.json(`/api/libraries/${id}/upload`, { body: form });
  await backend.json(`/api/libraries/${id}/auto-index`, { body: {} });
  // Indexing may still be going on after the request has been answered, so this waits until the
  // library counts exactly one entry, for the one file uploaded.
  await waitUntil(async () => (await backend.json(`/api/libraries/${id}/entries`)).total === 1, 60_000);
}

/**
 * Each step needs ids from the one before. A row names its columns by id, so `Title` is looked up
 * in `ids`.
 */
async function fillMap(backend: TestBackend): Promise<void> {
  const [nodeId] = await addNodes(backend, 'Films', 'Shows');
  const { id, ids } = await addTable(backend, nodeId!, 'Topics', [{ name: 'Title', type: 'text' }]);
  await mapCalls(backend)(`POST /tables/${id}/rows`, { values: { [ids.Title!]: 'Dogs' } });
}
