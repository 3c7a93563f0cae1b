import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { APP_DIR, LITELLM_BIN } from '../../config.ts';

const PROGRAM = process.platform === 'win32' ? 'vantrel-litellm.exe' : 'vantrel-litellm';
/** What the program runs; it stands in for the program where a launcher can't be a script. */
const SCRIPT = 'gateway.cjs';
const PLATFORM = process.platform === 'win32' ? 'win' : process.arch === 'arm64' ? 'arm64' : 'x64';

/** The path of the model gateway: a program, or a script for the Node that the backend runs on. */
export function resolveLitellmBin(): string {
  if (LITELLM_BIN) return LITELLM_BIN;
  // A backend that runs from source goes with the gateway's source, whatever was built before.
  if (import.meta.filename.endsWith('.ts')) return join(APP_DIR, 'gateway', 'index.ts');
  // The desktop shell's resources folder; a plain process has none.
  const { resourcesPath } = process as unknown as { resourcesPath?: string };
  const folders = [
    ...(resourcesPath ? [join(resourcesPath, 'litellm-dist', 'vantrel-litellm')] : []),
    join(APP_DIR, 'litellm-dist', PLATFORM, 'vantrel-litellm'),
  ];
  const programs = folders.flatMap(folder => [join(folder, PROGRAM), join(folder, SCRIPT)]);
  return programs.find(file => existsSync(file)) ?? programs.at(-2)!;
}
