import type { Command } from './command.ts';

/** The agent looks into its memories before it answers; without a query, the input is a message like any other. */
function searchMemory(key: 'memory' | 'search'): Command {
  return {
    key,
    texts: key,
    isMeant: input => input.startsWith(`/${key} `),
    run: ({ rest, ask }) =>
      ask(`请使用 search_memory 工具搜索以下内容，然后结合搜索结果和对话历史回答用户。

搜索关键词：${rest}

如果搜索没有返回结果，请直接基于已有对话历史回答。`),
  };
}

export const memory = searchMemory('memory');
export const search = searchMemory('search');
