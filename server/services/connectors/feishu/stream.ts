import type { Readable } from 'node:stream';
import { isRecord } from '../../../shared/isRecord.ts';
import type { Program } from '../../../shared/programs/program.ts';
import type { OfficialTool } from '../cli/officialTool.ts';

const EVENT = 'im.message.receive_v1';
const READY = `[event] ready event_key=${EVENT}`;
/** No error has more lines. */
const MAX_REPORT_LINES = 200;

interface StreamListener {
  /** Messages come from now on. */
  onReady: () => void;
  /** One line of what the tool tells, which should be a message. */
  onEvent: (line: string) => void;
  /** What the tool says is wrong. */
  onError: (report: Record<string, unknown>) => void;
}

/** Has the tool tell of each message to the bot until it is stopped. It ends as soon as its input closes. */
export function openStream(tool: OfficialTool, { onReady, onEvent, onError }: StreamListener): Program {
  const stream = tool.spawn(['event', 'consume', EVENT, '--as', 'bot']);
  const readReport = reportReader(onError);
  readLines(stream.process.stdout!, line => {
    if (line.trim()) onEvent(line);
  });
  readLines(stream.process.stderr!, line => {
    if (line.includes(READY)) onReady();
    else readReport(line);
  });
  return stream;
}

/** Calls `onLine` with each line of an output, however it arrives. */
function readLines(output: Readable, onLine: (line: string) => void): void {
  let rest = '';
  output.setEncoding('utf8').on('data', (piece: string) => {
    const lines = (rest + piece).split(/\r?\n/);
    rest = lines.pop()!;
    for (const line of lines) onLine(line);
  });
}

/** Finds the JSON records among lines, each on one line or on several. */
function reportReader(onReport: (report: Record<string, unknown>) => void): (line: string) => void {
  let lines: string[] = [];
  return line => {
    if (line.startsWith('{') || (lines.length === 0 && /^\s+\{/.test(line))) lines = [line];
    else if (lines.length > 0) lines.push(line);
    if (lines.length === 0 || !line.trimEnd().endsWith('}')) return;
    try {
      const report = JSON.parse(lines.join('\n'));
      lines = [];
      if (isRecord(report)) onReport(report);
    } catch {
      if (lines.length > MAX_REPORT_LINES) lines = [];
    }
  };
}
