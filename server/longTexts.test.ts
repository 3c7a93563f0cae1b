import { expect, test } from 'vitest';
import { growthOf, STEADY } from '../testing/growth.ts';
import { businessOutput } from './models/jobExecutions.ts';
import { miniMd } from './public/vnxapp-runtime/miniMd.ts';
import { findSecrets, IN_DATA, IN_FILES } from './services/apps/packages/findSecrets.ts';
import type { MessageRow } from './services/mail/database/rows.ts';
import { quote } from './services/mail/drafts/quote.ts';
import { readReport } from './services/map/closeout/report.ts';
import { cleanPath } from './shared/archives/rules.ts';
import { hideKeys } from './shared/keys/index.ts';
import { readWake, writeWake } from './shared/rules/messages/agentPrompts.ts';
import { splitMentions } from './shared/rules/messages/chatMessage.ts';
import { parseWorkflowReply } from './shared/rules/messages/workflowReply.ts';
import { parsePlandeckMd } from './shared/rules/plandeckMarkdown/index.ts';
import { docTitle, plainTitle } from './shared/rules/text/docTitle.ts';
import { parsePersona } from './storage/personas/format.ts';

const mailOf = (html_body: string) =>
  ({
    html_body,
    text_body: 'Hi',
    subject: 'Hi',
    message_date: '2027-01-01T00:00:00Z',
    from_json: '[]',
    to_json: '[]',
    cc_json: '[]',
  }) as MessageRow;

const KNOWLEDGE = '[MANDATORY KNOWLEDGE]\n';

/** Texts that make a pattern look at all of them again for each of their signs. Others write such texts. */
test.each<[string, (size: number) => unknown]>([
  ['a document’s title', size => docTitle(`${'['.repeat(size)}\n${'<'.repeat(size)}`, '0')],
  ['a title with marks', size => plainTitle(docTitle(`# ${'**`'.repeat(size)}`, '0'))],
  ['a step’s reply', size => parseWorkflowReply(`[WORKFLOW job-1]\nnext:${' '.repeat(size)}\u2028`)],
  ['a marker that never ends', size => businessOutput('\n[WORKFLOW '.repeat(size))],
  ['what woke an agent', size => readWake(writeWake({ trigger: 'a', task: KNOWLEDGE.repeat(size) }, 'h'))],
  ['a report', size => readReport(`[NODE_CLOSE e]${'\n'.repeat(size)}`, 'e')],
  ['uploads in a message', size => splitMentions('[已上传文件: ['.repeat(size))],
  ['an agent’s file', size => parsePersona(`---\nname:${' '.repeat(size)}\u2028\n---\n`)],
  ['the text of a page', size => miniMd('[a](https://a'.repeat(size))],
  ['a forwarded mail', size => quote('forward', mailOf('<base '.repeat(size)), 'user')],
  ['an address with keys', size => hideKeys('', { id: 'a', name: 'a', url: 'a=key='.repeat(size) })],
  ...['-----BEGIN PRIVATE KEY-----', 'token: abcdef1x ', 'password:"\\', '"secret" :   ', 'key=://a:b'].map(
    (part): [string, (size: number) => unknown] => [
      `a file of ${part}`,
      size => findSecrets([{ label: 'a', text: part.repeat(size) }], [...IN_FILES, ...IN_DATA]),
    ],
  ),
  [
    'the name of a block in a card',
    size => parsePlandeckMd(`## Conventions${'\ninput conventions'.repeat(size)}`),
  ],
  [
    'a card with a gap',
    size => parsePlandeckMd(`## Resources\n### a${'\n'.repeat(size)}- **${'a'.repeat(size)}`),
  ],
  ['a path in an archive', size => expect(() => cleanPath(`${'/'.repeat(size)}a`)).toThrow()],
])('the time that %s takes grows with its length alone', (_, read) => {
  expect(growthOf(read, 20_000)).toBeLessThan(STEADY);
});
