import { type BackendOptions, startBackend, type TestBackend, waitUntil } from './backend.ts';
import { type CompanyServer, MEMBER, startCompanyServer } from './companyServer.ts';
import { BEN, type CompanyTwins, join, OFFERS, shareTwins } from './companyTwins.ts';
import { mapCalls } from './map.ts';

type Values = Record<string, unknown>;

/** A workbench that belongs to a company, with one of the businesses that are shared there. */
export interface TeamWorkbench extends AsyncDisposable {
  backend: TestBackend;
  /** Calls the routes of the shared business. */
  twin: (call: string, body?: object) => Promise<any>;
  map: (call: string, body?: object) => Promise<any>;
  status: () => Promise<any>;
  /** Exchanges news with the company at once, and not in a few seconds. */
  sync: () => Promise<any>;
  /** The rows of its table, by title, as far as they are in step with the team. */
  offers: () => Promise<Record<string, Values>>;
  addOffer: (values: Values) => Promise<any>;
  changeOffer: (id: string, values: Values) => Promise<any>;
}

export interface Team {
  company: CompanyServer;
  shared: CompanyTwins;
  ada: TeamWorkbench;
  ben: TeamWorkbench;
}

const TABLE = 'offers';

/** Two members, each at a computer of their own, who share the business of the offers. */
export async function openTeam(twinId: string, options?: BackendOptions): Promise<Team> {
  const company = await startCompanyServer();
  const shared = shareTwins(company);
  shared.publish(OFFERS, 'Our offers', twinId);
  const [ada, ben] = await Promise.all([
    openTeamWorkbench(company, MEMBER, twinId, options),
    openTeamWorkbench(company, BEN, twinId, options),
  ]);
  return { company, shared, ada, ben };
}

export async function openTeamWorkbench(
  company: CompanyServer,
  member: Parameters<typeof join>[2],
  twinId: string,
  options: BackendOptions = {},
): Promise<TeamWorkbench> {
  const backend = await startBackend(options);
  if (!options.dataDir) await join(backend, company, member);
  const map = mapCalls(backend);
  const twin = (call: string, body?: object) => {
    const [method, path = ''] = call.split(' ') as [string, string?];
    return backend.json(`/api/team-twins/${twinId}${path}`, { method, body });
  };
  const status = async () => {
    const { twins } = await backend.json('/api/team-twins');
    return twins.find(({ id }: { id: string }) => id === twinId);
  };
  await waitUntil(status);
  return {
    backend,
    twin,
    map,
    status,
    sync: () => backend.json('/api/team-twins/sync', { body: {} }),
    offers: async () => {
      const { rows } = await map(`GET /tables/${twinId}:table:${TABLE}/rows`);
      const shown = rows.map((row: any) => {
        const values = Object.entries(row.values).map(([id, value]) => [id.split(':').at(-1), value]);
        const { id, syncStatus, syncError } = row;
        return [
          row.values[`${twinId}:field:${TABLE}:title`],
          { id, syncStatus, syncError, ...Object.fromEntries(values) },
        ];
      });
      return Object.fromEntries(shown);
    },
    addOffer: values => map(`POST /tables/${twinId}:table:${TABLE}/rows`, { values }),
    changeOffer: (id, values) => map(`PATCH /rows/${id}`, { values }),
    [Symbol.asyncDispose]: () => backend[Symbol.asyncDispose](),
  };
}
