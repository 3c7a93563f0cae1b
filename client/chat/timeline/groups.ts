import type { ToolSegment, TurnSegment } from '../../../server/shared/records/chat.ts';
import { type Offer, splitOffers } from '../proposals/offers.ts';

/** What stands on one line of a timeline, or below it when it is opened. */
export type SegmentGroup =
  Exclude<TurnSegment, ToolSegment> | { type: 'tools'; calls: ToolSegment[] } | Offer;

export const isAgentMessage = ({ name }: ToolSegment) => name === 'send_agent_message';

/** Gathers tool calls that follow each other; a message to another agent stands alone. */
export function groupSegments(segments: TurnSegment[], isGrowing = false): SegmentGroup[] {
  const groups: SegmentGroup[] = [];
  for (const segment of segments) {
    const last = groups.at(-1);
    if (segment.type === 'text') groups.push(...splitOffers(segment, isGrowing));
    else if (segment.type !== 'tool') groups.push(segment);
    else if (last?.type === 'tools' && ![...last.calls, segment].some(isAgentMessage))
      last.calls.push(segment);
    else groups.push({ type: 'tools', calls: [segment] });
  }
  return groups;
}
