/**
 * English labels for adding references, spread into table over its own keys.
 */
export default {
  addKbRef: 'Reference doc',
  addLibraryRef: 'Reference library',
};
