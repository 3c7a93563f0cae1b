import { randomUUID } from 'node:crypto';
import { addListener } from '../../events/sse.ts';
import { canEmbed, embeddings, TEXT_TOKEN_BUDGET } from '../../runtime/embeddings/index.ts';
import type { AgentMemory } from '../../runtime/tools/knowledge/types.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { passageOf } from '../../shared/rules/text/passage.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { type MemoryHit, vectorStore } from './store/index.ts';

const MAX_TURN_CHARS = 2000;
const HEALED_AT_ONCE = 32;
/** What an agent is shown of a memory. */
const SHOWN_CHARS = 300;

/** What an agent remembers of its past turns that fits a question, best first. */
export async function recall(
  agentId: string,
  query: string,
  { scope = '/chat', limit = 5 } = {},
): Promise<MemoryHit[]> {
  const place = nestScope(agentId, scope);
  const hits = canEmbed()
    ? await vectorStore.recallMemories(
        agentId,
        await embeddings.embedText(query, { query: true }),
        place,
        limit,
      )
    : await vectorStore.recallByWords(agentId, query, place, limit);
  console.log(`[Memory] 召回: ${agentId} ${query.slice(0, 40)}（${hits.length} 条）`);
  return hits;
}

export const agentMemory: AgentMemory = {
  async recall(agentId, query, options) {
    const hits = await recall(agentId, query, options);
    // What was found by its words is shown where they stand.
    const shorten = (text: string) =>
      canEmbed() ? text.slice(0, SHOWN_CHARS) : passageOf(text, query, SHOWN_CHARS);
    return hits.map(({ content }) => shorten(content));
  },
};

interface NewMemory {
  content: string;
  scope?: string;
  source?: string;
  importance?: number;
  /** What stands for the content where that is too long to be embedded. */
  embedInput?: string;
}

/** Answers the id of the new memory; null when its agent is gone. */
export async function save(
  agentId: string,
  { content, scope = '/chat', source = 'chat', importance = 0.5, embedInput }: NewMemory,
): Promise<string | null> {
  const vector = canEmbed() ? await embeddings.embedText(embedInput ?? content) : null;
  if (!parseAgentMd(agentId)) return null;
  const id = randomUUID();
  const now = new Date().toISOString();
  await vectorStore.addMemory({
    id,
    agent_id: agentId,
    content,
    scope: nestScope(agentId, scope),
    importance,
    created_at: now,
    last_accessed: now,
    source,
    vector,
  });
  console.log(`[Memory] 写入: ${agentId}，scope=${scope}，${content.length} 字`);
  return id;
}

/** Remembers a question and its answer. */
export async function saveTurnMemory(
  agentId: string,
  userMessage: string,
  reply: string,
): Promise<string | null> {
  const content = `用户: ${userMessage}\n助手: ${reply}`.slice(0, MAX_TURN_CHARS);
  const embedInput = canEmbed() ? await headAndTail(content) : undefined;
  return save(agentId, { content, embedInput });
}

/** Gives memories their vectors whose own are missing or of an earlier kind; answers how many. */
export async function healMemories(): Promise<number> {
  if (!canEmbed()) return 0;
  const memories = await vectorStore.memoriesNeedingHeal();
  let failed = 0;
  for (let start = 0; start < memories.length; start += HEALED_AT_ONCE) {
    const group = memories.slice(start, start + HEALED_AT_ONCE);
    try {
      const vectors = await embeddings.embedTexts(
        await Promise.all(group.map(({ text }) => headAndTail(text))),
      );
      await Promise.all(group.map((memory, index) => vectorStore.reembedMemory(memory, vectors[index]!)));
    } catch (error) {
      failed += group.length;
      const rows = `${group[0]?.rowid}..${group.at(-1)?.rowid}`;
      console.warn(`[Memory] 记忆重嵌失败 rowid=${rows}:`, (error as Error).message);
    }
  }
  const done = memories.length - failed;
  if (memories.length > 0) {
    const failures = failed > 0 ? `，失败 ${failed} 条` : '';
    console.log(`[Memory] 记忆自愈完成：重嵌 ${done} 条${failures}（候选 ${memories.length}）`);
  }
  return done;
}

/** Memories go with their agent. Answers what ends it. */
export function forgetDeletedAgents(): () => void {
  return addListener((event, data) => {
    if (event !== 'agent_deleted') return;
    const { pureId } = data as LiveEvents['agent_deleted'];
    vectorStore
      .deleteMemories(pureId)
      .catch(error => console.warn(`[Memory] 删除记忆失败 ${pureId}:`, (error as Error).message));
  });
}

/** Each agent's memories lie below a path of its own. */
export function nestScope(agentId: string, scope: string): string {
  const inner = scope.replace(/^\/+|(?<!\/)\/+$/g, '');
  return inner || scope ? `/agent/${agentId}/${inner}` : `/agent/${agentId}`;
}

/** The question stands at the head of a turn and the conclusion at its tail: of a long text, both are embedded. */
export async function headAndTail(text: string): Promise<string> {
  const tokens = await embeddings.countTokens(text);
  if (tokens === null || tokens <= TEXT_TOKEN_BUDGET) return text;
  const keep = Math.max(20, Math.floor((text.length * TEXT_TOKEN_BUDGET) / tokens));
  const head = Math.floor((keep * 2) / 3);
  return `${text.slice(0, head)}\n${text.slice(text.length - (keep - head))}`;
}
