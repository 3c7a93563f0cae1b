/**
 * English text for a node's panel, nested as map.node.
 */
export default {
  close: 'Close',
};
