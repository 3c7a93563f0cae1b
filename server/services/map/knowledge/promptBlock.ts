/*
 * Words required knowledge as the bracketed text for the prompt. The assembly also calls it to
 * measure each source it tries, so the frame around the sources counts towards the budget.
 */
import type { Citation, RequiredKnowledge } from '../../../shared/records/nodeKnowledge.ts';
import { writeKnowledge } from '../../../shared/rules/messages/agentPrompts.ts';

/** What the agents of a run read; empty when there is nothing. */
export function promptBlock(required: Pick<RequiredKnowledge, 'dataRefId' | 'alias' | 'sources'>[]): string {
  // References that have no sources yet, or failed, leave no empty frame behind.
  const refs = required.filter(({ sources }) => sources.length > 0);
  if (refs.length === 0) return '';
  const lines = [
    'Use the following required knowledge for this node. Source IDs identify every mandatory excerpt.',
    ...refs.flatMap(({ dataRefId, alias, sources }) => [
      `[MANDATORY REF dataRefId=${dataRefId} alias=${alias ?? ''}]`,
      ...sources.map(source => `[SOURCE ${nameSource(source)}]\n${source.snippet}\n[/SOURCE]`),
      '[/MANDATORY REF]',
    ]),
  ];
  return writeKnowledge(lines.join('\n'));
}

/**
 * Absent ids are written as empty values, so the fields and their order stay the same.
 */
export const nameSource = ({ dataRefId, kind, refId, entryId, chunkId }: Citation): string =>
  `dataRefId=${dataRefId} kind=${kind} refId=${refId} entryId=${entryId ?? ''} chunkId=${chunkId ?? ''}`;
