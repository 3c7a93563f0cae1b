import { createHash, randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { ShellField, ShellRelease } from '../server/shared/records/twinShell.ts';
import type { AcceptedFact, TwinFact, TwinProjection } from '../server/shared/records/twins.ts';
import {
  assertShellRelease,
  createFact,
  createProjection,
  createShellRelease,
  factContentHash,
  projectFact,
  TwinProtocolError,
} from '../server/shared/twinProtocol/index.ts';
import type { TestBackend } from './backend.ts';
import { type CompanyServer, type Handler, MEMBER } from './companyServer.ts';

interface SharedTwin {
  id: string;
  name: string;
  audience: unknown;
  releases: ShellRelease[];
  facts: AcceptedFact[];
  projection: TwinProjection;
  artifacts: Map<string, Buffer>;
}

export interface CompanyTwins {
  twins: Map<string, SharedTwin>;
  /** Those that nobody may see now. */
  hidden: Set<string>;
  publish: (shell: ShellRelease, name?: string, id?: string) => SharedTwin;
  /** Puts a fact in order as the server does; fails with the code of the rule that it breaks. */
  accept: (twinId: string, fact: TwinFact) => AcceptedFact;
  capabilities: { directUploads: boolean; directDownloads: boolean };
  /** Networks that don't let the server speak, by the member who sits there. */
  disturbed: Map<string, Handler>;
  /** What it says about one business if it can. */
  answer: Handler;
}

class Refused extends Error {
  readonly status: number;
  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

/** Has a scripted company share businesses among its members, by the rules that the devices keep too. */
export function shareTwins(company: CompanyServer): CompanyTwins {
  const shared: CompanyTwins = {
    twins: new Map(),
    hidden: new Set(),
    disturbed: new Map(),
    answer,
    capabilities: { directUploads: false, directDownloads: false },
    publish(shell, name = 'Shared business', id = randomUUID()) {
      const fresh = { facts: [], projection: createProjection(), artifacts: new Map() };
      const twin: SharedTwin = { id, name, audience: null, releases: [], ...fresh };
      shared.twins.set(id, twin);
      activate(twin, shell);
      return twin;
    },
    accept(twinId, given) {
      const twin = find(twinId);
      const known = twin.facts.find(({ factId }) => factId === given.factId);
      if (known) return known;
      const fact = createFact(given);
      const accepted = {
        ...fact,
        companyId: MEMBER.company_id,
        seq: twin.projection.seq + 1,
        receivedAt: new Date().toISOString(),
        contentHash: factContentHash(fact),
      } as AcceptedFact;
      twin.projection = projectFact(twin.projection, accepted);
      twin.facts.push(accepted);
      return accepted;
    },
  };

  function activate(twin: SharedTwin, given: ShellRelease): void {
    const release = assertShellRelease(given);
    const { releaseId } = release;
    twin.releases.push({ ...release, createdBy: 'ada', createdAt: new Date().toISOString() });
    shared.accept(
      twin.id,
      createFact({
        protocolVersion: 1,
        factId: randomUUID(),
        twinId: twin.id,
        type: 'shell.activated',
        shellReleaseId: releaseId,
        entityKey: 'shell',
        actor: { memberId: 'company', instanceId: 'company', kind: 'system' },
        occurredAt: new Date().toISOString(),
        payload: { releaseId },
      }),
    );
  }

  function find(twinId: string): SharedTwin {
    const twin = shared.hidden.has(twinId) ? undefined : shared.twins.get(twinId);
    if (!twin) throw new Refused(404, 'TWIN_NOT_FOUND');
    return twin;
  }

  const describe = (twin: SharedTwin) => ({
    id: twin.id,
    companyId: MEMBER.company_id,
    name: twin.name,
    shellId: twin.releases[0]!.shellId,
    activeReleaseId: twin.projection.activeShellReleaseId,
    audience: twin.audience,
  });

  /** Large files go to the storage, where nobody's credentials belong. */
  function placeInStorage(twin: SharedTwin, sha256: string): string {
    company.storage[`/${sha256}`] = ({ method }, res, body) => {
      if (method === 'PUT') twin.artifacts.set(sha256, body);
      res.end(twin.artifacts.get(sha256));
    };
    return `${company.storageUrl}/${sha256}`;
  }

  const calls: Record<
    string,
    (twin: SharedTwin, query: URLSearchParams, body: Buffer, rest: string[]) => unknown
  > = {
    'GET ': twin => ({
      twin: describe(twin),
      activeRelease: twin.releases.find(
        ({ releaseId }) => releaseId === twin.projection.activeShellReleaseId,
      ),
    }),
    'GET snapshot': ({ projection }) => ({ seq: projection.seq, projection }),
    'GET facts': ({ facts }, query) => {
      const [after, limit] = [Number(query.get('after')), Number(query.get('limit'))];
      return { facts: facts.slice(after, after + limit), hasMore: facts.length > after + limit };
    },
    'POST facts': (twin, _query, body) => ({ fact: shared.accept(twin.id, JSON.parse(String(body)).fact) }),
    'GET releases': ({ releases }) => ({ releases }),
    'POST releases': (twin, _query, body) => {
      const { release } = JSON.parse(String(body));
      activate(twin, release);
      return { release };
    },
    'POST artifacts': (twin, _query, body, [, uploadId, isDone]) => {
      if (isDone) return { upload: { ready: twin.artifacts.has(uploadId!) } };
      if (shared.capabilities.directUploads) {
        const id = JSON.parse(String(body)).sha256;
        return { upload: { id, uploadUrl: placeInStorage(twin, id), headers: { 'x-kind': 'file' } } };
      }
      const sha256 = createHash('sha256').update(body).digest('hex');
      twin.artifacts.set(sha256, body);
      return { sha256 };
    },
  };

  function answer(...[req, res, body]: Parameters<Handler>): void {
    const { pathname, searchParams } = new URL(req.url ?? '', 'http://company');
    const [twinId, what = '', ...rest] = pathname.split('/').slice(3).map(decodeURIComponent);
    respond(res, () => {
      const twin = find(twinId!);
      if (what === 'artifacts' && rest[1] === 'content') {
        const { sha256 = '' } = twin.projection.artifacts[rest[0]!] ?? {};
        const file = twin.artifacts.get(sha256);
        if (!file) throw new Refused(404, 'ARTIFACT_NOT_FOUND');
        return searchParams.get('direct') === '1' ? { url: placeInStorage(twin, sha256) } : file;
      }
      const call = calls[`${req.method} ${what}`];
      if (!call) throw new Refused(404, 'UNKNOWN_CALL');
      return call(twin, searchParams, body, rest);
    });
  }

  const undisturbed =
    (handler: Handler): Handler =>
    (req, res, body) =>
      (shared.disturbed.get(String(req.headers['x-member-id'])) ?? handler)(req, res, body);

  company.routes['/api/twins/*'] = undisturbed(answer);
  company.routes['/api/twins'] = undisturbed((req, res, body) =>
    respond(res, () => {
      if (req.method === 'POST') {
        const { name, shell, audience } = JSON.parse(String(body));
        const twin = shared.publish(shell, name);
        twin.audience = audience ?? null;
        return { twin: describe(twin), release: shell };
      }
      const id = String(req.headers['x-member-id']);
      return {
        customer: { id: MEMBER.company_id },
        member: { id, name: id, role: 'editor' },
        teams: [{ id: 'team-1', name: 'Sales' }],
        twins: [...shared.twins.values()].filter(twin => !shared.hidden.has(twin.id)).map(describe),
        capabilities: shared.capabilities,
      };
    }),
  );
  return shared;
}

/** What may answer in the place of the company's server. */
export const DISTURBANCES = {
  down: req => void req.socket.destroy(),
  /** The page on which a hotel asks its guests to log in. */
  hotel: (_req, res) => void res.setHeader('Content-Type', 'text/html').end('<h1>Welcome to our hotel</h1>'),
  /** A proxy that lets nobody through. */
  proxy: (_req, res) => void res.writeHead(403, { 'Content-Type': 'text/html' }).end('<h1>Forbidden</h1>'),
} satisfies Record<string, Handler>;

function respond(res: ServerResponse, work: () => unknown): void {
  try {
    const answer = work();
    if (Buffer.isBuffer(answer))
      return void res.setHeader('Content-Type', 'application/octet-stream').end(answer);
    res.setHeader('Content-Type', 'application/json');
    res.end(JSON.stringify({ success: true, ...(answer as object) }));
  } catch (error) {
    const code = error instanceof TwinProtocolError ? error.code : (error as Error).message;
    res.writeHead(error instanceof Refused ? error.status : 409, { 'Content-Type': 'application/json' });
    res.end(JSON.stringify({ success: false, code, message: `Refused: ${code}` }));
  }
}

export const BEN = { ...MEMBER, member_id: 'member-2', member_name: 'Ben', device_token: 'token-of-ben' };

/** Makes a workbench speak for a member of the company. */
export async function join(backend: TestBackend, company: CompanyServer, member = MEMBER): Promise<void> {
  if (!company.members.includes(member)) company.members.push(member);
  const answer = await backend.json('/api/company/member', { body: { ...member, server_url: company.url } });
  if (!answer.success) throw new Error(answer.error);
}

/** A business that writes offers: one node, where an agent checks the rows of a table. */
export const OFFERS = createShellRelease({
  shellId: 'local:offers',
  version: '1.0.0',
  definition: {
    businesses: [
      {
        ...{ key: 'sales', name: 'Sales', description: null, color: null },
        pipelines: [
          {
            ...{ key: 'main', name: 'Main', description: null },
            nodes: [
              {
                ...{ key: 'write', name: 'Write offers', description: 'All offers', executionMode: null },
                contract: { consumes: [], produces: [{ tableKey: 'offers' }], dismissed: [] },
                knowledge: [],
              },
              {
                ...{ key: 'send', name: 'Send offers', description: null, executionMode: null },
                contract: { consumes: [{ tableKey: 'offers', state: 'ready' }], produces: [], dismissed: [] },
                knowledge: [],
              },
            ],
          },
        ],
      },
    ],
    tables: [
      {
        ...{ key: 'offers', businessKey: 'sales', name: 'Offers', icon: null, nodeKey: 'write' },
        fields: [
          field('title', { required: true }),
          field('state', {
            type: 'select',
            options: ['draft', 'checked', { value: 'ready', terminal: true }],
          }),
          field('amount', { type: 'number' }),
          field('customer', { type: 'relation', refTableKey: 'customers' }),
          field('file', { type: 'file' }),
        ],
      },
      { key: 'customers', businessKey: 'sales', name: 'Customers', icon: null, fields: [field('name')] },
    ],
    capabilities: [
      { key: 'check', kind: 'agent', name: 'Check the offer', nodeKey: 'write' },
      { key: 'price', kind: 'workflow', name: 'Find the price', nodeKey: 'write' },
      { key: 'print', kind: 'app', name: 'Print the offer', nodeKey: 'write' },
    ],
    links: [{ fromNodeKey: 'write', toNodeKey: 'send', label: 'ready offers' }],
  },
});

function field(key: string, of: Partial<ShellField> = {}): ShellField {
  return { key, name: key, type: 'text', options: null, refTableKey: null, required: false, ...of };
}
