import { stat } from 'node:fs/promises';
import { messageOf } from '../../../../shared/messageOf.ts';
import { collectLibrary, type PackedLibrary, rowsText, type Stage } from '../../../knowledge/index.ts';
import type { SizedMember } from './files.ts';

/** The libraries of a package: their files, what was found in them, and their rows. */
export async function packLibraries(ids: string[], stage: Stage): Promise<SizedMember[]> {
  const packed: PackedLibrary[] = [];
  for (const id of ids) {
    packed.push(
      await collectLibrary(id, stage).catch(error => {
        console.warn('[AppPackage] 向量导出失败:', messageOf(error));
        return collectLibrary(id, stage, { withFound: false });
      }),
    );
  }
  if (packed.length === 0) return [];
  const members: SizedMember[] = [];
  for (const member of packed.flatMap(({ files, found }) => [...files, ...found])) {
    // No workbench takes what programs have written there.
    if (`/${member.path}/`.includes('/runtime-data/')) continue;
    members.push({ ...member, bytes: member.file ? (await stat(member.file)).size : 0 });
  }
  return [...members, { path: 'libraries-dbrows.json', text: rowsText(packed), bytes: 0 }];
}
