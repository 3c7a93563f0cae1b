import type english from './en-US.ts';

const damaged = '包已损坏，或不是有效的包。请重新导出。';
const unsafe = '包内含有不允许的内容：{path}';

const texts: typeof english = {
  ARCHIVE_UNREADABLE: damaged,
  ARCHIVE_DAMAGED: damaged,
  ARCHIVE_UNSAFE_PATH: unsafe,
  ARCHIVE_LINK: unsafe,
  ARCHIVE_SPECIAL_FILE: unsafe,
  ARCHIVE_DUPLICATE: unsafe,
  ARCHIVE_RUNTIME_DATA: '包内含有应用在其他电脑上的运行数据。',
  ARCHIVE_TOO_LARGE: '包内文件过多或过大。',
  LIB_PACKAGE_INVALID: '这不是有效的资料图谱包。',
  LIB_PACKAGE_DAMAGED: damaged,
  LIB_ENTRY_TAKEN: '包内的条目已属于另一个图谱，导入会使其丢失，因此没有导入。',
  NOT_A_DOCUMENT_TEMPLATE: '公司服务器没有在此提供文档。',
  company_server_unreachable: '无法连接公司服务器，请稍后重试。',
  BUSINESS_NOT_FOUND: '该业务刚刚被删除。',
  SHELL_DEPENDENCY_MISSING: '「{name}」使用了其他业务的表或知识，请先调整。',
  INVALID_SHELL_VERSION: '版本由三个数字组成，例如 1.2.0。',
  TOO_MANY_EXAMPLES: '示例资源最多 50 项。',
  INVALID_EXAMPLE_FILE: '有示例文件无法加入：它已不存在，或含有密钥、密码。',
  INVALID_EXAMPLE_SIZE: '单个示例不能为空，也不能超过 25 MB。',
  INVALID_EXAMPLE_KEY: '同一个示例选择了两次。',
  MAP_PACKAGE_TOO_LARGE: '业务包不能超过 256 MB。',
  UNSUPPORTED_MAP_FORMAT: '这不是业务包，或其格式不受支持。',
  MAP_PACKAGE_WITH_FACTS: '包内含有业务数据或执行记录，不能导入。',
  MAP_UNKNOWN_CONTENT: unsafe,
  MAP_EXTERNAL_DEPENDENCY: '该业务依赖本机无法替换的内容。',
  MAP_MANIFEST_DIFFERS: '包的清单与内容不一致。',
  INVALID_MAP_STRUCTURE: damaged,
  DANGLING_MAP_REFERENCE: damaged,
  INVALID_EXAMPLES: damaged,
  SHELL_HASH_MISMATCH: '包在生成后被改动过。',
  MAP_IMPORT_EXPIRED: '导入准备已失效或已完成，请重新选择包。',
  PERMISSION_CONFIRMATION_REQUIRED: '请逐项阅读并确认该业务声明的权限。',
  CLIENT_UPGRADE_REQUIRED: '该业务需要更新版本的客户端，请先升级。',
  CAPABILITY_BINDING_REQUIRED: '请为能力「{name}」选择本机目标。',
  BINDING_TARGET_MISSING: '请为「{name}」选择一个存在的本机目标。',
  BINDING_TARGET_TWICE: '「{first}」和「{name}」不能选择同一个本机目标。',
  BUSINESS_NAME_REQUIRED: '业务名称不能为空。',
  BUSINESS_NAME_CONFLICT: '已存在同名业务「{name}」，请指定新名称。',
};

export default texts;
