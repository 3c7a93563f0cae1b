import type { LlmUsage } from '../../llm/types.ts';
import { citedEventIds } from '../store/index.ts';

/** The soft limits bring a reminder, the hard ones make the review converge; none ends it. */
const REVIEW_LIMITS = {
  softCalls: 8,
  softTokens: 20_000,
  softElapsedMs: 60_000,
  hardCalls: 64,
  hardSteps: 24,
  hardElapsedMs: 900_000,
};

const CALLS_BETWEEN_REMINDERS = 4;
const RESULTS_WITHOUT_NEWS = 3;

/** What a review has cost so far, and which evidence it has seen. */
export class ReviewBudget {
  calls = 0;
  steps = 0;
  tokens = 0;
  searchCalls = 0;
  readCalls = 0;
  readonly readEventIds = new Set<string>();
  private readonly seenEventIds = new Set<string>();
  private readonly limits: typeof REVIEW_LIMITS;
  private readonly startedAt = Date.now();
  /** The number of calls at the last reminder. */
  private lastSoftReminder = 0;
  /** Results in a row that brought nothing new. */
  private noNewEvidence = 0;

  constructor(limits: Partial<typeof REVIEW_LIMITS> = {}) {
    this.limits = { ...REVIEW_LIMITS, ...limits };
  }

  get elapsedMs(): number {
    return Date.now() - this.startedAt;
  }

  noteModel(usage: LlmUsage | null, estimate: () => number): void {
    this.steps++;
    this.tokens += usage?.total_tokens ?? estimate();
  }

  /** Notes the events that a search or a read has brought. */
  observe(kind: 'search' | 'read', eventIds: string[]): void {
    if (kind === 'search') this.searchCalls++;
    else this.readCalls++;
    const isNews = eventIds.some(id => !this.seenEventIds.has(id));
    this.noNewEvidence = isNews ? 0 : this.noNewEvidence + 1;
    for (const id of eventIds) {
      this.seenEventIds.add(id);
      if (kind === 'read') this.readEventIds.add(id);
    }
  }

  /** Only what was read word by word in this review may be cited. */
  assertEvidenceRead(submission: unknown): void {
    const cited = citedEventIds(submission);
    if (cited.length === 0) throw new Error('HISTORY_REVIEW_REQUIRED');
    const unread = [...new Set(cited)].filter(id => !this.readEventIds.has(id));
    if (unread.length > 0) throw new UnreadEvidenceError(unread);
  }

  get finalizeReached(): boolean {
    const { hardCalls, hardSteps, hardElapsedMs } = this.limits;
    return this.calls >= hardCalls || this.steps >= hardSteps || this.elapsedMs >= hardElapsedMs;
  }

  /** Whether the model should be asked to come to an end; the answer counts as a reminder. */
  takeReminder(): boolean {
    const { softCalls, softTokens, softElapsedMs } = this.limits;
    const isFirst = this.lastSoftReminder === 0;
    const isDue =
      (this.calls >= softCalls &&
        (isFirst || this.calls - this.lastSoftReminder >= CALLS_BETWEEN_REMINDERS)) ||
      (isFirst && (this.tokens >= softTokens || this.elapsedMs >= softElapsedMs)) ||
      this.noNewEvidence >= RESULTS_WITHOUT_NEWS;
    if (isDue) {
      this.lastSoftReminder = this.calls;
      this.noNewEvidence = 0;
    }
    return isDue;
  }
}

export class UnreadEvidenceError extends Error {
  readonly eventIds: string[];

  constructor(eventIds: string[]) {
    super(`CITED_EVENT_MUST_BE_READ:${eventIds.join(',')}`);
    this.eventIds = eventIds;
  }
}
