/*
 * Runs the knowledge tools as an agent would, against a real database, and checks both the answers
 * and the stored text. The tests share one database and one set of tools, and documents of earlier
 * tests may remain. Many play the same scene: an agent knows a document, updateDoc changes it
 * behind the agent's back, and the next kb_write has to keep what the agent couldn't know of.
 * Others vary the conversation, or which results are in view, to pin down what counts as known.
 */
import { afterAll, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { addListener } from '../../../events/sse.ts';
import { initDb } from '../../../models/db.ts';
import { createDoc, getDoc, updateDoc } from '../../../services/knowledge/index.ts';
import { endEmbeddings } from '../../embeddings/index.ts';
import type { ToolExchange } from '../../session/types.ts';

initDb();
const { call } = agentTools();
const heard: unknown[] = [];
const stopListening = addListener((event, data) => heard.push([event, data]));
// Returns what endEmbeddings gives, so that vitest waits for it if it is a promise.
afterAll(() => {
  stopListening();
  return endEmbeddings();
});

/**
 * Takes the first id in an answer. A refusal without one makes the test fail right here with a
 * TypeError.
 */
const idOf = (answer: string) => /id: ([\w-]+)/.exec(answer)![1]!;

test('an agent files, edits, finds, moves and deletes a document', async () => {
  // Holds only while no document exists, so this test has to stay ahead of those that leave some
  // behind.
  expect(await call('kb_tree')).toBe('知识库为空。可以用 kb_write 创建第一篇文档。');
  const created = await call('kb_write', {
    title: ' 周会 ',
    content: '预算 $& 已批准。',
    folder: '/会议//2027:/',
  });
  const id = idOf(created);
  // The title is trimmed, the doubled and outer slashes are gone, and the colon has become an
  // underscore.
  expect(created).toBe(`文档已创建：「周会」（id: ${id}，文件夹: 会议/2027_）`);
  expect(heard).toContainEqual(['doc_created', { id, title: '周会', folder: '会议/2027_' }]);
  expect(await call('kb_tree')).toBe(`知识库（1 篇）：\n会议/2027_/${id}  「周会」`);

  // Both strings hold patterns that String.replace would expand in a replacement. They have to
  // arrive literally, which makes 21 characters; the blank line and four characters appended next
  // make 27.
  expect(await call('kb_edit', { doc_id: id, old_string: '$&', new_string: "$' ($1)" })).toBe(
    `文档已更新：「周会」（${id}，替换 1 处，现 21 字符）`,
  );
  expect(await call('kb_write', { doc_id: id, content: '下一段。', mode: 'append' })).toBe(
    `文档已更新：「周会」（${id}，追加，27 字符）`,
  );
  expect(heard).toContainEqual(['doc_updated', { id, folder: '会议/2027_' }]);
  expect(await call('kb_read', { doc_id: id })).toBe(
    "[行 1-5 / 共 5 行；已到文末]\n# 周会\n\n预算 $' ($1) 已批准。\n\n下一段。",
  );
  expect(await call('kb_search', { query: '批准' })).toBe(
    `1. 「周会」 [doc_id: ${id}]\n   # 周会  预算 $' ($1) 已批准。  下一段。`,
  );

  expect(await call('kb_move', { doc_id: id, folder: '' })).toBe(`文档已移动到 根目录（id: ${id}）`);
  // A lone slash means the root as well, where the document already is, so nothing is moved.
  expect(await call('kb_move', { doc_id: id, folder: '/' })).toBe('文档已在目标位置（根目录）。');
  expect(await call('kb_delete', { doc_id: id })).toBe(`文档已删除：${id}`);
  expect(heard).toContainEqual(['doc_deleted', { id }]);
  expect(await call('kb_search', { query: '批准' })).toBe('知识库中没有与「批准」相关的文档。');
});

test('what was written on a Mac is found, where letters and accents are stored apart', async () => {
  // NFD stores the Ü as a U followed by a combining mark, whereas the query below has a single,
  // lower-case character.
  const id = idOf(await call('kb_write', { title: 'Notes', content: 'Die Übersicht'.normalize('NFD') }));
  expect(await call('kb_search', { query: 'übersicht' })).toContain(id);
  await call('kb_delete', { doc_id: id });
});

test('what the user writes while an agent rewrites a document stays in it', async () => {
  const id = idOf(await call('kb_write', { title: 'Plan', content: '# Plan\n\nfirst\n\nlast' }));
  await call('kb_read', { doc_id: id });
  updateDoc(id, { content: '# Plan\n\nfirst by the user\n\nlast\n\nmore' });
  const written = await call('kb_write', { doc_id: id, content: '# Plan\n\nfirst by the agent\n\nthe end' });
  expect(written).toContain('其间他人也改动过该文档');
  // Both changed the line "first", so both versions stay, the user's before the agent's. "the end"
  // replaces "last", which only the agent changed, and "more" is the user's addition.
  expect(getDoc(id).content).toBe('# Plan\n\nfirst by the user\n\nfirst by the agent\n\nthe end\n\nmore');
  // The agent hasn't read it since.
  await call('kb_write', { doc_id: id, content: 'All new' });
  // The agent's memory is its own last text, not the merged one. Its two lines therefore go, while
  // "first by the user" and "more", which it was never shown, stay.
  expect(getDoc(id).content).toBe('All new\n\nfirst by the user\n\nmore');
  await call('kb_read', { doc_id: id });
  await call('kb_write', { doc_id: id, content: 'Newer' });
  // After a read it knows every line, so leaving them out now deletes them.
  expect(getDoc(id).content).toBe('Newer');
});

test.each([
  ['an edit', 'kb_edit', { old_string: 'EUR', new_string: 'USD' }, '# Offer\n\nTea: 5 USD'],
  ['an addition', 'kb_write', { content: 'Bye', mode: 'append' }, '# Offer\n\nTea: 5 EUR\n\nBye'],
])('after %s an agent still knows only what it has seen', async (_, tool, change, expected) => {
  // The two spaces leave a gap for the price, which the user then fills in with 5.
  const id = idOf(await call('kb_write', { title: 'Offer', content: 'Tea:  EUR' }));
  updateDoc(id, { content: '# Offer\n\nTea: 5 EUR' });
  await call(tool, { doc_id: id, ...change });
  // The text as the agent believes it to be after its own change: the expected one without the 5.
  // Writing it back must not remove the price, as the agent never saw it.
  const known = expected.replace('5', '');
  expect(await call('kb_write', { doc_id: id, content: known })).toContain('其间他人也改动过该文档');
  expect(getDoc(id).content).toBe(expected);
});

test('an agent edits lines that end as those of Windows do', async () => {
  const id = createDoc({ title: 'Offer', content: '# Offer\r\n\r\nTea\r\nin bags' }).id;
  // The agent writes a bare line feed where the document has CRLF; the passage has to be found all
  // the same.
  await call('kb_edit', { doc_id: id, old_string: 'Tea\nin bags', new_string: 'Tea\nloose' });
  // The old text has no line end to go by, so the one in the new text must follow the document.
  await call('kb_edit', { doc_id: id, old_string: 'loose', new_string: 'loose\nfresh' });
  expect(getDoc(id).content).toBe('# Offer\r\n\r\nTea\r\nloose\r\nfresh');
  await call('kb_write', { doc_id: id, content: 'Bye\nAnn', mode: 'append' });
  expect(getDoc(id).content).toBe('# Offer\r\n\r\nTea\r\nloose\r\nfresh\r\n\r\nBye\r\nAnn');
  await call('kb_read', { doc_id: id });
  updateDoc(id, { content: getDoc(id).content.replace('fresh', 'fresh\r\nor dried') });
  // Written with line feeds only. Were the line ends not adapted before merging, every line would
  // seem changed and "or dried" couldn't be placed.
  await call('kb_write', { doc_id: id, content: '# Offer\n\nTea\nloose\nfresh\n\nBye\nBen' });
  expect(getDoc(id).content).toBe('# Offer\r\n\r\nTea\r\nloose\r\nfresh\r\nor dried\r\n\r\nBye\r\nBen');
});

test('the tree names documents as all tools take them', async () => {
  await call('kb_write', { title: 'Prices', content: 'Tea: 5', folder: 'Shop/2027' });
  // Takes folder and id together, as the tree prints them, and passes that to every tool below.
  const doc_id = /^Shop\/2027\/\S+/m.exec(await call('kb_tree'))![0];
  expect(await call('kb_read', { doc_id })).toContain('Tea: 5');
  expect(await call('kb_edit', { doc_id, old_string: '5', new_string: '6' })).toContain('文档已更新');
  expect(await call('kb_write', { doc_id, content: 'Coffee: 7', mode: 'append' })).toContain('文档已更新');
  const pipelines_json = '[{"name":"Sales","nodes":["Offers"]}]';
  const business = await call('create_business', { name: 'Shop', pipelines_json });
  const node_id = /"nodes": \[\s*{\s*"id": "([^"]+)/.exec(business)![1];
  const knowledge = await call('attach_node_knowledge', { node_id, kind: 'kb', ref_id: doc_id });
  expect(knowledge).toContain('"mode": "required"');
  expect(await call('kb_move', { doc_id, folder: 'Old' })).toContain('文档已移动到 Old');
  expect(await call('kb_delete', { doc_id })).toContain('文档已删除');
});

test('whoever doesn’t know a document reads it before replacing it, unless all of it is their own', async () => {
  const title = 'Report';
  const id = idOf(await call('kb_write', { title, content: 'Monday' }, { conversation: 'job 1' }));
  // Job 2 has never read the document, but all of its text comes from this agent, so the
  // replacement goes through. The user's "rain" then ends that.
  await call('kb_write', { doc_id: id, content: 'Tuesday' }, { conversation: 'job 2' });
  expect(getDoc(id).content).toBe('Tuesday');
  updateDoc(id, { content: 'Tuesday\nrain' });

  const write = (content: string) => call('kb_write', { doc_id: id, content }, { conversation: 'job 3' });
  expect(await write('Wednesday')).toMatch(
    /^Error: 文档未改动.*\n\[行 1-2 \/ 共 2 行；已到文末\]\nTuesday\nrain$/,
  );
  expect(getDoc(id).content).toBe('Tuesday\nrain');
  // The refusal itself showed the current text, so the same call now succeeds and replaces all of
  // it.
  expect(await write('Wednesday')).toContain('文档已更新');
  expect(getDoc(id).content).toBe('Wednesday');
});

/** Calls that an agent has written in one message, having the results of these others in view. */
function message(...seen: ToolExchange[]) {
  // All calls of one message share this symbol, which marks their exchanges as belonging together.
  const answer = Symbol('answer');
  return async (name: string, args: object) => {
    const exchange: ToolExchange = { id: name, message: answer };
    // The result is stored only after the call, and hasInView answers yes for the exchanges passed
    // in alone. Calls of the same message thus don't see each other's results.
    exchange.result = await call(name, args, { exchange, hasInView: other => seen.includes(other) });
    return exchange;
  };
}

test.each<[string, string, object, string]>([
  ['wrote it, too', 'kb_write', { content: '# Offer\n\nTea:  EUR\n\nBye' }, '# Offer\n\nTea: 5 EUR\n\nPaid'],
  ['read it', 'kb_read', {}, '# Offer\n\nTea: 5 EUR\n\nPaid'],
  ['moved it', 'kb_move', { folder: 'Old' }, '# Offer\n\nTea: 5 EUR\n\nPaid'],
])('a price outlives an agent that %s in the same message', async (_, tool, args, expected) => {
  const made = await message()('kb_write', { title: 'Offer', content: 'Tea:  EUR' });
  const doc_id = idOf(made.result!);
  updateDoc(doc_id, { content: '# Offer\n\nTea: 5 EUR' });
  const write = { doc_id, content: '# Offer\n\nTea:  EUR\n\nPaid' };
  const knowing = message(made);
  await knowing(tool, { doc_id, ...args });
  // The agent composed this text knowing only the creation, whatever the call before it has
  // returned. If that read counted as known, the missing 5 would look like a deletion. Its own
  // "Bye" does count, so "Paid" takes its place.
  await knowing('kb_write', write);
  expect(getDoc(doc_id).content).toBe(expected);

  updateDoc(doc_id, { content: 'Tea: 6 EUR' });
  const unknowing = message();
  const first = await unknowing(tool, { doc_id, ...args });
  const second = await unknowing('kb_write', write);
  // The first call may have shown the price of 6, but in the same message, so the agent couldn't
  // have taken it into account and is refused.
  expect(second.result).toMatch(/^Error: 文档未改动.*\n.*\nTea: 6 EUR$/);
  expect(getDoc(doc_id).content).toBe('Tea: 6 EUR');
  // Now the refusal is in view, and the very same text replaces everything.
  await message(first, second)('kb_write', write);
  expect(getDoc(doc_id).content).toBe(write.content);
});

test('lines that an agent hasn’t come to stay when it replaces what it has read', async () => {
  const long = 'x'.repeat(3000);
  const lines = ['# Long', '', 'one', '', long, '', 'two', '', 'three', '', 'four'];
  const id = createDoc({ title: 'Long', content: lines.join('\n') }).id;
  for (const offset of [1, 9, 4]) await call('kb_read', { doc_id: id, offset, limit: 3 });
  const shown = /x+.*/.exec(await call('kb_read', { doc_id: id, offset: 5, limit: 1 }))![0];
  // A long line is cut to 2000 characters and gets a mark, which the agent copies into its text
  // below.
  expect(shown).toHaveLength(2000 + '…[line truncated]'.length);
  await call('kb_write', { doc_id: id, content: `# Short\n\n${shown}` });
  // The long line is whole again, as its cut form was handed back unchanged, and the mark is gone.
  // "two" stays because it was never read, while "one", "three" and "four" were read and left out.
  expect(getDoc(id).content).toBe(`# Short\n\n${long}\n\ntwo`);
});

test('says what it needs, and changes nothing', async () => {
  const id = idOf(await call('kb_write', { title: 'T', content: '## Part\na a a' }));
  // Folders are refused for having six levels, for looking like a document's id and for being
  // named assets; the root can't be created either.
  const cases: [string, object, string][] = [
    ['kb_read', { doc_id: 'x' }, '文档不存在: x（用 kb_tree 查看现有文档）'],
    ['kb_write', { content: 'text' }, '新建文档必须提供 title'],
    ['kb_write', { title: 'T' }, '缺少 content'],
    ['kb_write', { title: 'T', content: 'c', folder: '1/2/3/4/5/6' }, '非法文件夹路径: 1/2/3/4/5/6'],
    ['kb_write', { title: 'T', content: 'c', folder: id }, `非法文件夹路径: ${id}`],
    ['kb_write', { doc_id: 'x', content: 'c' }, '文档不存在: x（用 kb_tree 查看现有文档）'],
    ['kb_edit', { doc_id: id, old_string: '', new_string: 'b' }, 'old_string 必须是非空字符串'],
    ['kb_edit', { doc_id: id, old_string: 'a', new_string: 'a' }, 'old_string 与 new_string 相同，无需修改'],
    ['kb_mkdir', { path: '/' }, '非法文件夹路径: /'],
    ['kb_mkdir', { path: 'a/assets' }, '非法文件夹路径: a/assets'],
  ];
  for (const [tool, args, reason] of cases) {
    expect(await call(tool, args)).toBe(`Error: ${reason}`);
  }
  // Three on the second line and one in "Part".
  expect(await call('kb_edit', { doc_id: id, old_string: 'a', new_string: 'b' })).toContain('出现 4 处');
  expect(await call('kb_write', { doc_id: id, content: 'New', mode: 'prepend' })).toContain('文档未改动');
  expect(await call('kb_read', { doc_id: id })).toContain('## Part\na a a');
  // Without its four letters the text is "## Prt", a line feed and two spaces, which makes 9
  // characters. The title follows the changed heading.
  expect(await call('kb_edit', { doc_id: id, old_string: 'a', new_string: '', replace_all: true })).toBe(
    `文档已更新：「Prt」（${id}，替换 4 处，现 9 字符）`,
  );
});

test.each([
  [{}, '[行 1-400 / 共 1000 行；续读用 offset=401]'],
  [{ offset: 999, limit: 5 }, '[行 999-1000 / 共 1000 行；已到文末]'],
  [{ offset: 1001 }, 'Error: offset 1001 超出文档长度（共 1000 行）'],
  [{ limit: 5000 }, '[行 1-425 / 共 1000 行；单页 32000 tokens 封顶；续读用 offset=426]'],
])('reads a long document page by page: %j', async (page, header) => {
  const content = Array.from({ length: 1000 }, () => '-'.repeat(99)).join('\n');
  // Starts with # so that no heading is put before it, which would add two lines to the 1000.
  const id = idOf(await call('kb_write', { title: 'Long', content: `#${content.slice(1)}` }));
  expect((await call('kb_read', { doc_id: id, ...page })).split('\n')[0]).toBe(header);
});
