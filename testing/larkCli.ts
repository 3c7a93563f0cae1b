// Stands in for Feishu's official tool, which can't be had here: it passes what it is asked on to a scripted platform,
// and prints what that says. `feishuPlatform.ts` writes the program that starts it with the platform's address.
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';

const [url, ...args] = process.argv.slice(2);
const isListening = args[0] === 'event' && args[1] === 'consume' && !args.includes('--help');
if (isListening) process.stdin.on('end', () => process.exit(0)).resume();

/** `@name` sends a file below the working folder, `@@` a text that begins with "@", and `-` what comes by the input. */
async function readText(value: string): Promise<string> {
  if (value === '-') return text(process.stdin);
  if (value.startsWith('@@')) return value.slice(1);
  return value.startsWith('@') ? readFileSync(`./${value.slice(1)}`, 'utf8') : value;
}

const at = args.indexOf('--text') + 1;
if (at > 0) args[at] = await readText(args[at]!);
const answer = await fetch(url!, {
  method: 'POST',
  body: JSON.stringify({ args, config: process.env.LARKSUITE_CLI_CONFIG_DIR, folder: process.cwd() }),
});
for await (const line of createInterface({ input: Readable.fromWeb(answer.body! as never) })) {
  const { out, err, code } = JSON.parse(line);
  if (out !== undefined) process.stdout.write(out);
  if (err !== undefined) process.stderr.write(err);
  if (code !== undefined) process.exit(code);
}
process.exit(1);
