/*
 * Takes an uploaded package as far as a preview, without creating a business. The archive is
 * unpacked into a new folder, its entries are compared with the permitted names, readPackage
 * checks the contents, and the result is joined with what this workbench can offer. On success the
 * folder stays and its path goes back as tmpDir, for the confirmation to come; on a failed check
 * it is removed.
 */
import { rm, stat } from 'node:fs/promises';
import { extractZip } from '../../../../shared/archives/index.ts';
import type { PendingBinding, PreparedImport } from '../../../../shared/records/mapPackages.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { versionAtLeast } from '../../../../shared/twinProtocol/index.ts';
import { CLIENT_VERSION } from '../../../company/index.ts';
import { MAX_EXAMPLES, MAX_PACKAGE_BYTES } from '../limits.ts';
import { newFolder } from './folders.ts';
import { localCapabilities, localDataRefs } from './offers.ts';
import { readPackage } from './readPackage.ts';

/** Beside the examples. */
const OTHER_ENTRIES = 10;

/** Unpacks and checks a package, and says what the user has to choose before it becomes a business. */
export async function prepareImport(file: string): Promise<PreparedImport> {
  const folder = newFolder();
  // With 50 examples and 10 others, an archive may hold 60 files.
  const limits = { maxFiles: MAX_EXAMPLES + OTHER_ENTRIES, maxBytes: MAX_PACKAGE_BYTES };
  const { entries, sha256 } = await extractZip(file, folder, limits);
  try {
    // Names must match from start to end, so "run.sh" and "old/shell.json" are both refused. The s
    // flag lets the dot match line breaks too.
    const other = entries.find(({ path }) => !/^(manifest\.json|shell\.json|examples(\/.+)?)$/s.test(path));
    if (other) {
      const details = { path: other.path };
      throw new Refusal(400, `独立业务包包含未声明内容: ${other.path}`, {
        code: 'MAP_UNKNOWN_CONTENT',
        details,
      });
    }
    const { manifest, release, dependencies, examples } = await readPackage(folder);
    const { permissions, verification } = manifest;
    const { minimumClientVersion: required } = release.definition;
    // The size and hash are those of the uploaded archive, not of its unpacked contents. A client
    // that is too old is only reported here; it doesn't stop the preview.
    const preview = {
      formatVersion: 1,
      packageBytes: (await stat(file)).size,
      packageSha256: sha256,
      release,
      dependencies,
      permissions,
      verification,
      examples: examples.map(({ file: _inPackage, ...example }) => example),
      includesProductionFacts: false,
      synchronization: 'none',
      clientRequirement: {
        ...(required && { required }),
        actual: CLIENT_VERSION,
        compatible: required ? versionAtLeast(CLIENT_VERSION, required) : true,
      },
      pendingBindings: dependencies.external.filter(
        ({ required }) => required,
      ) as unknown as PendingBinding[],
      localCapabilities: localCapabilities(),
      localDataRefs: await localDataRefs(),
      permissionConfirmationRequired: true,
    };
    return { tmpDir: folder, preview };
  } catch (error) {
    // This also covers failures after the package has passed, such as in listing the local
    // documents. The error goes on unchanged, so a Refusal keeps its status and code.
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}
