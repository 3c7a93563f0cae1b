/*
 * Turns failures of a model service into Chinese advice on what to check or change. Nearly each
 * text ends with the original message in {error}, so that the cause stays visible even where the
 * advice does not fit; notAnAddress shows the configured address instead. The wording for the
 * official service's refusals comes from the shared rules, by language.
 */
import { OFFICIAL_REFUSALS } from '../../../shared/rules/messages/officialRefusals.ts';

/**
 * A 413 names two possible causes, pictures first and the context window second, because the
 * status alone does not tell which one it was.
 */
export default {
  unsupportedContent:
    '您发送的消息包含当前模型不支持的内容格式（如图片、文件），请检查后重新发送或切换其他模型尝试。模型返回的原始错误信息：{error}',
  tooLong:
    '请求超出了模型的上下文长度。请到「系统设置 → 大模型配置」，在该模型「高级选项」的「上下文窗口」中填写实际大小（例如 8192），然后重新发送消息。模型返回的原始错误信息：{error}',
  picturesTooLarge:
    '请求过大，被模型服务拒绝（413）。原因可能是图片：请减少图片数量或改用较小的图片，然后重新发送。如果仍被拒绝，请到「系统设置 → 大模型配置」，在该模型「高级选项」的「上下文窗口」中填写实际大小（例如 8192）。模型返回的原始错误信息：{error}',
  notHttps:
    '该模型的服务不支持 https，请将 Base URL 开头的 https:// 改为 http://（系统设置 → 大模型配置）。原始错误信息：{error}',
  notAnAddress:
    '该模型的 Base URL「{address}」必须以 http://（例如本机上的模型）或 https:// 开头，请到「系统设置 → 大模型配置」修改。',
  badRequest:
    '请求被模型服务拒绝（400），可能是参数或内容不符合要求，请检查输入后重试。模型返回的原始错误信息：{error}',
  insufficientBalance:
    '模型账户余额不足（402），请前往该模型的服务商平台充值后重试。模型返回的原始错误信息：{error}',
  unauthorized:
    'API Key 无效或已过期（401），请到「设置 → 模型」检查该模型的 Key 配置。模型返回的原始错误信息：{error}',
  forbidden:
    '模型服务拒绝了访问（403），可能是配额用尽、套餐或地区限制，请检查账户状态。模型返回的原始错误信息：{error}',
  notFound:
    '模型不存在或接口地址错误（404），请检查模型名称和 Base URL 配置。模型返回的原始错误信息：{error}',
  rateLimit: '触发了模型服务的速率限制（429），请稍后再试。模型返回的原始错误信息：{error}',
  serverError: '模型服务端出错（{code}），通常是厂商临时故障，请稍后重试。模型返回的原始错误信息：{error}',
  proxy:
    '代理服务器拒绝了用户名或密码（407），因此无法连接模型服务。请检查本机的代理设置。原始错误信息：{error}',
  connection: '与模型服务的连接中断，请检查网络或代理设置后重试。模型返回的原始错误信息：{error}',
  official: OFFICIAL_REFUSALS['zh-CN'],
};
