/*
 * Takes a prepared package into the map as an independent business. The package is read and
 * everything that can be refused beforehand is checked first: permissions, client version,
 * bindings, references and name. Then the examples are copied, the rows are stored in one change
 * of the map, and the nodes with agents are wired. The prepared folder is removed at the end; if a
 * step throws, the new business folder is removed instead and the prepared one stays for another
 * try.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isBusinessName } from '../../../../models/map/businesses.ts';
import { Lines } from '../../../../shared/lines.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { versionAtLeast } from '../../../../shared/twinProtocol/index.ts';
import { CLIENT_VERSION } from '../../../company/index.ts';
import { changeMap } from '../../structure/changeMap.ts';
import { autoWireNode, pauseNode, tryWiring } from '../../wiring/index.ts';
import { businessFolder, examplesFolder, type LocalExample, type MapExample } from '../examples.ts';
import { readBindings } from './bindings.ts';
import { refuseDangling } from './dangling.ts';
import { preparedFolder } from './folders.ts';
import { insertBusiness } from './insertBusiness.ts';
import { readPackage } from './readPackage.ts';

export interface ImportChoices {
  businessName?: unknown;
  permissionsConfirmed?: unknown;
  /** False: the triggers that wake the agents arrive paused. */
  wakesAgents?: unknown;
  capabilityBindings?: unknown;
  dataRefBindings?: unknown;
}

const OWNER_ONLY = { folder: 0o700, file: 0o600 };

const lines = new Lines();

/** Makes a business of a package that the user has seen, with what they have chosen for it. */
export const confirmImport = (folder: unknown, choices: ImportChoices = {}) =>
  // A second click finds that the package was taken in.
  lines.run(String(folder), () => takeIn(preparedFolder(folder), choices));

async function takeIn(folder: string, choices: ImportChoices) {
  const { release, definition, examples } = await readPackage(folder);
  // Nothing but true will do; a truthy value such as "yes" doesn't confirm.
  if (choices.permissionsConfirmed !== true) {
    throw new Refusal(409, '请逐项阅读并确认包声明的权限后再导入', {
      code: 'PERMISSION_CONFIRMATION_REQUIRED',
    });
  }
  refuseOlderClient(release.definition.minimumClientVersion);
  const bindings = readBindings(definition, choices);
  refuseDangling(definition);
  const name = nameFor(choices.businessName, definition.business.name);
  refuseTakenName(name);

  // Made up before any row exists, because the folder for the examples is named after it.
  const id = randomUUID();
  try {
    const copied = await copyExamples(folder, id, examples);
    const { dutyNodes, imported } = changeMap(() => {
      // Asked again because copying the examples is awaited, and another import could have taken
      // the name in the meantime.
      refuseTakenName(name);
      return insertBusiness({ id, name, definition, bindings, release, examples: copied });
    });
    // Wiring needs the nodes to be stored, so it follows the change. Pausing comes after wiring,
    // so that it applies to the triggers just made.
    for (const nodeId of dutyNodes) {
      tryWiring('autoWireNode', () => autoWireNode(nodeId));
      if (choices.wakesAgents === false) pauseNode(nodeId);
    }
    // The business is already stored, so a folder that can't be deleted doesn't turn the import
    // into a failure.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    return {
      businessId: id,
      independent: true,
      synchronization: 'none',
      includesProductionFacts: false,
      imported,
      pendingExternalDependencies: [],
    };
  } catch (error) {
    // The examples were copied outside the map's change, so they have to be removed separately.
    await rm(businessFolder(id), { recursive: true, force: true });
    throw error;
  }
}

function refuseOlderClient(required: unknown): void {
  if (!required) return;
  // Null means that the required version couldn't be compared. It refuses like false, but with a
  // message that blames the package.
  const isNewEnough = versionAtLeast(CLIENT_VERSION, required);
  if (isNewEnough) return;
  const message = isNewEnough === null ? '包的最低客户端版本无效' : '请先升级客户端再导入此业务包';
  throw new Refusal(409, message, { code: 'CLIENT_UPGRADE_REQUIRED' });
}

function nameFor(chosen: unknown, packaged: string): string {
  // A blank choice falls back to the packaged name, and both are trimmed before the check for a
  // name in use.
  const name = (typeof chosen === 'string' && chosen.trim()) || packaged.trim();
  if (!name) throw new Refusal(400, '业务名称不能为空', { code: 'BUSINESS_NAME_REQUIRED' });
  return name;
}

function refuseTakenName(name: string): void {
  if (!isBusinessName(name)) return;
  throw new Refusal(409, `已存在同名业务「${name}」，请为独立副本指定新名称`, {
    code: 'BUSINESS_NAME_CONFLICT',
    details: { name },
  });
}

async function copyExamples(
  folder: string,
  businessId: string,
  examples: MapExample[],
): Promise<LocalExample[]> {
  if (examples.length === 0) return [];
  const target = examplesFolder(businessId);
  await mkdir(target, { recursive: true, mode: OWNER_ONLY.folder });
  const copied: LocalExample[] = [];
  for (const example of examples) {
    const sourcePath = join(target, example.key);
    // With COPYFILE_EXCL, a file that already exists makes the copy fail instead of being
    // overwritten.
    await copyFile(join(folder, 'examples', example.key), sourcePath, constants.COPYFILE_EXCL);
    await chmod(sourcePath, OWNER_ONLY.file);
    // From here on the path leads to the copy, as the prepared folder is about to go.
    copied.push({ ...example, sourcePath });
  }
  return copied;
}
