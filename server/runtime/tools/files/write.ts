import {
  accessSync,
  appendFileSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { basename, dirname, extname, resolve } from 'node:path';
import { CONFIG_DIR } from '../../../config.ts';
import { broadcast } from '../../../events/sse.ts';
import { leadsToPrograms } from '../../../storage/appWorkspace.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { AGENTS_DIR, parsePersona, personaFile } from '../../../storage/personas/index.ts';
import { leadsInto } from '../../../storage/places.ts';
import { type ToolOwner, ToolRefusal } from '../definition.ts';
import { checkFile } from './regularFile.ts';

/** Replaces a file whole or not at all. A link stays a link, and a script stays executable. */
export function writeFile(path: string, content: string | Uint8Array, owner: ToolOwner): void {
  refuseOwnRights(path, content.toString(), owner);
  mkdirSync(dirname(path), { recursive: true });
  const existing = statSync(path, { throwIfNoEntry: false });
  if (existing) {
    checkFile(path);
    // Replacing a file needs no right to write it: its protection would count for nothing.
    accessSync(path, constants.W_OK);
    replaceFile(realpathSync(path), content, { mode: existing.mode & 0o7777 });
  } else replaceFile(path, content);
  announcePersona(path);
}

export function appendText(path: string, content: string, owner: ToolOwner): void {
  refuseOwnRights(path, null, owner);
  if (existsSync(path)) checkFile(path);
  mkdirSync(dirname(path), { recursive: true });
  appendFileSync(path, content);
  announcePersona(path);
}

export function decodeBase64(text: string): Buffer {
  const packed = text.replace(/\s/g, '');
  const bytes = Buffer.from(packed, 'base64');
  if (bytes.toString('base64') !== packed) {
    throw new ToolRefusal(
      'content is not valid base64. Either send valid base64, or use encoding="text" to write plain text.',
    );
  }
  return bytes;
}

/**
 * The settings say who may run scripts, and an agent that may not would give itself the right. Of its own persona it
 * may still write what it has learnt.
 */
function refuseOwnRights(path: string, content: string | null, { agentId, agent }: ToolOwner): void {
  if (agent?.allowScriptExecution !== 'disabled') return;
  if (leadsToPrograms(path))
    throw new ToolRefusal('you may not run scripts, and mini apps run what is there.');
  if (!leadsInto(path, AGENTS_DIR, CONFIG_DIR)) return;
  const own = personaFile(agentId);
  const keepsSettings =
    own &&
    leadsInto(path, own) &&
    content !== null &&
    settingsIn(content) === settingsIn(readFileSync(own, 'utf8'));
  if (!keepsSettings) throw new ToolRefusal('you may not change settings. Ask the user to do it.');
}

/** All of a persona but its story and its experience. */
function settingsIn(text: string): string {
  return JSON.stringify({ ...parsePersona(text), backstory: '', experience: '' });
}

/** An agent may rewrite agents, itself included; whoever shows them reads the file again. */
function announcePersona(path: string): void {
  const extension = extname(path);
  if (extension.toLowerCase() !== '.md' || !isSameFolder(dirname(path), AGENTS_DIR)) return;
  broadcast('agent_updated', { id: basename(path, extension) });
}

function isSameFolder(a: string, b: string): boolean {
  const [first, second] = [resolve(a), resolve(b)];
  return process.platform === 'win32' ? first.toLowerCase() === second.toLowerCase() : first === second;
}
