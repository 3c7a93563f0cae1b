interface Place {
  jobId: string;
  /** The position of the step, counted from 1; a job without steps has none. */
  position?: number;
  executionId: string | null;
}

/** How a reply shows that it ends this step of this run. */
export function completionMarker({ jobId, position, executionId }: Place): string {
  const step = position ? ` step-${position}` : '';
  const execution = executionId ? ` execution-${executionId}` : '';
  return `[WORKFLOW job-${jobId}${step}${execution}]`;
}

export function stepEndingRules(marker: string, isReview: boolean): string {
  const review = `此步骤为审核节点，请在 message 中给出审核意见后，额外添加一行表明审核结果：

${marker}
status: complete
review: 通过
message: （审核意见）

如果审核不通过，请回复：

${marker}
status: complete
review: 驳回
message: （不通过原因及修改建议）

`;
  return `
---

【重要】无论你是否使用了工具，回复的最后必须包含以下工作流完成标记，否则系统无法推进到下一步：

${completeExample(marker)}${isReview ? review : ''}${errorExample(marker)}

再次提醒：回复末尾必须包含 ${marker} 标记。`;
}

export function jobEndingRules(marker: string): string {
  return `
---

完成后请按以下格式回复：

${completeExample(marker)}${errorExample(marker)}`;
}

const completeExample = (marker: string) => `${marker}
status: complete
message: （简要说明完成情况）

`;

const errorExample = (marker: string) => `如果出错，请回复：

${marker}
status: error
message: （错误说明）`;
