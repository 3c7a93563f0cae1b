/**
 * Holds the texts of the page in two languages and hands them out by key. `speak` sets the locale
 * that each later call of `t` reads, so it has to run before texts are drawn: those already on the
 * page don't change.
 */
const STR = {
  'zh-CN': {
    send: '发送',
    inputPlaceholder: '输入消息…',
    thinking: '思考中',
    loadFailed: '界面加载失败',
    noSchema: '此应用没有界面声明',
    run: '运行',
    running: '运行中…',
    completed: '已完成',
    failed: '失败',
    cancelled: '已取消',
    idle: '尚未运行',
    noWorkflow: '尚未配置工作流',
    stepOf: '第 {c}/{t} 步',
    noPermission: '未授权联网',
    upload: '上传',
    up: '返回上级',
    emptyDir: '空目录',
    selectPlaceholder: '请选择',
    submit: '提交',
    customFailed: '自定义组件加载失败',
    emptyCanvas: '从右侧拖入组件，开始编排页面',
    dragToReorder: '拖动排序',
  },
  en: {
    send: 'Send',
    inputPlaceholder: 'Type a message…',
    thinking: 'Thinking',
    loadFailed: 'Failed to load UI',
    noSchema: 'This app has no UI schema',
    run: 'Run',
    running: 'Running…',
    completed: 'Completed',
    failed: 'Failed',
    cancelled: 'Cancelled',
    idle: 'Not run yet',
    noWorkflow: 'No workflow attached',
    stepOf: 'Step {c}/{t}',
    noPermission: 'Network not granted',
    upload: 'Upload',
    up: 'Up',
    emptyDir: 'Empty directory',
    selectPlaceholder: 'Select…',
    submit: 'Submit',
    customFailed: 'Failed to load custom component',
    emptyCanvas: 'Drag components here to start composing',
    dragToReorder: 'Drag to reorder',
  },
};

let locale: keyof typeof STR = 'zh-CN';

/** Chinese for all languages that the page doesn't speak. */
export function speak(language: unknown): void {
  // Takes `en` and `EN-us` but not `eng`; a missing language becomes the word `undefined` and ends
  // in Chinese.
  locale = /^en\b/i.test(String(language)) ? 'en' : 'zh-CN';
  document.documentElement.lang = locale;
}

/** A text in the language of the page; an unknown key stands for itself, as its own components may ask for any. */
export function t(key: string, values: Record<string, unknown> = {}): string {
  const texts: Record<string, string> = STR[locale];
  // `hasOwn` lets a key such as `constructor` stand for itself instead of finding an inherited
  // member.
  const text = Object.hasOwn(texts, key) ? texts[key]! : key;
  // Each value fills the first place with its name: `stepOf` with `c` 2 and `t` 5 gives `Step
  // 2/5`. The function keeps signs like `$&` in a value as they are.
  return Object.entries(values).reduce(
    (filled, [name, value]) => filled.replace(`{${name}}`, () => String(value)),
    text,
  );
}
