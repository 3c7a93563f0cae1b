/**
 * Tells the user in Chinese which stored file cannot be read, what is missing meanwhile, and how
 * to repair it.
 */
export default {
  settings: '{file} 无法读取，其中的设置暂时缺失。请用备份替换它，或删除它以重新设置。',
  card: '{file} 无法读取，其中的 Plandeck 暂时缺失。请用备份替换它，或将其删除。',
  agent:
    '{file} 为空或不完整，对应的 Agent 暂时缺失。请用备份替换它，或将其删除；内置 Agent 会在下次启动时恢复。',
  copy: '{file} 是已损坏文件的留存副本。请补全缺失的内容，然后删除该文件。',
};
