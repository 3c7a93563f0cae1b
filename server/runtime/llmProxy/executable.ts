import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { APP_DIR, LITELLM_BIN } from '../../config.ts';

const PROGRAM = process.platform === 'win32' ? 'vantrel-litellm.exe' : 'vantrel-litellm';
const PLATFORM = process.platform === 'win32' ? 'win' : process.arch === 'arm64' ? 'arm64' : 'x64';

/** The path of the model gateway program; it may be missing. */
export function resolveLitellmBin(): string {
  if (LITELLM_BIN) return LITELLM_BIN;
  // The desktop shell's resources folder; a plain process has none.
  const { resourcesPath } = process as unknown as { resourcesPath?: string };
  return (
    [
      ...(resourcesPath ? [join(resourcesPath, 'litellm-dist', 'vantrel-litellm', PROGRAM)] : []),
      join(APP_DIR, 'litellm-dist', PLATFORM, 'vantrel-litellm', PROGRAM),
    ].find(file => existsSync(file)) ?? join(APP_DIR, 'spikes', 'litellm-size', '.venv', 'bin', 'litellm')
  );
}
