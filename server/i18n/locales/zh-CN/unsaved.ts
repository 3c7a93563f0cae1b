/**
 * Asks in Chinese before unsaved edits are lost, under the same four keys as the en-US text.
 */
export default {
  title: '有未保存的更改',
  message: '当前修改尚未保存，离开后将丢失。',
  leave: '不保存并关闭',
  stay: '留在此处',
};
