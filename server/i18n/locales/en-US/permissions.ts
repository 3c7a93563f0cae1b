/**
 * English texts for faults in declared permissions, written without a subject so that they can
 * follow the name of the faulty entry; only `path` and `access` name their field themselves.
 */
export default {
  object: 'must be an object',
  list: 'must be a list',
  flag: 'must be true or false',
  noPath: 'has no path',
  path: 'path must be "workspace", an absolute path, or begin with ~, and is "{path}"',
  access: 'access must be read | read-write',
  agents: 'must be "*" or a list of ids of agents',
  external: 'must be a list of ids of outside resources',
};
