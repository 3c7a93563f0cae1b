import { isUtf8 } from 'node:buffer';
import { text } from 'node:stream/consumers';
import { encodingOf, knownEncoding } from '../encoding.ts';
import { decodeOutput, utf8Text } from './output.ts';
import { startProgram } from './program.ts';

const CODE_PAGES = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\Nls\CodePage`;

/** What the bytes from 128 on mean in the code pages of consoles that no browser knows. */
const UPPER_HALVES: Record<string, string> = {
  437: 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\xa0',
  850: 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\xad±‗¾¶§÷¸°¨·¹³²■\xa0',
  852: 'ÇüéâäůćçłëŐőîŹÄĆÉĹĺôöĽľŚśÖÜŤťŁ×čáíóúĄąŽžĘę¬źČş«»░▒▓│┤ÁÂĚŞ╣║╗╝Żż┐└┴┬├─┼Ăă╚╔╩╦╠═╬¤đĐĎËďŇÍÎě┘┌█▄ŢŮ▀ÓßÔŃńňŠšŔÚŕŰýÝţ´\xad˝˛ˇ˘§÷¸°¨˙űŘř■\xa0',
};

/** Letters that Western languages use often; those two stand for each other, and the first follows vowels. */
const USUAL = /[äöüéèêàâíóúñçãåæøÄÖÜÉÇÑÅÆØ]|(?<=[aeiouäöü])ß|(?<![aeoäöü])á/g;
const STRANGE = [
  // Signs that texts don't have, or not within words.
  /(?![\x00-\x7f“”„‘’‚…–—€«»•°©®™§¿¡])\P{L}/gu,
  /(?<=\p{L})(?![\x00-\x7f’])\P{L}(?=\p{L})/gu,
  // Capitals after small letters, or before them within a word.
  /(?<=\p{Ll})(?![A-Z])\p{Lu}|(?<=\p{L})(?![A-Z])\p{Lu}(?=\p{Ll})/gu,
];
/** How `tree` draws its lines; other bytes like them are Chinese. */
const BRANCH = /[\xc0\xc3]\xc4{3}/g;

type Decode = (bytes: Uint8Array) => string;

let reader: Promise<Decode> | null = null;

/** Reads what the system's shell prints, and what it starts. */
export function consoleReader(): Promise<Decode> {
  reader ??= process.platform === 'win32' ? findReader() : Promise.resolve(decodeOutput);
  return reader;
}

async function findReader(): Promise<Decode> {
  const { process } = startProgram('reg', ['query', CODE_PAGES], { stdio: ['ignore', 'pipe', 'ignore'] });
  const settings = await text(process.stdout!).catch(() => '');
  const pageOf = (name: string) => new RegExp(`\\b${name}\\s+REG_SZ\\s+(\\d+)`).exec(settings)?.[1] ?? '';
  return readerFor(pageOf('OEMCP'), pageOf('ACP'));
}

/**
 * Reads each line in the code page of consoles or in that of programs with windows. Nothing but how it reads tells which
 * one its program has used.
 */
export function readerFor(consolePage: string, windowsPage: string): Decode {
  const upper = UPPER_HALVES[consolePage];
  const encoding = knownEncoding(`windows-${windowsPage}`);
  if (!upper || !encoding) return decodeOutput;
  const asWindows = (line: string) => new TextDecoder(encoding).decode(Buffer.from(line, 'latin1'));
  const asConsole = (line: string) => line.replace(/[\x80-\xff]/g, sign => upper[sign.charCodeAt(0) - 0x80]!);
  const lead = (line: string) =>
    count(line, BRANCH) || likelihood(asConsole(line)) - likelihood(asWindows(line));

  return bytes => {
    const plain = utf8Text(bytes);
    // The last letter alone may look like the beginning of one in UTF-8.
    if (plain !== null && (isUtf8(bytes) || /[^\x00-\x7f]/.test(plain))) return plain;
    const lines = Buffer.from(bytes)
      .toString('latin1')
      .split(/(?<=\n)/);
    const isForeign = (line: string) => !isUtf8(Buffer.from(line, 'latin1'));
    const foreign = lines.filter(isForeign).join('');
    if (encodingOf(Buffer.from(foreign.replace(BRANCH, ''), 'latin1')) !== 'windows-1252')
      return decodeOutput(bytes);
    const usual = lead(foreign);
    const read = (line: string) => ((lead(line) || usual) < 0 ? asWindows(line) : asConsole(line));
    return lines
      .map(line => (isForeign(line) ? read(line) : Buffer.from(line, 'latin1').toString()))
      .join('');
  };
}

const likelihood = (line: string): number =>
  count(line, /(?![\x00-\x7f])\p{L}/gu) + count(line, USUAL) - 3 * count(line, ...STRANGE);

const count = (line: string, ...kinds: RegExp[]): number =>
  kinds.reduce((sum, signs) => sum + (line.match(signs)?.length ?? 0), 0);
