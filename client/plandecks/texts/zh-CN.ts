/**
 * Holds the Chinese wording under the same keys as the English tree, with the same names in
 * braces, so a call works unchanged in either language. Labels end in a full-width colon and need
 * no space after it. In the sample card the front matter keys, the category "general" and the
 * section headings stay English, while names, steps and conventions are translated. The examples
 * for conventions use an ASCII colon between key and value and an empty line between groups, as
 * the hints above those fields describe.
 */
export default {
  plandeck: {
    header: { title: 'Plandeck', subtitle: '定义 Agent 的标准化执行剧本' },
    actions: {
      createPlandeck: '新建 Plandeck',
      import: '导入 Plandeck',
      importing: '导入中...',
      addCategory: '+ 添加类别',
      formMode: '表单编辑',
      modify: '修改',
      export: '导出',
      addStep: '添加步骤',
    },
    search: { placeholder: '搜索模板...' },
    categories: {
      label: '类别',
      all: '全部',
      namePlaceholder: '类别名称',
      confirm: '确认添加',
      dragToOrder: '拖动以调整顺序',
    },
    sort: {
      createdAt: '创建时间',
      updatedAt: '最近修改时间',
      name: 'Plandeck名称',
      category: '卡片分组',
      uncategorized: '未分类',
    },
    list: {
      loading: '加载中...',
      empty: '暂无 Plandeck 模板',
      emptyHint: '点击「新建 Plandeck」创建第一个执行模板',
      sortBy: '排序',
      total: '共 {count} 张',
      noDescription: '暂无描述',
      resources: '{count} 资源',
      steps: '{count} 步骤',
      uncategorized: '未分类',
      general: '通用',
      ungrouped: '未分组',
    },
    detail: {
      copyId: '复制 Plandeck ID',
      idLabel: 'ID：',
      categoryLabel: '分类：',
      agentLabel: 'Agent：',
      tags: '标签',
      resources: '资源依赖',
      workflow: '执行工作流',
      conventions: '执行约定',
      inputConventions: '输入约定',
      outputConventions: '输出约定',
      errorHandling: '错误处理',
      stepAction: '动作：',
      stepTool: '工具：',
      stepInput: '输入：',
      stepOutput: '输出：',
      stepCheckpoint: '检查点：',
    },
    form: {
      name: '名称',
      description: '描述',
      category: '类别',
      agent: '绑定 Agent',
      selectCategory: '-- 选择类别 --',
      selectAgent: '-- 选择 Agent --',
      tags: '标签',
      tagPlaceholder: '输入标签',
      resources: '资源依赖',
      resourcePlaceholder: '输入资源名称',
      workflow: '执行工作流',
      stepNamePlaceholder: '步骤名称',
      stepDescPlaceholder: '步骤描述',
      inputHint: '输入约定（每行 key: value，空行分隔多组）',
      outputHint: '输出约定（每行 key: value，空行分隔多组）',
      errorHint: '错误处理（每行 key: value，空行分隔多组）',
    },
    create: {
      title: '新建 Plandeck',
      subtitle: '创建标准化执行模板',
      basicInfo: '基本信息',
      required: '（必填）',
      workflowRequired: '（必填，至少需要包含 1 个执行步骤）',
      namePlaceholder: '例如：PD-001-daily-report',
      descPlaceholder: '这张卡片用来完成什么工作',
      stepName: '步骤名称',
      stepDesc: '步骤描述',
      stepDescPlaceholder: '这一步要做什么，做到什么程度',
      inputPlaceholder: '周期: 上一个自然周\n币种: 人民币\n\n文件: 销售导出表',
      outputPlaceholder: '格式: 一页以内的周报',
      errorPlaceholder: '缺少文件: 停下来说明缺哪个',
    },
    mdEditor: {
      placeholder: `---
name: 示例 Plandeck
category: general
tags: 示例, 周报
---

# 示例 Plandeck

汇总上周的销售情况。

## Resource Dependencies
- 销售导出表
- 周报模板

## Execution Workflow
1. **读取数据**: 打开上周的导出文件
2. **撰写周报**: 按模板写出结论

## Execution Conventions

### Input
- **周期**: 上一个自然周

### Output
- **格式**: Markdown

### Error Handling
- **缺少文件**: 停下来说明缺哪个`,
    },
    confirm: {
      replaceExists: 'ID 为 "{id}" 的 Plandeck 已存在，是否替换？',
      setAgentAfterImport: '卡片已导入，是否现在设置该卡片的执行 Agent？',
      deleteCategory: '确定删除类别 "{name}"？',
      deletePlandeck: '确定删除 Plandeck「{name}」？',
      switchToForm: '切换为表单编辑后，Markdown 中的修改将不会保存。是否继续？',
      switchToMd: '切换为 Markdown 编辑后，表单中的修改将不会保存。是否继续？',
    },
    fault: {
      name: '缺少卡片名称（name）',
      steps: '缺少执行步骤（workflow 至少包含 1 个步骤）',
      stepName: '第 {step} 个执行步骤缺少名称',
      separator: '；',
    },
    toast: {
      importSuccess: 'Plandeck「{name}」导入成功',
      importFailed: '导入失败：{message}',
      categoryTooLong: '类别名称不能超过 8 个汉字（约 16 个英文字母）',
      categoryAdded: '类别已添加',
      addFailed: '添加失败：{message}',
      categoryDeleted: '类别已删除',
      deleteFailed: '删除失败：{message}',
      saveOrderFailed: '保存分组顺序失败',
      deleteSuccess: 'Plandeck 已删除',
      gone: '这个 Plandeck 已被删除',
      replaced: '这个 Plandeck 已被替换',
      nameRequired: '请填写 Plandeck 名称',
      agentRequired: '请为 Plandeck 绑定一个 Agent',
      agentInvalid: '绑定的 Agent 不存在，请重新选择',
      workflowRequired: '执行工作流至少需要包含 1 个执行步骤',
      createSuccess: 'Plandeck 创建成功',
      createFailed: '创建失败：{message}',
      saveSuccess: 'Plandeck 保存成功',
      saveFailed: '保存失败：{message}',
      noMarkdown: '没有可导出的 Markdown 内容',
      exportSuccess: 'Markdown 导出成功',
      exportFailed: '导出失败：{message}',
      idCopied: 'Plandeck ID 已复制',
      copyFailed: '复制失败，请手动复制',
    },
  },
};
