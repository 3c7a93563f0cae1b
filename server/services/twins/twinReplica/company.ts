import { t } from '../../../i18n/index.ts';
import type { ShellRelease } from '../../../shared/records/twinShell.ts';
import type { AcceptedFact, TwinFact, TwinProjection } from '../../../shared/records/twins.ts';
import { askCompany, CompanyRefusal } from '../companyRequest.ts';
import { identity } from '../identity.ts';

// What is asked of the company's server about one shared business.

const PAGE = 200;

const pathOf = (twinId: string) => `/api/twins/${encodeURIComponent(twinId)}`;

export interface TwinDefinition {
  twin: {
    companyId?: string;
    name: string;
    shellId: string;
    activeReleaseId: string | null;
    audience?: unknown;
  };
  activeRelease: ShellRelease | null;
}

export const fetchDefinition = (twinId: string) =>
  askCompany<TwinDefinition>(identity(), 'GET', pathOf(twinId));

export const fetchSnapshot = (twinId: string) =>
  askCompany<{ seq: number; projection: TwinProjection }>(identity(), 'GET', `${pathOf(twinId)}/snapshot`);

/** The next facts behind one. */
export async function fetchFacts(twinId: string, after: number, limit = PAGE) {
  const route = `${pathOf(twinId)}/facts?after=${after}&limit=${limit}`;
  const { facts, hasMore } = await askCompany<{ facts?: unknown[]; hasMore?: boolean }>(
    identity(),
    'GET',
    route,
  );
  if (!Array.isArray(facts)) throw new Error(t('twins.noAnswer'));
  return { facts, hasMore: hasMore === true };
}

export const sendFact = (fact: TwinFact) =>
  askCompany<{ fact: AcceptedFact }>(identity(), 'POST', `${pathOf(fact.twinId)}/facts`, { fact });

const GONE = 'TWIN_NOT_FOUND';

/** Whether the member may no longer see the business; only the company itself can say so. */
export const closesTwin = (error: unknown): boolean =>
  error instanceof CompanyRefusal &&
  error.isCompanys &&
  ([401, 403].includes(error.status) || error.code === GONE);

const PASSING = [408, 425, 429];

/** Whether the member may not do what a fact tells; he may still see the business, which only the next question shows. */
export const forbidsFact = (error: unknown): error is CompanyRefusal =>
  error instanceof CompanyRefusal && error.isCompanys && error.status === 403 && error.code !== GONE;

/** Whether the company has read a fact and won't have it; anything else may pass. */
export const refusesFact = (error: unknown): error is CompanyRefusal =>
  error instanceof CompanyRefusal &&
  error.isCompanys &&
  (forbidsFact(error) || !closesTwin(error)) &&
  !PASSING.includes(error.status) &&
  !isServerFault(error);

/** Whether the server has failed, such as while it restarts, whatever it says of it. */
export const isServerFault = (error: unknown): error is CompanyRefusal =>
  error instanceof CompanyRefusal && error.status >= 500;
