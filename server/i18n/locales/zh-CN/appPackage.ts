export default {
  secretKind: '敏感字段',
  secretLabel: '敏感值 {n}（{kind}）',
  notBundled: '导出者未打包，需导入方自备',
  invalidDir: '无效的导入目录',
  importExpired: '导入数据不存在或已过期，请重新上传',
  missingManifest: '包格式错误：缺少 manifest.json',
  invalidPackage: '不是有效的轻应用包',
  versionTooNew: '包格式版本（v{found}）高于当前支持的 v{supported}，可能导入不完整',
  docCopySuffix: '（副本）',
};
