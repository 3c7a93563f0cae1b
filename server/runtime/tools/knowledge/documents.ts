/*
 * Gives agents the tools to list, read, write, edit, move, delete and search shared documents.
 * Alongside the documents themselves it keeps, through seenText, what an agent knows of each one:
 * reading adds pages to it, and creating, editing, appending and replacing bring it up to date
 * after the write. Replacing relies on that memory as the base of a three-way merge, so that text
 * the agent has never seen isn't lost. Ids are reduced by documentId and checked for existence
 * first, and a ToolRefusal thrown on the way becomes the text of the answer.
 */
import { diffIndices } from 'node-diff3';
import { lineEndOf, withEnds } from '../../../shared/rules/text/lineEnds.ts';
import { mergeTextsBy } from '../../../shared/rules/text/mergeTexts.ts';
import { passageOf } from '../../../shared/rules/text/passage.ts';
import type { CallContext } from '../../session/types.ts';
import {
  answer,
  FLAG,
  isUsualWhenReplacing,
  NUMBER,
  parameters,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
} from '../definition.ts';
import { asWrittenIn, splitAt } from '../lineEnds.ts';
import { CUT_MARK, takeLines } from '../takeLines.ts';
import { documentId } from './documentId.ts';
import { seenText } from './seenTexts.ts';
import type { AgentDocuments, FoundDocument } from './types.ts';

const DEFAULT_LINES = 400;
const MAX_LINES = 2000;
const MAX_HITS = 10;
const SHOWN_CHARS = 200;

/** Stands before the text that an agent would have replaced without knowing it. */
const UNREAD =
  '文档未改动：你还没有读过它现在的内容，整篇替换会丢掉其中他人写的文字。现在的内容如下；请保留仍需要的部分，再次调用 kb_write 即会生效。';
/** What that takes of a result. */
const REFUSAL_TOKENS = 150;

