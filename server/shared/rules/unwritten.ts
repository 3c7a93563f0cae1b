/** What stands in the file of an agent where nobody has written anything yet. */
export const UNWRITTEN = { backstory: '(暂无背景设定)', experience: '(暂无经验积累)' };
