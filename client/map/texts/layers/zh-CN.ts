/**
 * Chinese labels for adding references, with the same keys as in English.
 */
export default {
  addKbRef: '引用文档',
  addLibraryRef: '引用图谱',
};
