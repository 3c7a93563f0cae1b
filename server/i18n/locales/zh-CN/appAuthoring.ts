/**
 * Gives the Chinese reasons for turning down an app's declaration; {id} and {path} point to the
 * entry at fault.
 */
export default {
  bindingsObject: 'runtimeBindings 必须是对象',
  binding: '无效外部资源绑定: {id}',
  projectBinding: '外部项目绑定必须是绝对路径: {id}',
  apiBinding: '外部 API 绑定必须是 http(s) URL: {id}',
  noEntry: '入口文件不存在: {path}（先把构建产物放进应用工作目录）',
  filesWithoutRuntime: '写入 runtimeFiles 前必须声明 runtime',
};
