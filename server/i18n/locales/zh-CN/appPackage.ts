/**
 * Covers the export and import of app packages in Chinese, from the checks before packing to the
 * recovery after a failed import. Some texts wrap another one: restartFailed puts {reason} before
 * its own {error}. The doubled braces around input.KEY show the user the template to type and are
 * no placeholder of this text.
 */
export default {
  idTaken: '此应用已存在，请选择覆盖或安装为副本',
  recoveryFailed: '导入恢复失败: {reasons}；备份保留在 {folder}',
  restartFailed: '{reason}；旧应用运行恢复失败: {error}',
  gate: '导出验收未通过：{faults}',
  secretsInRuntime:
    'runtime 声明包含疑似明文秘密或 URL 凭据；请改用 {{input.KEY}} 模板或 credentialInput 后重新导出',
  manifestFaults: 'manifest 校验未过：{faults}',
  pathMissing: '要打包的文件或文件夹不存在: {path}',
  secretKind: '敏感字段',
  secretLabel: '敏感值 {n}（{kind}）',
  notBundled: '导出者未打包，需导入方自备',
  invalidDir: '无效的导入目录',
  importExpired: '导入数据不存在或已过期，请重新上传',
  missingManifest: '包格式错误：缺少 manifest.json',
  invalidPackage: '不是有效的轻应用包',
  versionTooNew: '包格式版本（v{found}）高于当前支持的 v{supported}，可能导入不完整',
  copySuffix: '（副本）',
};
