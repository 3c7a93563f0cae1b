import { isRecord } from '../../shared/isRecord.ts';

/** A text with its quotes, also one that never ends. */
const TEXTS = /"[^"\\]*(?:\\[\s\S][^"\\]*)*(?:"|\\?$)/g;
/** How much is shown on each side of a fault. */
const AROUND = 40;

/**
 * JSON as models write it. Line ends and tabs within a text are meant as such, and an object or list that was encoded
 * twice is what it says. Whatever else is wrong fails, with its place.
 */
export function parseWritten(json: string, read: Read = JSON.parse): unknown {
  const value = parse(json, read);
  return typeof value === 'string' && /^\s*[[{]/.test(value) ? parse(value, read) : value;
}

type Read = (json: string) => unknown;

function parse(json: string, read: Read): unknown {
  try {
    return read(json);
  } catch {
    try {
      return read(replaceControls(json, sign => JSON.stringify(sign).slice(1, -1)));
    } catch {
      throw new JsonFault(json);
    }
  }
}

/** Those within texts. What is escaped already stays. */
const replaceControls = (json: string, replace: (sign: string) => string): string =>
  json.replace(TEXTS, text => text.replace(/\\[\s\S]|[\0-\x1f]/g, sign => (sign[1] ? sign : replace(sign))));

class JsonFault extends Error {
  /** What there is can be the beginning of JSON: only its end is missing. */
  readonly isAtEnd: boolean;

  constructor(json: string) {
    const message = faultOf(replaceControls(json, () => ' '));
    const position = / at position (\d+)/.exec(message)?.[1];
    const at = Number(position ?? json.length);
    const place = `${json.slice(Math.max(0, at - AROUND), at)} ▶ ${json.slice(at, at + AROUND)}`;
    // Without a position, the message itself quotes the place.
    super(position ? `${message.replace(/ \(line.*/, '')}: ${place}` : message);
    this.isAtEnd = at === json.length && !message.startsWith('Unexpected token');
  }
}

function faultOf(json: string): string {
  try {
    JSON.parse(json);
    return '';
  } catch (error) {
    return (error as Error).message;
  }
}

/**
 * Why the arguments of a call can't be used. `isLimit` says that the model had to stop in them, as its answer had become
 * as long as it may be.
 */
export function describeArgumentFault(json: string, isLimit: boolean): string {
  if (isLimit) return CUT_OFF;
  try {
    return isRecord(parseWritten(json)) ? '' : invalid('参数必须是一个 JSON 对象');
  } catch (error) {
    const { isAtEnd, message } = error as JsonFault;
    // A closing bracket at the end was meant as the last one: the quote before it is missing, or escaped.
    return isAtEnd && !/\}\s*$/.test(json) ? CUT_OFF : invalid(message);
  }
}

const CUT_OFF =
  '工具参数 JSON 解析失败: 参数在流式输出中被截断（JSON 不完整，通常是单次内容过大）。' +
  '请缩小单次参数内容（长文档分段/追写）后重新发起工具调用。';

const invalid = (fault: string): string =>
  `工具参数 JSON 解析失败: ${fault}。参数没有被截断，无需缩小内容。文本里的 " 要写成 \\"，\\ 要写成 \\\\。请改正此处后重新发起工具调用。`;
