/**
 * Tells the user in Chinese why the workbench did not start and what to do about it. PORT and
 * VANTREL_DATA_DIR are names of environment variables and must stay as they are. isOpenAt is the
 * form for a known address.
 */
export default {
  failed: '{title} 启动失败',
  backendEnded: '后端服务异常退出，应用即将关闭。',
  portInUse: '{reason}。请结束占用该端口的程序，或用 PORT 指定其他端口。',
  noPort: 'PORT 不是有效端口：必须是 1 到 65535 之间的数字。',
  diskFull: '磁盘已满。请清理空间后重新启动。',
  damagedDatabase: '数据库已损坏（{reason}）。请用备份替换它，或将其移走以重新开始。',
  closedFolder:
    '数据目录无法写入（{reason}）。请检查目录权限和剩余空间，或用 VANTREL_DATA_DIR 指定其他目录。',
  isOpen: '工作台已经打开。请先将其关闭，再启动桌面应用。',
  isOpenAt: '工作台已经打开：{address}。请先将其关闭，再启动桌面应用。',
};