/** The Markdown documents that agents share with the user. */
export const documentTools: ToolFamily = ({ documents, agentId }) => ({
  kb_tree: {
    description:
      'List the knowledge base: a lasting space of Markdown documents shared with the user, for conclusions and reusable knowledge.',
    parameters: parameters({}),
    async execute() {
      const docs = await documents.list();
      if (docs.length === 0) return '知识库为空。可以用 kb_write 创建第一篇文档。';
      // Documents in the root show their bare id, others the folder before it; documentId strips
      // that again when an agent passes it on.
      const lines = docs.map(({ id, folder, title }) => `${folder && `${folder}/`}${id}  「${title}」`);
      return [`知识库（${docs.length} 篇）：`, ...lines].join('\n');
    },
  },

  kb_read: {
    description:
      'Read a document by id. PAGED TOOL: 400 lines a page by default, 64KB at most. When the header "[行 start-end / 共 N 行]" says "续读用 offset=Z", read on with offset Z, in ascending order.',
    parameters: parameters(
      { doc_id: TEXT },
      {
        offset: {
          ...NUMBER,
          description:
            'Start line, 1-based (default 1). To continue after a page, pass the offset shown in the previous header.',
        },
        limit: { ...NUMBER, description: 'Max lines to read (default 400, hard cap 2000)' },
      },
    ),
    isPaged: true,
    execute: ({ doc_id, offset, limit }, call) =>
      answer('Error', () => {
        const id = documentId(doc_id);
        // Called for its refusal alone, so that an unknown id is answered with a hint at kb_tree
        // before anything is read.
        existing(documents, id);
        return readPage(documents, id, call, { offset, limit });
      }),
  },

  kb_write: {
    description:
      'Create a document, or change an existing one: without mode, content replaces ALL of it; with mode "append" it is added to its end. To change an existing one pass its doc_id: omitting doc_id ALWAYS creates a NEW document, it never updates. Use kb_edit for partial edits.',
    parameters: parameters(
      { content: { ...TEXT, description: 'Markdown' } },
      {
        doc_id: { ...TEXT, description: '修改已有文档时必填；留空则总是新建文档' },
        title: { ...TEXT, description: '新建文档时必填' },
        folder: { ...TEXT, description: '新建文档的文件夹，如「会议/周会」' },
        mode: {
          ...TEXT,
          enum: ['replace', 'append'],
          description: '默认 replace：用 content 替换整篇文档',
        },
      },
    ),
    ignores: isUsualWhenReplacing,
    instead: 'mode "append" adds to the end of a document.',
    execute: ({ content, doc_id, title, folder, mode }, call) =>
      answer('Error', () => {
        // Only missing content is refused. An empty string passes, as it is a way to clear a
        // document.
        if (content === undefined || content === null) throw new ToolRefusal('缺少 content');
        const text = textOf(content);
        const writer = { documents, agentId, call };
        // An empty id counts as none, so it creates a document.
        if (!doc_id) return create(writer, textOf(title).trim(), folder, text);
        const way = textOf(mode).trim().toLowerCase() || 'replace';
        // An unknown mode is refused rather than taken for replace, which would put a fragment in
        // place of the whole document.
        if (way !== 'replace' && way !== 'append') {
          throw new ToolRefusal(
            `没有 mode "${way}"，文档未改动。可用：replace（替换整篇）、append（追加到末尾）；在其他位置增改请用 kb_edit。`,
          );
        }
        return (way === 'append' ? append : replace)(writer, documentId(doc_id), text);
      }),
  },

  kb_edit: {
    description:
      'Replace part of a document by exact text. Read the section with kb_read first and copy it verbatim, white space included.',
    parameters: parameters(
      {
        doc_id: { ...TEXT, description: '目标文档 ID（必填，来自 kb_tree/kb_search）' },
        old_string: { ...TEXT, description: '要替换的原文（需在文档中唯一，除非 replace_all）' },
        new_string: { ...TEXT, description: '替换后的文本（空串=删除原文）' },
      },
      { replace_all: { ...FLAG, description: '替换全部出现而非要求唯一匹配' } },
    ),
    execute: ({ doc_id, old_string, new_string, replace_all }, call) =>
      answer('Error', async () => {
        const id = documentId(doc_id);
        existing(documents, id);
        if (typeof old_string !== 'string' || !old_string)
          throw new ToolRefusal('old_string 必须是非空字符串');
        // An empty string is allowed, since it deletes the passage; only a missing value is
        // refused.
        if (new_string === undefined || new_string === null) throw new ToolRefusal('缺少 new_string');
        const given = textOf(new_string);
        if (old_string === given) throw new ToolRefusal('old_string 与 new_string 相同，无需修改');
        const before = documents.read(id);
        // Gives the new text the line ends of the document, so that an edit doesn't leave it with
        // mixed ones.
        const replacement = asWrittenIn(before, old_string, given);
        const parts = splitAt(before, old_string);
        // One piece more than there are places: "a" splits "## Part" with "a a a" below it into 5
        // pieces, hence 4 places.
        const count = parts.length - 1;
        if (count === 0) {
          throw new ToolRefusal(
            'old_string 在文档中未找到。请先用 kb_read 读取文档，原样复制要修改的文字（含空白与缩进），不要凭记忆重打。',
          );
        }
        // Only a real true allows several places, so any other value still demands a unique
        // passage.
        if (count > 1 && replace_all !== true) {
          throw new ToolRefusal(
            `old_string 在文档中出现 ${count} 处。请扩大范围包含上下文使其唯一，或传 replace_all=true 全部替换。`,
          );
        }
        // Joining puts the new text in literally; String.replace would expand patterns such as $&
        // in it.
        const content = parts.join(replacement);
        await documents.write(id, content, agentId);
        // Makes the same change to the text the agent knows. If that knows "Tea:  EUR" while the
        // document says "Tea: 5 EUR", it becomes "Tea:  USD", and the price remains unseen. With a
        // different number of places the two can't be matched, hence null. Comes after the write,
        // so that a failed one leaves the memory as it was.
        seenText(call, id).addChange(before, content, known => {
          const knownParts = splitAt(known, old_string);
          return knownParts.length === parts.length ? knownParts.join(replacement) : null;
        });
        // Taken from the new content, since the edit may have changed the heading.
        const title = documents.titleOf(content, id);
        return `文档已更新：「${title}」（${id}，替换 ${count} 处，现 ${content.length} 字符）`;
      }),
  },

  kb_move: {
    description: 'Move a document into a folder, which is created if missing; an empty one is the root.',
    parameters: parameters({ doc_id: TEXT, folder: TEXT }),
    execute: ({ doc_id, folder }) =>
      answer('Error', async () => {
        const id = documentId(doc_id);
        const { folder: current } = existing(documents, id);
        const target = folderOf(documents, folder);
        const place = target || '根目录';
        // Both sides use the empty string for the root, so moving a root document to "/" ends here
        // without a move.
        if (target === current) return `文档已在目标位置（${place}）。`;
        await documents.move(id, target);
        return `文档已移动到 ${place}（id: ${id}）`;
      }),
  },

  kb_delete: {
    description: 'Delete a document and its attachments for good.',
    parameters: parameters({ doc_id: TEXT }),
    execute: ({ doc_id }) =>
      answer('Error', async () => {
        const id = documentId(doc_id);
        existing(documents, id);
        await documents.remove(id);
        return `文档已删除：${id}`;
      }),
  },

  kb_mkdir: {
    description: 'Create a folder in the knowledge base, such as 会议/周会; at most 5 levels.',
    parameters: parameters({ path: TEXT }),
    execute: ({ path }) =>
      answer('Error', () => {
        const folder = folderOf(documents, path);
        // folderOf lets the root through as an empty string, but there is nothing to create for
        // it.
        if (!folder) throw new ToolRefusal(`非法文件夹路径: ${textOf(path)}`);
        documents.makeFolder(folder);
        return `文件夹已创建：${folder}`;
      }),
  },

  kb_search: {
    description:
      'Search the knowledge base by meaning, not only by keywords. Answers document ids with matching snippets.',
    parameters: parameters({ query: TEXT }, { limit: { ...NUMBER, description: 'Default 5, at most 10' } }),
    execute: ({ query, limit }) =>
      answer('Error', async () => {
        // A missing, zero or unreadable limit becomes 5, and 25 becomes 10.
        const hits = await documents.search(textOf(query), Math.min(Number(limit) || 5, MAX_HITS));
        if (hits.length === 0) return `知识库中没有与「${textOf(query)}」相关的文档。`;
        return hits
          .map(({ docId, title, score, text }, index) => {
            // A hit without a score shows no relevance; 0.42 shows as 42%.
            const relevance = score === null ? '' : `（相关度 ${Math.round(score * 100)}%）`;
            // Line feeds become spaces so that each hit keeps to two lines.
            const excerpt = passageOf(text, textOf(query), SHOWN_CHARS).replaceAll('\n', ' ');
            return `${index + 1}. 「${title}」${relevance} [doc_id: ${docId}]\n   ${excerpt}`;
          })
          .join('\n');
      }),
  },
});

