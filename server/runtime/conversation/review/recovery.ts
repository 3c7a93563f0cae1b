/*
 * Turns the raw arguments of a submission into a Recovery, or throws an Error whose message is a
 * code, in many cases followed by the id at fault. Each citation is looked up in the store within
 * the scope and then put to an Authority, which decides whether that kind of event may carry it.
 * The snapshot supplies the segment under review and the durable list that ended entries point
 * into. The result is returned, not stored.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import {
  type Citation,
  getEvent,
  getSnapshot,
  type Recovery,
  type StoredEvent,
  TASK_STATUSES,
  type TaskRecord,
} from '../store/index.ts';
import type { ConversationScope } from '../types.ts';

/** Answers why an event can't carry a citation, or nothing when it can. */
type Authority = (event: StoredEvent) => string | undefined;

const userOnly: Authority = event => (event.type === 'user/message' ? undefined : 'USER_AUTHORITY_REQUIRED');
/**
 * Only an explicit false refuses: a result without ok passes, and so does any message.
 */
const notFailed: Authority = event =>
  event.type === 'tool/result' && event.ok === false ? 'FAILED_TOOL_IS_NOT_COMPLETION_EVIDENCE' : undefined;
const anything: Authority = () => undefined;

/**
 * Checks what a model submits as the state of its work: every item must rest on an event that allows it, and of the tasks
 * that it was shown, no active one may be missing.
 */
export function validateRecovery(
  scope: ConversationScope,
  input: unknown,
  shownTasks: TaskRecord[],
): Recovery {
  if (!isRecord(input)) throw new Error('INVALID_RECOVERY');
  const cite = (value: unknown, authority: Authority) => checkCitation(scope, value, authority);
  const goal = cite(input.goal, userOnly);
  const { constraints, verifiedDone, unfinished, uncertainties, durable } = input;
  const sections = [constraints, verifiedDone, unfinished, input.tasks, durable, uncertainties];
  // A section left out is undefined and fails here, while an empty array passes. ended is not in
  // the list, so it may be absent.
  if (!sections.every(Array.isArray)) throw new Error('INCOMPLETE_RECOVERY_SECTIONS');
  const nextStep = typeof input.nextStep === 'string' ? input.nextStep.trim() : '';
  if (!nextStep) throw new Error('MISSING_NEXT_STEP');
  if (!(uncertainties as unknown[]).every(entry => typeof entry === 'string'))
    throw new Error('INVALID_UNCERTAINTIES');

  const tasks = (input.tasks as unknown[]).map(task => checkTask(scope, task));
  const { activeSegment, durable: known } = getSnapshot(scope);
  if (!activeSegment) throw new Error('COMPACTED_SEGMENT_REQUIRED');
  const submitted = new Set(tasks.map(task => task.taskId));
  // Any valid status counts as an answer, so an active task may come back as superseded.
  const omitted = shownTasks.find(task => task.status === 'active' && !submitted.has(task.taskId));
  if (omitted) throw new Error(`PREVIOUS_ACTIVE_TASK_OMITTED:${omitted.taskId}`);

  const citeAll = (list: unknown, authority: Authority) =>
    (list as unknown[]).map(value => cite(value, authority));
  return {
    goal,
    durable: unique(citeAll(durable, userOnly), ({ eventId, text }) => `${eventId} ${text}`),
    ended: Array.isArray(input.ended) ? input.ended.map(end => checkEnd(scope, end, known)) : [],
    constraints: citeAll(constraints, userOnly),
    verifiedDone: citeAll(verifiedDone, notFailed),
    unfinished: citeAll(unfinished, anything),
    nextStep,
    uncertainties: uncertainties as string[],
    tasks: unique(tasks, task => task.taskId),
    reviewedSegmentId: activeSegment.segmentId,
    reviewedAt: new Date().toISOString(),
  };
}

function checkCitation(scope: ConversationScope, value: unknown, authority: Authority): Citation {
  // Anything but a record becomes {}, so a goal of null ends in the same error as one without
  // text.
  const { text, eventId } = isRecord(value) ? value : {};
  if (typeof text !== 'string' || !text.trim() || typeof eventId !== 'string')
    throw new Error('MISSING_RECOVERY_TEXT_OR_CITATION');
  const event = getEvent(scope, eventId);
  if (!event) throw new Error(`UNKNOWN_OR_FORBIDDEN_EVENT_CITATION:${eventId}`);
  const refusal = authority(event);
  if (refusal) throw new Error(`${refusal}:${eventId}`);
  return { text: text.trim(), eventId };
}

/** Only words of the user end what the user has said; answers what they end. */
function checkEnd(scope: ConversationScope, value: unknown, known: Citation[]): Citation {
  const { durableId, eventId } = isRecord(value) ? value : {};
  // durableId counts from 1, so 1 means known[0]. With two entries, 0, 3 or a word all give
  // undefined and are refused.
  const ended = known[Number(durableId) - 1];
  if (!ended) throw new Error(`UNKNOWN_DURABLE:${durableId}`);
  // Called for its checks alone. The text comes from the known entry, so what is really tested is
  // the event.
  checkCitation(scope, { text: ended.text, eventId }, userOnly);
  return ended;
}

function checkTask(scope: ConversationScope, value: unknown): TaskRecord {
  const { taskId, text, originEventId, status } = isRecord(value) ? value : {};
  const known = TASK_STATUSES.find(one => one === status);
  if (typeof taskId !== 'string' || !taskId || !known) throw new Error('INVALID_TASK_LIFECYCLE');
  // An event of any type may be the origin; it only has to exist in this scope.
  if (typeof originEventId !== 'string' || !getEvent(scope, originEventId))
    throw new Error(`UNKNOWN_TASK_ORIGIN:${originEventId}`);
  return { taskId, text: typeof text === 'string' ? text : '', originEventId, status: known };
}

/** A later entry takes the place of an earlier one with the same key. */
function unique<T>(list: T[], key: (entry: T) => string): T[] {
  // A Map keeps the place of the first entry but the value of the last: t active, then t
  // completed, leaves one t, completed.
  return [...new Map(list.map(entry => [key(entry), entry])).values()];
}
