/**
 * Holds the Chinese counterparts of the en-US texts about changes shared with a company's server.
 * Keys and placeholders match those over there one to one, including the nested lost entries, so a
 * key added or renamed in one language has to change in the other as well.
 */
export default {
  late: '在「{business}」中，你有 {count} 项更改晚于其他成员的更改。对方的值保持不变，你的更改等待你决定：请在业务孪生中打开该业务，可一次全部放弃。其他内容照常同步。',
  refused:
    '公司没有接受你在「{business}」中的一项更改。在你决定如何处理之前，你在那里的后续更改都会等待：请在业务孪生中打开该业务。',
  forbidden:
    '公司不允许你在「{business}」中所做的 {count} 项更改，其他成员看不到它们：请在业务孪生中打开该业务，可将其放弃。其他内容照常同步。',
  leftBehind:
    '此前使用本机的成员在「{business}」中有 {count} 项更改没有送达公司。它们会保留，该成员在本机重新登录后继续提交，不会以你的名义提交。',
  fruitless: '你在「{business}」中请求的以下工作没有结果：\n{rows}',
  restored:
    '公司服务器上的「{business}」已回到较早的状态（可能是从备份恢复），最新的工作可能已丢失。只有本机还知道的 {count} 项更改已保存在此文件中，可据此重新录入：{file}',
  lostHead: '以下是公司服务器在 {time} 已不再拥有的「{business}」内容。每一项写明时间、成员和写入的值。',
  lostDeletion: '已删除',
  lost: { knowledge: '知识', artifact: '文件' },
  you: '你',
  colleague: '其他成员',
  notConfigured: '本工作台尚未加入企业',
  noAnswer: '应答并非来自公司服务器，网络是否需要登录？',
  noFile: '公司服务器没有给出文件',
};
