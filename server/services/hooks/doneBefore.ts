import { readList } from '../../models/jsonColumns.ts';
import { findTerminalByTaskId } from '../../models/messageLog.ts';
import { listWakeActions } from '../../models/stepActions.ts';
import type { TurnSegment } from '../../shared/records/chat.ts';
import { describeActions } from '../../shared/rules/messages/toolActions.ts';

const MAX_ACTION_CHARS = 8000;
const MAX_SAID_CHARS = 2000;

/** What the turns that were cut off had changed by then, and had said. */
export function describeDone(tasks: Set<string>): string {
  const actions = describeActions([...tasks].flatMap(listWakeActions), MAX_ACTION_CHARS);
  const said = [...tasks].map(wordsOf).join('\n').trim();
  return [
    actions ? `上次已经做过：\n${actions}\n结果未知的操作，先核实是否已经生效。` : '上次还没有做任何改动。',
    ...(said ? [`上次说过：\n${said.slice(-MAX_SAID_CHARS)}`] : []),
  ].join('\n');
}

function wordsOf(taskId: string): string {
  const segments = readList<TurnSegment>(findTerminalByTaskId(taskId)?.segments_json ?? null);
  return segments.flatMap(segment => (segment.type === 'text' ? segment.text : [])).join('\n');
}
