/**
 * English texts for faults in how an app is declared: its bindings to outside resources, its page
 * and its runtime files, with `{id}` or `{path}` naming the culprit.
 */
export default {
  bindingsObject: 'runtimeBindings must be an object',
  binding: "the outside resource can't be connected: {id}",
  projectBinding: 'an outside project needs an absolute path: {id}',
  apiBinding: 'an outside API needs an http(s) URL: {id}',
  noEntry: 'The page is missing: {path} (put what was built into the folder of the app first)',
  filesWithoutRuntime: 'runtimeFiles need a runtime',
};
