export default {
  refused:
    '公司没有接受你在「{business}」中的一项更改（{code}）。在你决定如何处理之前，你在那里的后续更改都会等待：请在业务孪生中打开该业务。',
  notConfigured: '本工作台尚未加入企业',
  noAnswer: '应答并非来自企业服务器，网络是否需要登录？',
  noFile: '企业服务器没有给出文件',
};
