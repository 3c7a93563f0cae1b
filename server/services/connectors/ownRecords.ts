import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isOwnRecord } from '../../storage/places.ts';
import { refusal } from './refusals.ts';

/**
 * The official tools send whatever file they are told to. Refuses arguments that name the workbench's keys and records,
 * by themselves or within an option or JSON; the tool would start in the folder.
 */
export function refuseOwnRecords(args: string[], folder: string): void {
  const words = args.flatMap(arg => [arg, ...arg.split(/[\s"'=,;@()[\]{}]+/)]);
  const paths = words.filter(word => /[\\/]/.test(word)).map(word => word.replace(/^~(?=[\\/])/, homedir()));
  if (paths.some(path => isOwnRecord(resolve(folder, path)))) throw refusal('ownRecords');
}
