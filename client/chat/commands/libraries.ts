/*
 * Turns library commands into prompts that name the tools the agent should call; nothing is
 * fetched here. An input that lacks a needed id gets a toast about the usage instead of a prompt.
 */
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { type Command, idAndRequest } from './command.ts';

/** The agent tells about a library, or answers from what it finds there. */
export const library: Command = {
  key: 'library',
  texts: 'library',
  // "lib-1 two words" gives the id "lib-1" and the query "two words"; "lib-1" alone asks for a
  // summary of the library. An empty `rest` splits into one empty string, which counts as no id.
  run: ({ rest, ask }) => {
    const [id, ...words] = rest.split(/\s+/);
    const query = words.join(' ');
    if (id) return ask(query ? searchPrompt(id, query) : readPrompt(id));
    useToast().toast.info(t('chat.slash.libraryUsage'));
  },
};

const searchPrompt = (id: string, query: string): string =>
  `请在资料图谱 [${id}] 中搜索「${query}」，并基于搜索结果回答。

请调用 search_library 工具，library_id 为 "${id}"，query 为 "${query}"；需要查看详情时调用 get_library_entry。`;

const readPrompt = (id: string): string =>
  `请读取资料图谱 [${id}] 的基本信息（名称、描述、Schema、条目概览）。

请调用 list_library_entries 和 get_library_schema 工具，library_id 均为 "${id}"，然后进行总结。`;

export const libraryList: Command = {
  key: 'library-list',
  texts: 'libraryList',
  run: ({ ask }) =>
    ask(`请列出所有资料图谱，并说明每个图谱的名称、描述和条目数量。

请调用 list_libraries 工具；需要进一步了解时，调用 get_library_schema 或 list_library_entries。`),
};

/** The agent has the new files of a library indexed. */
export const index: Command = {
  key: 'index',
  texts: 'index',
  // Words behind the id are ignored.
  run: ({ input, ask }) => {
    const { id } = idAndRequest(input);
    if (id) {
      return ask(`请对资料图谱 [${id}] 触发自动索引。

请调用 auto_index_library 工具，并报告处理了多少个文件，新增或更新了多少个条目。`);
    }
    useToast().toast.info(t('chat.slash.indexUsage'));
  },
};
