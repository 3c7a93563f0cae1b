import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';

/** The unit in which Linux tells when a process began, on all machines that run Node. */
const TICKS_PER_SECOND = 100;

/** For how many seconds a process has run; null where the system doesn't say. */
export function ageOfProcess(pid: number): number | null {
  const age = process.platform === 'linux' ? askKernel(pid) : askProgram(pid);
  return Number.isFinite(age) ? age : null;
}

function askKernel(pid: number): number {
  // The name of the program, which comes before, may hold blanks and brackets.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
  return uptime() - Number(fields[19]) / TICKS_PER_SECOND;
}

function askProgram(pid: number): number {
  const ask = (program: string, ...args: string[]) =>
    spawnSync(program, args, { encoding: 'utf8', timeout: 10_000, windowsHide: true }).stdout?.trim() ?? '';
  if (process.platform === 'win32') {
    const script = `[int]((Get-Date) - (Get-Process -Id ${pid}).StartTime).TotalSeconds`;
    return Number(ask('powershell.exe', '-NoProfile', '-Command', script) || Number.NaN);
  }
  return readElapsed(ask('ps', '-o', 'etime=', '-p', String(pid)));
}

/** Reads "1-02:03:04" or "03:04". */
export function readElapsed(text: string): number {
  const [, days = 0, hours = 0, minutes, seconds] = /^(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+)$/.exec(text) ?? [];
  return ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
}
