/*
 * Registers three tools with the runtime context, for reading, writing and listing files. Each
 * resolves its path through the same helper against one root folder, and a relative path that
 * leads out of it raises an error before the disk is touched.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, resolve, sep } from 'node:path';
import type { RuntimeContext } from './types.ts';

export interface FileToolsOptions {
  /** The folder that relative paths start from and stay in; by default the process's working folder. */
  rootDir?: string;
}

export function fileToolsPlugin(ctx: RuntimeContext, { rootDir = process.cwd() }: FileToolsOptions): void {
  const root = resolve(rootDir);
  const locate = (path: string) => {
    const full = resolve(root, path);
    // The separator keeps sibling folders apart: with the root `/work`, `../work2/a` becomes
    // `/work2/a`, which starts with `/work` but not with `/work/`. A root such as `/` already ends
    // with one, and a second would match nothing.
    if (!isAbsolute(path) && full !== root && !full.startsWith(root.endsWith(sep) ? root : root + sep))
      throw new Error(`路径越界: ${path}`);
    return full;
  };
  const text = (description?: string) => ({ type: 'string', ...(description && { description }) });

  ctx.tools.register('read_file', {
    description: '读取文本文件内容',
    parameters: {
      type: 'object',
      properties: { path: text('文件路径（相对工作目录）') },
      required: ['path'],
    },
    execute: ({ path }: { path: string }) => readFile(locate(path), 'utf8'),
  });

  ctx.tools.register('write_file', {
    description: '写入文本文件（覆盖）',
    parameters: {
      type: 'object',
      properties: { path: text(), content: text() },
      required: ['path', 'content'],
    },
    execute: async ({ path, content }: { path: string; content: string }) => {
      // Resolved first, so that a rejected path leaves no new folders behind.
      const file = locate(path);
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, content);
      return `已写入 ${path}（${content.length} 字符）`;
    },
  });

  ctx.tools.register('list_directory', {
    description: '列出目录内容',
    parameters: { type: 'object', properties: { path: text('目录路径，默认工作目录') } },
    // The default resolves to the root itself, which is why the path check accepts an exact match.
    execute: async ({ path = '.' }: { path?: string }) => {
      const entries = await readdir(locate(path), { withFileTypes: true });
      return entries.map(entry => `${entry.isDirectory() ? '[目录]' : '[文件]'} ${entry.name}`).join('\n');
    },
  });
}
