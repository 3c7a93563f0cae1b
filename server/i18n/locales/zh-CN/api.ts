/**
 * Tells the user in Chinese why an upload or a request body was turned down. Both limits are
 * written out as text, so they must follow the checks that enforce them.
 */
export default {
  uploadTooLarge: '文件大小超过 20MB 限制',
  uploadFailed: '上传失败，请重试',
  payloadTooLarge: '内容超过 25MB 上限，请拆分后重试（粘贴的长文建议先存为知识库文档）',
};
