/*
 * Judges facts about knowledge pages and shared files, which live in two collections but follow
 * the same course. Publishing needs a key that was never used and starts at version 1. Revising
 * and withdrawing go through `published`, which demands an entry that is still available and at
 * the version the writer saw, and then raise the version by one. Files can't be revised, only
 * withdrawn.
 */
import type { AcceptedFact, TwinArtifact, TwinKnowledge } from '../../records/twins.ts';
import { fail } from '../protocolError.ts';
import { birth, nextVersion } from './birth.ts';
import type { RecordChange, TwinState } from './judgeFact.ts';

type ResourceFact = AcceptedFact<
  | 'knowledge.published'
  | 'knowledge.revised'
  | 'knowledge.withdrawn'
  | 'artifact.published'
  | 'artifact.withdrawn'
>;

/** Team knowledge and shared files. What was withdrawn keeps its key for good. */
export function judgeResource(state: TwinState, fact: ResourceFact): RecordChange[] {
  // The part after the colon is the key in the collection: `knowledge:prices` is kept as `prices`.
  const key = fact.entityKey.split(':')[1]!;
  switch (fact.type) {
    case 'knowledge.published': {
      // An entry of any status is in the way, so a withdrawn page can't be published anew.
      if (state('knowledge', key)) fail('KNOWLEDGE_ALREADY_EXISTS');
      const { title, content } = fact.payload;
      const record: TwinKnowledge = { key, title, content, status: 'published', ...birth(fact) };
      return [{ collection: 'knowledge', key, record }];
    }
    case 'knowledge.revised':
    case 'knowledge.withdrawn': {
      const before = published(state('knowledge', key), 'published', fact);
      const revised = fact.type === 'knowledge.revised';
      const news: Partial<TwinKnowledge> = revised
        ? { title: fact.payload.title, content: fact.payload.content }
        : { status: 'withdrawn' };
      // The order of the spreads counts: the old entry first, so that the new version, editor and
      // news overwrite it while `createdBy` and `createdAt` stay. A withdrawal keeps title and
      // content.
      return [{ collection: 'knowledge', key, record: { ...before, ...nextVersion(before, fact), ...news } }];
    }
    case 'artifact.published': {
      if (state('artifacts', key)) fail('ARTIFACT_ALREADY_EXISTS');
      const { name, sha256, size, mimeType = null } = fact.payload;
      const file = { artifactId: key, name, sha256, size, mimeType };
      const record: TwinArtifact = { ...file, status: 'shared', ...birth(fact) };
      return [{ collection: 'artifacts', key, record }];
    }
    case 'artifact.withdrawn': {
      const before = published(state('artifacts', key), 'shared', fact);
      const record: TwinArtifact = { ...before, ...nextVersion(before, fact), status: 'withdrawn' };
      return [{ collection: 'artifacts', key, record }];
    }
  }
}

function published<Entry extends TwinKnowledge | TwinArtifact>(
  entry: Entry | undefined,
  status: Entry['status'],
  { baseVersion }: AcceptedFact,
): Entry {
  // An unknown key, a withdrawn entry and an outdated version all give the same code. A fact
  // without a base version fails too, since undefined never equals a version.
  if (entry?.status !== status || entry.version !== baseVersion) fail('BASE_VERSION_CONFLICT');
  return entry;
}
