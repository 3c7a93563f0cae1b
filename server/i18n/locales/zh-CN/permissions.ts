/**
 * States in Chinese what form a permission entry must have. Several texts are predicates without a
 * subject, so the field concerned has to be named beside them.
 */
export default {
  object: '必须是对象',
  list: '必须是数组',
  flag: '必须是布尔值',
  noPath: '缺 path 字符串',
  path: 'path 必须是 "workspace"、绝对路径或 ~ 开头，得到 "{path}"',
  access: 'access 必须是 read | read-write',
  agents: '必须是 "*" 或 agentId 字符串数组',
  external: '必须是外部资源逻辑 id 字符串数组',
};
