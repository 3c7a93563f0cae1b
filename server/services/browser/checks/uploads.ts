/*
 * Turns the paths that an agent names into the real paths of regular files, or throws a failure
 * that tells what was wrong. The paths are taken in order, and the first bad one refuses the whole
 * list. `refuseSecrets` is a test of its own, which `findUploads` doesn't run.
 */
import { existsSync, realpathSync, type Stats, statSync } from 'node:fs';
import { dirname, isAbsolute, normalize } from 'node:path';
import type { TurnMeta } from '../../../runtime/session/types.ts';
import { isNoSuchFile } from '../../../shared/isNoSuchFile.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { isSecret } from '../../../storage/places.ts';
import { failure } from '../failures.ts';

const MOST = 20;

/** The files that an agent wants to upload, by their real paths. Any file of this computer will do. */
export function findUploads(files: unknown, { agentId }: TurnMeta): string[] {
  // `every` is true for an empty list, which is why the length is tested separately.
  const areNamed = Array.isArray(files) && files.every(file => typeof file === 'string' && file);
  if (!areNamed || files.length === 0 || files.length > MOST) {
    throw failure('INVALID_ACTION', '上传文件必须是 1–20 个有效路径');
  }
  if (!bare(agentId)) throw failure('INVALID_CHAT_SESSION', '上传文件需要有效的 Agent 会话');
  return files.map(findUpload);
}

function findUpload(path: string): string {
  if (!isAbsolute(path)) throw failure('UPLOAD_PATH_NOT_ABSOLUTE', '上传必须使用文件在本机的绝对路径');
  // `normalize` works on the text alone: `/a/link/../b` becomes `/a/b` before any link is
  // followed.
  const real = resolveLinks(normalize(path));
  if (!readStatus(real).isFile()) {
    throw failure('UPLOAD_FILE_NOT_REGULAR', '上传目标必须是普通文件，不能是目录或其他文件类型');
  }
  return real;
}

/**
 * A missing file, a missing folder and a link to nothing share one code; only the message tells
 * whether the folder exists.
 */
function resolveLinks(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    if (!isNoSuchFile(error)) throw failure('UPLOAD_FILE_INVALID', '上传路径无法解析，请重新选择文件');
    throw failure(
      'UPLOAD_FILE_NOT_FOUND',
      existsSync(dirname(path))
        ? '上传文件不存在或符号链接目标不存在，请核对文件名和绝对路径'
        : '上传文件的父目录不存在，请核对绝对路径',
    );
  }
}

/**
 * The file can vanish after its links were resolved, so a missing one is told apart here once
 * more.
 */
function readStatus(path: string): Stats {
  try {
    return statSync(path);
  } catch (error) {
    throw isNoSuchFile(error)
      ? failure('UPLOAD_FILE_NOT_FOUND', '上传文件在校验过程中消失，请核对文件后重试')
      : failure('UPLOAD_FILE_INVALID', '上传文件状态无法读取，请重新选择文件');
  }
}

/** Keys and passwords stay here, whatever the user allows. */
export function refuseSecrets(files: unknown): void {
  // Without a list there is nothing to refuse, and entries that aren't strings are skipped.
  const paths = Array.isArray(files) ? files.filter(path => typeof path === 'string') : [];
  if (paths.some(isSecret)) throw failure('FILE_IS_SECRET', '密钥和密码文件不能上传');
}
