/*
 * Keeps plain text out of files whose ending promises an office or PDF format; bytes that aren't
 * text may pass.
 */
import { decodeText } from '../../../shared/encoding.ts';
import { followLinks } from '../../../storage/places.ts';
import { ToolRefusal } from '../definition.ts';
import { describeBytes, isText } from './notText.ts';
import type { Writer } from './rights.ts';

const OFFICE = /\.(docx?|docm|dot[xm]|xls[xmb]?|xlt[xm]|ppt[xm]?|pps[xm]?|pot[xm]|od[tsp]|pdf)$/i;

/** Refuses text for what other programs couldn't open afterwards. Without content it is text. */
export function refuseTextInOffice(path: string, owner: Writer, content: string | Buffer = ''): void {
  // The link's target counts too, so notes.txt leading to report.docx is caught.
  if (![path, followLinks(path)].some(name => OFFICE.test(name))) return;
  // A string never passes, whatever it holds.
  const isReal = typeof content !== 'string' && (describeBytes(content) || !isText(decodeText(content)));
  if (isReal) return;
  // Scripts are suggested unless the agent's setting is "disabled", so also without an agent.
  const script =
    owner.agent?.allowScriptExecution === 'disabled'
      ? ''
      : ', or run a script that makes or changes the real file';
  throw new ToolRefusal(
    `Word, Excel, PowerPoint and PDF files aren't text, so ${path} was left as it is. What works: write a file with another ending (.md, .csv, .html)${script}.`,
  );
}