/** Some lines of a document below a header that says where they stand and how to read on. From now on the agent knows them. */
function readPage(
  documents: AgentDocuments,
  id: string,
  call: CallContext,
  { offset, limit }: { offset?: unknown; limit?: unknown } = {},
): string {
  const content = documents.read(id);
  const all = content.split('\n');
  const start = Math.max(1, Math.floor(Number(offset)) || 1);
  if (start > all.length) throw new ToolRefusal(`offset ${start} 超出文档长度（共 ${all.length} 行）`);
  // A missing limit or one that isn't a number gives 400 lines; 0 gives 1 and 5000 gives 2000.
  const wanted = Math.floor(Number(limit ?? DEFAULT_LINES));
  const count = Number.isNaN(wanted) ? DEFAULT_LINES : Math.min(MAX_LINES, Math.max(1, wanted));
  // May stop before count when the tokens for the result run out; cap then names the limit for the
  // header. Of 2000 lines wanted, 425 may come back, and reading goes on at 426.
  const { lines, end, cap } = takeLines(all, start, count, call.resultTokens);
  // Remembers just the lines shown, and without the cut mark, which isn't part of the document.
  seenText(call, id).addPage(content, start, lines.map(withoutCutMark));
  const next = end < all.length ? `续读用 offset=${end + 1}` : '已到文末';
  return [
    `[行 ${start}-${end} / 共 ${all.length} 行${cap ? `；单页 ${cap} 封顶` : ''}；${next}]`,
    ...lines,
  ].join('\n');
}

/**
 * Applied both to what is remembered of a page and to what an agent writes. A cut line that is
 * copied back therefore equals the remembered one, counts as unchanged, and keeps its full length
 * in the document.
 */
