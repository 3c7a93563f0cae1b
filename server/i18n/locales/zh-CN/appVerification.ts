/**
 * Words the results of an app's checks in Chinese. Steps that did not run have sentences of their
 * own, so that they read neither as passed nor as failed.
 */
export default {
  savedWell: '配置、界面声明和运行文件完整',
  savedBadly: '保存内容未通过静态校验',
  notStarted: '本次未启动运行程序',
  noPrograms: '此应用不需要本地程序',
  pageNotSeen: '本次未执行界面验收',
  noPage: '此应用没有独立界面',
  noChecksRun: '本次未执行业务检查',
  notImported: '本次未执行干净实例导入',
  canPack: '静态内容可生成安装包；不代表本机可运行或交付就绪',
  cannotPack: '运行文件或依赖闭包不完整',
  onlyStatic: '仅完成静态打包预检',
};
