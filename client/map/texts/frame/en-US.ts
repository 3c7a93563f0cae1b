/**
 * The English title of the map's frame, reached as map.title.
 */
export default {
  title: 'Business twin',
};