const withoutCutMark = (text: string): string => text.replaceAll(CUT_MARK, '');

function existing(documents: AgentDocuments, id: string): FoundDocument {
  const doc = documents.find(id);
  if (!doc) throw new ToolRefusal(`文档不存在: ${id}（用 kb_tree 查看现有文档）`);
  return doc;
}

function folderOf(documents: AgentDocuments, given: unknown): string {
  const folder = documents.cleanFolder(given);
  // Compares with null because an empty string is a valid answer, the root.
  if (folder === null) throw new ToolRefusal(`非法文件夹路径: ${textOf(given)}`);
  return folder;
}

interface Writer {
  documents: AgentDocuments;
  agentId: string;
  call: CallContext;
}

/** What others have written since the agent has last read or written the document stays in it. */
async function replace({ documents, agentId, call }: Writer, id: string, given: string): Promise<string> {
  existing(documents, id);
  const now = documents.read(id);
  const seen = seenText(call, id);
  // In an empty document, or one written wholly by this agent, nobody else's text can be lost. The
  // current text then serves as the base, so the merge yields exactly the given text, even in a
  // conversation that never read it.
  const isOwn = !now.trim() || documents.isOwn(id, agentId);
  const base = isOwn ? now : seen.get();
  if (base === undefined) {
    // The page shares the result with the refusal that stands before it, so it gets that much less
    // room.
    const room = { ...call, resultTokens: call.resultTokens - REFUSAL_TOKENS };
    // readPage also records the page as known. That is what lets the repeated call through, and
    // lines that didn't fit on the page still count as unseen.
    throw new ToolRefusal(`${UNREAD}\n${readPage(documents, id, room)}`);
  }
  // Line ends have to agree before merging, or each line of a CRLF document would seem changed.
  const theirs = withEnds(withoutCutMark(given), lineEndOf(now));
  // Where only one side differs from the base, that side wins; where both do, both stay. With
  // "Tea:  EUR" as base and given text, the document's "Tea: 5 EUR" survives.
  const content = mergeTextsBy(diffIndices, { base, mine: now, theirs }, 'both').text;
  await documents.write(id, content, agentId);
  // Remembers the agent's own text, not the merged one. Lines kept from others would otherwise
  // count as seen, and the next replacement would delete them.
  seen.set(theirs);
  const others = now === base ? '' : '。其间他人也改动过该文档，双方内容均已保留，请用 kb_read 核对';
  return `${updated(documents, id, '替换', content)}${others}`;
}

async function append({ documents, agentId, call }: Writer, id: string, given: string): Promise<string> {
  existing(documents, id);
  const now = documents.read(id);
  const added = withEnds(`\n\n${given}`, lineEndOf(now));
  // Cuts white space at the end first, so that one blank line separates old and new text. It is a
  // function because the remembered text gets the same addition, while whatever else differs
  // between the two stays unseen.
  const add = (text: string) => text.trimEnd() + added;
  const content = add(now);
  await documents.write(id, content, agentId);
  seenText(call, id).addChange(now, content, add);
  return updated(documents, id, '追加', content);
}

const updated = (documents: AgentDocuments, id: string, how: string, content: string): string =>
  `文档已更新：「${documents.titleOf(content, id)}」（${id}，${how}，${content.length} 字符）`;

async function create(
  { documents, agentId, call }: Writer,
  title: string,
  givenFolder: unknown,
  given: string,
): Promise<string> {
  // Checked before anything is stored, as is the folder below.
  if (!title) throw new ToolRefusal('新建文档必须提供 title');
  const folder = folderOf(documents, givenFolder);
  // Text that starts with # is stored as given; otherwise the title becomes its heading, so "Tea:
  // 5" titled Prices turns into "# Prices", a blank line and "Tea: 5".
  const content = given.startsWith('#') ? given : `# ${title}\n\n${given}`;
  const id = await documents.create({ title, content, folder, agentId });
  // The agent knows all of what it has just written, heading included, and can replace it later
  // without reading. This needs the id, which exists only once the document is created.
  seenText(call, id).set(content);
  const place = folder && `，文件夹: ${folder}`;
  return `文档已创建：「${documents.titleOf(content, id)}」（id: ${id}${place}）`;
}
