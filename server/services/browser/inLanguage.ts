import { currentLocale } from '../../i18n/index.ts';
import { ENGLISH } from './english.ts';

/** The sentences, with what is filled into them. */
const sentences = Object.entries(ENGLISH).map(([chinese, english]) => ({
  pattern: new RegExp(`^${chinese.split('{}').map(RegExp.escape).join('(.*)')}$`, 's'),
  english,
}));

/** What the scripts in pages, the shell and the services refuse, in the language of the workbench. */
export function inLanguage(message: string): string {
  if (currentLocale() === 'zh-CN') return message;
  for (const { pattern, english } of sentences) {
    const found = pattern.exec(message);
    if (!found) continue;
    const filled = found.slice(1).map(text => text.replaceAll('、', ', '));
    return english.replaceAll('{}', () => filled.shift()!);
  }
  return message;
}
