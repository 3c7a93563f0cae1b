import { readStepEnd, readVerdict } from './verdicts.ts';

/** What an agent says at the end of its reply about the step of a job that it was given. */
export interface WorkflowReply {
  /** Whether there is a marker at all; the other members come from the marker and the lines behind it. */
  isWorkflow: boolean;
  jobId?: string;
  stepId?: string;
  executionId?: string;
  status?: string;
  /** The step that the agent wants to come next. */
  next?: string;
  review?: string;
  message?: string;
}

type LineKey = 'status' | 'next' | 'review' | 'message';

const MARKER = /\[WORKFLOW(?:\]|\s[^[\]]*\])/;
/** Also that of an agent who takes over the result of a run. While a reply arrives, its marker may not be complete. */
const ANY_MARKER = /\[(?:WORKFLOW|NODE_CLOSE)(?:\]|\s[^\]]*(?:\]|$))/g;
const FENCE = /^ *(?:`{3,}|~{3,})\w* *$/;
/** Models put these lines into lists, in bold, and behind full-width colons. */
const KEY_LINE =
  /^(?:[-+*>#]+ +|\d+[.)] +)*([*_`~]*)(status|next|review|message)(?:\1 *[:=：]| *[:=：] *\1| *[:=：]) *([\s\S]*)$/i;

/**
 * Reads the first completion marker of a reply, `[WORKFLOW job-<id> step-<n> execution-<id>]`, and the lines behind
 * it, as loosely as models write them.
 */
export function parseWorkflowReply(text: string): WorkflowReply {
  const marker = MARKER.exec(text);
  if (!marker) return { isWorkflow: false };
  const reply: WorkflowReply = { isWorkflow: true };
  for (const [member, word] of [
    ['jobId', 'job'],
    ['stepId', 'step'],
    ['executionId', 'execution'],
  ] as const) {
    const value = valueAfter(word, marker[0]);
    if (value) reply[member] = value;
  }
  return { ...reply, ...readLines(text.slice(marker.index + marker[0].length)) };
}

/** The words may also occur inside an id, where they mean nothing. */
function valueAfter(word: string, marker: string): string | undefined {
  return new RegExp(`(?<![\\w-])${word}[-\\s]?=?\\s*['"]?([\\w-]+)`, 'i').exec(marker)?.[1];
}

interface EndLine {
  /** Missing for a line that only people read. */
  key?: LineKey;
  text: string;
}

/** Tells the lines behind a marker that the system reads from the text around them. */
function sortLines(text: string): EndLine[] {
  const found = new Set<LineKey>();
  return text.split(/\r?\n/).map(line => {
    const [, , name, value = ''] = KEY_LINE.exec(line.trim()) ?? [];
    const key = name?.toLowerCase() as LineKey | undefined;
    if (!key || isProse(key, value, found)) return { text: line };
    found.add(key);
    return { key, text: value };
  });
}

/** A message may well say "Status: the order is paid", or "Next: call Ada". */
function isProse(key: LineKey, value: string, found: Set<LineKey>): boolean {
  if (key === 'next') return /\s/.test(value);
  if (!found.has(key)) return false;
  return (key === 'status' && !readStepEnd(value)) || (key === 'review' && !readVerdict(value));
}

/** The last line of a key counts; a message goes on until the next key. */
function readLines(text: string): Pick<WorkflowReply, LineKey> {
  const found: Pick<WorkflowReply, LineKey> = {};
  const message: string[] = [];
  let isMessage = false;
  for (const { key, text: value } of sortLines(text)) {
    if (key) isMessage = key === 'message';
    if (key && !isMessage) found[key] = value;
    else if (isMessage && (key || value.trim())) message.push(value);
  }
  return message.length > 0 ? { ...found, message: message.join('\n').trim() } : found;
}

/**
 * What people read of a reply: its text and its message, without the lines that tell the system how a step has ended, or
 * what has become of the result of a run.
 */
export function readableReply(reply: string): string {
  const { text, message } = partsOfReply(reply);
  return message ? `${text}\n\n${message}`.trim() : text;
}

/** The same in two parts: before the marker there is the work, behind it what the agent has to say about that. */
export function partsOfReply(reply: string): { text: string; message: string } {
  const at = reply.search(ANY_MARKER);
  if (at < 0) return { text: reply, message: '' };
  const text = reply.slice(0, at).trimEnd().split('\n');
  // Models like to put these lines into a block of code.
  const isInCode = FENCE.test(text.at(-1)!) && text.filter(line => FENCE.test(line)).length % 2 === 1;
  if (isInCode) text.pop();
  const rest = sortLines(reply.slice(at).replaceAll(ANY_MARKER, '')).flatMap(({ key, text: line }) => {
    if (key) return key === 'message' ? line : [];
    return isInCode && FENCE.test(line) ? [] : line;
  });
  return { text: text.join('\n').trimEnd(), message: rest.join('\n').trim() };
}
