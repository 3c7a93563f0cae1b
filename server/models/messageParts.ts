import type { MessageDetails, MessageRow, ToolStep, TurnSegment } from '../shared/records/chat.ts';
import { readStoredTime } from '../shared/rules/localTime.ts';
import { readList, readRecord } from './jsonColumns.ts';

// What stands in the columns of a message.

/** In milliseconds since the epoch. */
export const timeOf = ({ timestamp }: Pick<MessageRow, 'timestamp'>): number =>
  readStoredTime(timestamp)?.getTime() ?? 0;

export const detailsOf = ({ details_json: json }: MessageRow): MessageDetails =>
  readRecord<MessageDetails>(json) ?? {};

/** The timeline of a reply, also of one that was broken off. */
export const segmentsOf = ({ segments_json: json }: MessageRow): TurnSegment[] => readList(json);

export const stepsOf = ({ steps_json: json }: MessageRow): ToolStep[] => readList(json);
