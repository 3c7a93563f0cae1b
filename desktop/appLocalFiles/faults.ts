/**
 * Keeps the ways in which work with local files can fail in one table, and turns errors into a
 * code and a sentence for the user. Code that refuses something throws a `LocalFileFault` with a
 * key of the table, and `retold` gives such a key to failures of the system where they happen.
 * `describeFault` comes last and looks up the row in the language asked for. Several keys share a
 * code: the code tells the kind of failure, the key the exact case.
 */
type Code = 'INVALID_ARGUMENT' | 'PERMISSION_DENIED' | 'BUSY' | 'CANCELLED' | 'NOT_FOUND' | 'UPSTREAM_ERROR';

/** What can't be done for the page of an app: its code, and how the user reads it in Chinese and English. */
const FAULTS = {
  unknownOperation: ['INVALID_ARGUMENT', '未知本地文件操作', 'unknown operation on local files'],
  notTheWindow: [
    'PERMISSION_DENIED',
    '仅应用主窗口可以请求本地文件能力',
    'only the main window can ask for local files',
  ],
  ids: ['INVALID_ARGUMENT', '应用或文档标识无效', 'the id of the app or the document is invalid'],
  undeclared: ['PERMISSION_DENIED', '应用未声明这项本地能力', "the app doesn't ask for this permission"],
  busy: ['BUSY', '请完成当前本地操作后再试', 'finish what is open first, and try again'],
  pageClosed: ['CANCELLED', '操作已随页面关闭而取消', 'it was cancelled, as the page has closed'],
  cancelled: ['CANCELLED', '操作已取消', 'it was cancelled'],
  failed: ['UPSTREAM_ERROR', '本地文件操作失败', 'the local file could not be used'],

  extensions: ['INVALID_ARGUMENT', '扩展名过滤格式无效', 'the list of file extensions is invalid'],
  notAFolder: ['INVALID_ARGUMENT', '选择的不是目录', 'this is not a folder'],
  folderId: ['INVALID_ARGUMENT', '目录标识无效', 'the id of the folder is invalid'],
  unknownRecord: ['NOT_FOUND', '持久目录记录不存在', 'no folder is remembered under this id'],
  recordedGone: ['NOT_FOUND', '持久目录已不存在', 'the remembered folder no longer exists'],
  unknownFolder: [
    'NOT_FOUND',
    '目录授权已失效，请重新选择或恢复',
    'the folder is no longer open to the app; choose or restore it again',
  ],
  folderGone: ['NOT_FOUND', '目录已不存在', 'the folder no longer exists'],
  folderReplaced: ['NOT_FOUND', '目录已不存在或已被替换', 'the folder no longer exists, or is another one'],
  cursor: ['INVALID_ARGUMENT', '列表游标无效', 'the position in the list is invalid'],
  fileOutside: ['PERMISSION_DENIED', '文件不在已选择目录内', 'the file is not in the chosen folder'],
  tooManyReads: ['BUSY', '同时读取的文件过多', 'too many files are read at the same time'],
  unknownFile: ['NOT_FOUND', '文件标识不存在或已过期', 'the id of the file is unknown or too old'],
  fileUnfit: [
    'INVALID_ARGUMENT',
    '文件不是普通文件或超过 64MB 上限',
    'this is no plain file, or it has more than 64 MB',
  ],
  fileTooLarge: ['INVALID_ARGUMENT', '文件超过 64MB 上限', 'the file has more than 64 MB'],
  fileUnreadable: ['NOT_FOUND', '文件已不存在或不可读取', "the file no longer exists, or can't be read"],

  savedPath: [
    'INVALID_ARGUMENT',
    '另存来源必须是应用工作区内的相对路径',
    'only files of the app can be saved, by their relative path',
  ],
  backendMissing: ['UPSTREAM_ERROR', '应用后端尚未就绪', 'the workbench is not ready yet'],
  sourceUnreadable: ['NOT_FOUND', '工作区源文件不可读取', "the file of the app can't be read"],
  savedTooLarge: ['INVALID_ARGUMENT', '文件超过 1GB 保存上限', 'no more than 1 GB can be saved'],
  saveCancelled: ['CANCELLED', '保存已取消', 'saving was cancelled'],
  saveFailed: [
    'UPSTREAM_ERROR',
    '保存失败，请检查目标位置是否可写',
    'it could not be saved; is the place writable?',
  ],

  imageBytes: ['INVALID_ARGUMENT', '图片数据必须是二进制', 'the picture must be given as bytes'],
  imageTooLarge: ['INVALID_ARGUMENT', '图片超过大小上限', 'the picture is too large'],
  notPng: ['INVALID_ARGUMENT', '剪贴板写入只接受 PNG 图片', 'only PNG pictures can be copied'],
  imageEdges: [
    'INVALID_ARGUMENT',
    '图片尺寸为空或超过 8192 像素上限',
    'the picture is empty, or has more than 8192 pixels on one side',
  ],
  pngTooLarge: ['INVALID_ARGUMENT', 'PNG 图片超过 20MB 上限', 'as PNG the picture has more than 20 MB'],
} satisfies Record<string, [Code, string, string]>;

/**
 * A new language needs a further column in `FAULTS` and its own choice in `describeFault`, which
 * gives Chinese for all but 'en-US'.
 */
export type Locale = 'zh-CN' | 'en-US';

export class LocalFileFault extends Error {
  /**
   * The key is kept rather than a finished text, as the language is only known when the fault is
   * described.
   */
  readonly why: keyof typeof FAULTS;

  constructor(why: keyof typeof FAULTS, cause?: unknown) {
    // The message of the error itself is the Chinese text, whatever the locale; `cause` keeps the
    // failure that led here.
    super(FAULTS[why][1], { cause });
    this.why = why;
  }
}

export function describeFault(error: unknown, locale: Locale): { code: Code; message: string } {
  // `busy` in 'en-US' gives the code 'BUSY' with 'finish what is open first, and try again'.
  const [code, chinese, english] = FAULTS[asFault(error).why];
  return { code, message: locale === 'en-US' ? english : chinese };
}

/**
 * Makes sure that there is a row for whatever was thrown: an abort becomes `cancelled`, any other
 * foreign error `failed`. Its own words stay in `cause` and don't reach the described message.
 */
function asFault(error: unknown): LocalFileFault {
  if (error instanceof LocalFileFault) return error;
  return new LocalFileFault(isAbort(error) ? 'cancelled' : 'failed', error);
}

/**
 * Told by its name, since aborted operations of Node reject with an error of this name, and not
 * with a class of ours.
 */
export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

/** A failure of the system in these words; our own pass as they are. */
export function retold(error: unknown, why: LocalFileFault['why']): LocalFileFault {
  // The more exact reason survives: in `readFile` a `fileTooLarge` stays what it is, while a
  // missing file becomes `fileUnreadable`.
  return error instanceof LocalFileFault ? error : new LocalFileFault(why, error);
}
