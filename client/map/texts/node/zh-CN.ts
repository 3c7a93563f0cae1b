/**
 * Chinese text for a node's panel, reached as map.node.close.
 */
export default {
  close: '关闭',
};
