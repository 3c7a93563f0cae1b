/**
 * Gives the Chinese reasons for rejecting an app's runtime files. The limits, 500 texts, 2MB each
 * and 20MB together, are plain words here and must change along with the checks.
 */
export default {
  textMap: 'runtimeFiles 必须是路径到文本内容的对象',
  tooManyTexts: 'runtimeFiles 最多 500 个文本文件',
  runtimePath: '非法运行文件路径: {path}',
  noText: '运行文件必须是 UTF-8 文本: {path}',
  textTooLarge: '运行文件超过 2MB: {path}',
  textsTooLarge: '运行文本文件合计不能超过 20MB',
};
