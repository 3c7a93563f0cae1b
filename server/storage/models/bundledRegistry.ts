import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { resolveLitellmBin } from '../../shared/programs/gatewayProgram.ts';
import type { ModelRegistry } from '../../shared/records/models.ts';

const REGISTRY_FILE = join('litellm', 'model_prices_and_context_window_backup.json');

/** The registry that came with the gateway program; null when there is none. */
export function loadBundledRegistry(): ModelRegistry | null {
  try {
    return JSON.parse(readFileSync(findBundledRegistry(), 'utf8'));
  } catch {
    return null;
  }
}

function findBundledRegistry(): string {
  const programFolder = dirname(resolveLitellmBin());
  const packaged = join(programFolder, '_internal', REGISTRY_FILE);
  if (existsSync(packaged)) return packaged;
  const libraries = join(programFolder, '..', 'lib');
  return (
    readdirSync(libraries)
      .map(folder => join(libraries, folder, 'site-packages', REGISTRY_FILE))
      .find(file => existsSync(file)) ?? packaged
  );
}
