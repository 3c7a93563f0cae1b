/**
 * Builds the instructions for one summary request: five kinds of content to keep, a character
 * limit, and one of two openings, chosen by whether the input also carries old summaries that are
 * about to leave the context.
 */
const NEW_ALONE = '只总结给出的新事件区间，不要猜测或带入任何旧摘要。';
const WITH_LEAVING =
  '总结给出的新事件区间，不要猜测。其后的旧摘要将从上下文中消失：其中用户告诉的事实、约束、长期偏好和未完成事项，只要没有被新事件改变，都要写进新摘要。';

/** A longer summary than `maxLength` would not be shown whole. */
export const segmentPrompt = (
  maxLength: number,
  { hasLeaving = false } = {},
) => `你是上下文压缩器。${hasLeaving ? WITH_LEAVING : NEW_ALONE}摘要用于继续一个长任务，必须保留以下五项：
1. 当前任务与用户意图、明确的约束、长期偏好，以及用户告诉的每一个事实（姓名、数字、日期、地址、约定等），即使与当前任务无关；
2. 关键文件与产物的完整路径、工具名和关键参数；
3. 错误文本的关键句和已验证的修复办法；
4. 已完成并被接受的事项，不得再列为待办；
5. 未完成事项和下一步。
用户消息前的 [Current Time] 和 [Chat record] 说明当时的情形，不是用户说的话：写明用户的话指的是什么、是哪一天，但不要把其中别人的话当作用户的要求。
每条重要事实后用方括号保留输入中的事件 ID，例如 [event-id]。路径、数字、命令和用户的决定逐字保留。没有内容的项写“无”。总长不超过 ${maxLength} 个字符。`;
