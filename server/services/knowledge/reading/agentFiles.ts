import { stat } from 'node:fs/promises';
import { t } from '../../../i18n/index.ts';
import type { AgentFiles } from '../../../runtime/tools/files/types.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { FileError, openFileReader } from './index.ts';

/** Agents read a file page by page: what was read last needn't be unfolded again, unless it is very long. */
let last = { state: '', text: '' };
const LONGEST_KEPT = 5_000_000;

export const agentFiles: AgentFiles = {
  async readDocument(path) {
    const { mtimeMs, size } = await stat(path);
    const state = [path, mtimeMs, size].join('\n');
    if (last.state === state) return last.text;
    await using reader = openFileReader();
    const text = await reader.readText(path).catch(error => {
      throw error instanceof FileError ? new Refusal(422, t(`api.library.unread.${error.code}`)) : error;
    });
    if (text.length <= LONGEST_KEPT) last = { state, text };
    return text;
  },
};
