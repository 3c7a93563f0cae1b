/**
 * The Chinese title of the map's frame, under the same key.
 */
export default {
  title: '业务孪生',
};
