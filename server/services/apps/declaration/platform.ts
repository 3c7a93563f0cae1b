import { APP_PLATFORM } from '../../../config.ts';

/**
 * The name under which an app keeps its programs for a machine, this one by default. Packages can't name a Linux
 * machine: there, programs that an app brings don't run.
 */
export function currentPlatform(platform?: string, arch?: string): string {
  if (!platform && !arch && APP_PLATFORM) return APP_PLATFORM;
  const machine = `${platform ?? process.platform}-${arch ?? process.arch}`;
  return machine === 'win32-x64' ? 'win-x64' : machine;
}
