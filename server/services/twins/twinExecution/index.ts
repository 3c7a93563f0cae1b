import { broadcast } from '../../../events/sse.ts';
import { everyMinute } from '../../../shared/everyMinute.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { identity } from '../identity.ts';
import {
  listTwins,
  requireTwin,
  setWorkListener,
  syncAnew,
  syncTwin,
  tellLeft,
} from '../twinReplica/index.ts';
import { type AttemptResult, attempt } from './attempt.ts';
import { takeBackRequests, tellBrokenBatches } from './batchEnds.ts';
import { FORBIDDEN, reasonOf } from './batchedRow.ts';
import { type BatchOptions, type BatchState, TeamBatch } from './batches.ts';
import { isClaimable, isHeldBy, isLeftBehind, isOnDuty } from './claims.ts';
import type { Collaborators } from './collaborators.ts';
import {
  assignDuty,
  cancelRequest,
  listWork,
  type Requested,
  type RequestOptions,
  requestWork,
} from './requests.ts';

type RunAnswer = AttemptResult | (Requested & { success: false; runnerStarted: false });

/**
 * What the members of a team ask each other to do at their rows. It is done by the agents and jobs of one device, which
 * the company chooses by accepting its claim, and told to all when it has ended.
 */
export class TwinExecutionService {
  readonly #work: Collaborators;
  /** What this device works on, by twin and request. */
  readonly #active = new Map<string, Promise<AttemptResult>>();
  readonly #running = new Map<string, AbortController>();
  /** Those that aren't over. */
  readonly #batches = new Set<TeamBatch>();
  /** The capabilities that work on what waited for them. */
  readonly #lines = new Map<string, Promise<AttemptResult[]>>();
  #isEnding = false;
  /** Nothing that waits is begun before it is clear what the last end of the backend has cut off. */
  #isReady = false;

  constructor(work: Collaborators) {
    this.#work = work;
  }

