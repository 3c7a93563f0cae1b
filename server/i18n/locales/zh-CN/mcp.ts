/**
 * Explains in Chinese why an MCP server could not be used, whether it is a local program or a web
 * address. The limit on tools is filled in through {max} and not written out.
 */
export default {
  programMissing: '在本机上找不到程序“{command}”。',
  commandIsLine: '没有名为“{command}”的程序。“命令”中只保留第一个词，其余各词请逐行填入“参数”。',
  noAnswer: '服务器未在规定时间内响应。',
  ended: '程序已退出（{code}），未给出任何说明。',
  loginNeeded: '服务器要求登录或密钥（HTTP {status}），请在“Headers”中填写。',
  workbench: '该地址指向工作台自身，而工作台不是 MCP 服务器。请检查 URL。',
  httpStatus: '该地址返回 HTTP {status}，请检查 URL。',
  brokenToolList: '服务器返回的内容不是工具列表。',
  tooManyTools: '服务器提供了超过 {max} 个工具，模型无法从中选择。',
};
