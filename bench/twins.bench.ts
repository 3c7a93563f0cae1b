/*
 * Measures how long a team member's workbench takes over requests on a shared twin, and how long
 * other requests wait meanwhile. publish writes facts and the rows they lead to straight into the
 * company's twin; the workbench then loads the twin 'team', with one fact per row. Each work goes
 * through time and then through longestWait, both beside a bare request. The twin 'long' is built
 * only afterwards, so its 100,000 facts don't weigh on the earlier numbers.
 */
import { Worker } from 'node:worker_threads';
import type { AcceptedFact, TwinRow } from '../server/shared/records/twins.ts';
import { createFact, createShellRelease, factContentHash } from '../server/shared/twinProtocol/index.ts';
import { waitUntil } from '../testing/backend.ts';
import { MEMBER, startCompanyServer } from '../testing/companyServer.ts';
import { OFFERS, shareTwins } from '../testing/companyTwins.ts';
import { openTeamWorkbench } from '../testing/teamWorkbench.ts';
import { median, report } from './measure.ts';

const ROWS = 10_000;
const FACTS = 100_000;
const NOTE = 'What was said about the offer. '.repeat(8);

await using company = await startCompanyServer();
const shared = shareTwins(company);

/** A business in which each row was written and then changed, so many times that there are as many facts. */
function publish(id: string, rows: number, facts: number) {
  // The deep copy leaves OFFERS as it is. publish runs twice, and pushing into the shared list
  // would give the second business nine more tables under keys that are taken already.
  const { releaseId: _, ...shell } = structuredClone(OFFERS);
  const [offers] = shell.definition.tables!;
  for (let i = 1; i < 10; i++) shell.definition.tables!.push({ ...offers!, key: `offers${i}` });
  const twin = shared.publish(createShellRelease(shell), id, id);
  const actor = { memberId: 'ben', instanceId: 'inst-1', kind: 'user' } as const;
  for (let i = 0; i < facts; i++) {
    // The rows are walked round after round. With 10,000 rows, i = 25,007 falls on row-7 with
    // version 2: an update with baseVersion 2 that leaves the row at version 3. In the first round
    // version is 0, so the fact is a creation without a baseVersion.
    const [key, version] = [`offers:row-${i % rows}`, Math.floor(i / rows)];
    const values = { title: `Offer ${i % rows}`, amount: i, state: 'draft', notes: NOTE };
    const fact = createFact({
      ...{
        protocolVersion: 1,
        factId: `${id}-${i}`,
        twinId: id,
        shellReleaseId: 'sha256:1',
        entityKey: key,
        actor,
      },
      ...{ type: version ? 'row.values_updated' : 'row.created', payload: { values } },
      ...(version && { baseVersion: version }),
      occurredAt: '2027-01-01T10:00:00.000Z',
    });
    const receivedAt = '2027-01-01T10:00:01.000Z';
    // Nothing goes through shared.accept here, so the facts, seq and the row have to be kept in
    // step by hand.
    const seq = twin.projection.seq + 1;
    const added = { companyId: MEMBER.company_id, seq, receivedAt, contentHash: factContentHash(fact) };
    twin.facts.push({ ...fact, ...added } as AcceptedFact);
    twin.projection.seq = seq;
    const born = { createdBy: actor, createdAt: receivedAt, updatedBy: actor, updatedAt: receivedAt };
    twin.projection.entities[key] = {
      ...{ key, tableKey: 'offers', rowKey: `row-${i % rows}`, version: version + 1, deleted: false, values },
      ...{ shellReleaseId: 'sha256:1', ...born },
    } satisfies TwinRow;
  }
  return twin;
}

const twin = publish('team', ROWS, ROWS);
await using ada = await openTeamWorkbench(company, MEMBER, twin.id);
// The first sync has to be over, or its work would count in the first measurements.
await waitUntil(async () => (await ada.status()).syncStatus === 'synced', 60_000);

/** The longest time that a request waits meanwhile, seen from a thread of its own. */
async function longestWait(work: () => Promise<unknown>): Promise<number> {
  // The clock runs in a worker, as a busy event loop in this thread would hold up the requests it
  // times.
  const watch = new Worker(
    `const { parentPort, workerData } = require('node:worker_threads');
    let longest = 0, isOpen = true;
    parentPort.on('message', () => { isOpen = false; });
    (async () => {
      // The first one loads what sends it.
      await fetch(workerData);
      while (isOpen) {
        const startedAt = performance.now();
        await (await fetch(workerData)).text();
        longest = Math.max(longest, performance.now() - startedAt);
        await new Promise(resolve => setTimeout(resolve, 2));
      }
      parentPort.postMessage(longest);
      parentPort.close();
    })();`,
    { eval: true, workerData: `${ada.backend.url}/health` },
  );
  // Time for the worker to start and to send its first request, which isn't counted.
  await new Promise(resolve => setTimeout(resolve, 300));
  const found = new Promise<number>(resolve => watch.once('message', resolve));
  await work();
  watch.postMessage('end');
  return found;
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 12; round++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  // The first round only warms up; the median is that of the other eleven.
  return median(times.slice(1));
}

let version = 1;
/** A colleague changes a row, and this device takes that over. */
async function takeOver(): Promise<void> {
  // publish gave this twin one fact per row, so this is the creation of row-5.
  const { companyId: _c, seq: _s, receivedAt: _r, contentHash: _h, ...fact } = twin.facts[5]!;
  const news = {
    factId: `news-${version}`,
    type: 'row.values_updated',
    payload: { values: { amount: version } },
  };
  // Row-5 starts at version 1 and gains one with each call, so the counter serves as its
  // baseVersion. The change of this device raises the same counter, so takeOver has to come before
  // it in works.
  shared.accept(twin.id, { ...fact, ...news, baseVersion: version++ } as never);
  await ada.backend.json('/api/team-twins/sync', { body: { twinId: twin.id } });
}

const own = `${twin.id}:row:offers:row-7`;
const works: [string, () => Promise<unknown>][] = [
  [`a colleague's change in ${ROWS} rows`, takeOver],
  ['a change of this device', () => ada.changeOffer(own, { amount: version++ })],
  ['reading a row', () => ada.map(`GET /rows/${own}`)],
  ['the first page of a table', () => ada.map(`GET /tables/${twin.id}:table:offers/rows`)],
  ['a search', () => ada.map(`GET /tables/${twin.id}:table:offers/rows?q=Offer%209999&sort=amount`)],
  ['ten tables', () => ada.map('GET /tables')],
];
const nothing = () => ada.backend.json('/health');
for (const [name, work] of works) {
  report(`${name}, beside a bare request`, await time(work), await time(nothing), 'ms');
  report(
    `  longest wait of others`,
    await longestWait(() => time(work)),
    await longestWait(() => time(nothing)),
    'ms',
  );
}

const long = publish('long', ROWS, FACTS);
const startedAt = performance.now();
const wait = await longestWait(async () => {
  await ada.backend.json('/api/team-twins/sync', { body: {} });
});
console.log(
  `loading ${long.facts.length} facts: ${Math.round(performance.now() - startedAt)} ms, longest wait ${Math.round(wait)} ms`,
);