  request = (twinId: string, rowId: string, options: RequestOptions): Promise<Requested> =>
    requestWork(twinId, rowId, options, this.#work.tables);

  list = listWork;
  assign = assignDuty;

  /** Asks for the work at a row and does it here, if the team has heard of it. */
  async run(twinId: string, rowId: string, options: RequestOptions): Promise<RunAnswer> {
    const requested = await this.request(twinId, rowId, options);
    const { requestId, syncStatus, error } = requested;
    // Much else may have to go out first.
    if (syncStatus === 'pending' && !error) await syncAnew(twinId).catch(() => {});
    if (requireTwin(twinId).records.find('requests', requestId)) return this.runRequest(twinId, requestId);
    return { ...requested, success: false, runnerStarted: false };
  }

  /** Whoever asks for the same meanwhile gets the same answer. */
  runRequest(twinId: string, requestId: string, { automatic = false } = {}): Promise<AttemptResult> {
    const key = `${twinId}:${requestId}`;
    const joined = this.#active.get(key);
    if (joined) return joined;
    const ending = new AbortController();
    const task = {
      ...{ twinId, requestId, isAutomatic: automatic, signal: ending.signal },
      isEnding: () => this.#isEnding,
      onClaimed: (request: TwinRequest) => {
        this.#running.set(key, ending);
        tell(twinId, requestId, 'claimed', request);
      },
    };
    const attempted = attempt(task, this.#work)
      .then(result => {
        const request = result.runnerStarted && requireTwin(twinId).records.find('requests', requestId);
        if (request) tellEnd(twinId, request, result);
        // What others had left unfinished at the row can be ended now.
        if (request) this.onFacts(twinId);
        return result;
      })
      .finally(() => {
        this.#active.delete(key);
        this.#running.delete(key);
      });
    this.#active.set(key, attempted);
    return attempted;
  }

  async cancel(twinId: string, requestId: string) {
    const running = this.#running.get(`${twinId}:${requestId}`);
    if (!running) return cancelRequest(twinId, requestId);
    running.abort();
    return { success: true, status: 'cancelling' };
  }

  /** Does what waits for this device: each capability works on one thing after another. */
  async processPending(twinId: string): Promise<AttemptResult[]> {
    if (requireTwin(twinId).accessState === 'revoked') return [];
    await syncTwin(twinId);
    const capabilities = new Set(this.#pending(twinId).map(({ capabilityKey }) => capabilityKey));
    const done = [...capabilities].map(key => {
      const line = `${twinId}:${key}`;
      const working =
        this.#lines.get(line) ?? this.#workOff(twinId, key).finally(() => this.#lines.delete(line));
      this.#lines.set(line, working);
      return working;
    });
    return (await Promise.all(done)).flat();
  }

  async #workOff(twinId: string, capabilityKey: string | null): Promise<AttemptResult[]> {
    const results = new Map<string, AttemptResult>();
    for (;;) {
      // More may have been asked for meanwhile.
      const next = this.#pending(twinId).find(
        request => request.capabilityKey === capabilityKey && !results.has(request.requestId),
      );
      if (!next || this.#isEnding) return [...results.values()];
      results.set(next.requestId, await this.runRequest(twinId, next.requestId, { automatic: true }));
    }
  }

  /** What this device is on duty for, and what it had begun before it was ended. */
  #pending(twinId: string): TwinRequest[] {
    const twin = requireTwin(twinId);
    const { accessState, records } = twin;
    if (accessState === 'revoked') return [];
    const member = identity();
    return [...records.all('requests').values()]
      .filter(request => {
        if (this.#active.has(`${twinId}:${request.requestId}`)) return false;
        const claim = records.find('claims', request.entityKey);
        const duty = records.find('responsibilities', request.capabilityKey ?? '');
        if (isHeldBy(member, request, claim) || isLeftBehind(member, request, twin)) return true;
        const isThere = records.find('entities', request.entityKey)?.deleted === false;
        return isThere && isClaimable(request, claim) && isOnDuty(member, duty);
      })
      .sort((one, other) => (one.requestId < other.requestId ? -1 : 1));
  }

  /** Looks for work soon, if there can be any. */
  onFacts = (twinId: string): void => {
    if (this.#isEnding || !this.#isReady || this.#pending(twinId).length === 0) return;
    takeBackRequests();
    this.processPending(twinId).catch(error => console.warn('[Twins] Team work waits:', messageOf(error)));
  };

  startBatch(twinId: string, tableId: string, options: BatchOptions): { batchId: string; total: number } {
    const { tables } = this.#work;
    const batch = new TeamBatch(twinId, tableId, options, {
      tables,
      request: (row, asked) => requestWork(twinId, row.id, asked, tables, row),
      runRequest: ({ requestId }) => this.runRequest(twinId, requestId),
      isEnding: () => this.#isEnding,
      tell: state => tell(twinId, null, 'batch', state),
    });
    this.#batches.add(batch);
    void batch.run().finally(() => this.#batches.delete(batch));
    const { batchId, total } = batch.state;
    return { batchId, total };
  }

  /** The member may no longer work there; `why` is the code of the reason. */
  stopTwin = (twinId: string, why: string): void => {
    for (const [key, running] of this.#running) if (key.startsWith(`${twinId}:`)) running.abort(why);
    for (const batch of this.#batches) if (batch.state.twinId === twinId) batch.stop(why);
  };

  /** Goes on with what waits, now and whenever it may have become possible; answers what ends that. */
  start(): () => void {
    const forgetListener = setWorkListener(this);
    tellBrokenBatches(() => this.#isEnding)
      .catch(error => console.error('[Twins] Broken batches could not be told:', messageOf(error)))
      .then(() => {
        this.#isReady = true;
        for (const { id } of listTwins()) this.onFacts(id);
      });
    const stopLooking = everyMinute(() => {
      takeBackRequests();
      for (const twin of listTwins()) {
        this.onFacts(twin.id);
        tellLeft(twin);
      }
    });
    // Running work ends with the agents and jobs that do it, and goes on after the next start.
    return () => {
      this.#isEnding = true;
      stopLooking();
      forgetListener();
    };
  }
}

/** An end that the company has refused, or has still to hear of, is nowhere else. */
function tellEnd(twinId: string, request: TwinRequest, { success, status = '', ...result }: AttemptResult) {
  const { requestId } = request;
  if (success || status === 'cancelled') return tell(twinId, requestId, status, request);
  const known = request.error ?? reasonOf({ twinId, requestId }) ?? result.error ?? undefined;
  tell(twinId, requestId, 'failed', { ...request, error: result.isForbidden ? FORBIDDEN : known });
}

/** Tells the open pages how far this device is with the work. */
function tell(
  twinId: string,
  requestId: string | null,
  action: string,
  detail: TwinRequest | BatchState,
): void {
  broadcast('twin_execution_changed', { twinId, requestId, action, detail: { ...detail } });
}
