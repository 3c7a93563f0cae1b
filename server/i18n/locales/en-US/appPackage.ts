/**
 * English texts for exporting an app as a package and importing one, from secrets found in it to a
 * restore that failed. `{{input.KEY}}` is meant to reach the reader with its braces: the dot keeps
 * it from counting as a placeholder in the catalogue test, and `t` would fill it only for a
 * parameter named `input.KEY`. `copySuffix` begins with a space because it follows a name
 * directly.
 */
export default {
  idTaken: 'This app is already here. Choose whether to replace it or to install a copy',
  recoveryFailed: 'The state before the import could not be restored: {reasons}. The backups are in {folder}',
  restartFailed: "{reason}. The programs of the app that was here don't start again: {error}",
  gate: "The app can't be exported yet: {faults}",
  secretsInRuntime:
    'The runtime declaration holds what looks like a secret, or an address with a password. Use {{input.KEY}} or credentialInput, and export again',
  manifestFaults: 'The manifest is not valid: {faults}',
  pathMissing: "What was to be packed isn't there: {path}",
  secretKind: 'Sensitive field',
  secretLabel: 'Secret {n} ({kind})',
  notBundled: 'Not bundled by the exporter; the importer must provide it',
  invalidDir: 'Invalid import directory',
  importExpired: 'Import data missing or expired. Please upload again',
  missingManifest: 'Invalid package format: missing manifest.json',
  invalidPackage: 'Not a valid mini app package',
  versionTooNew:
    'Package format version (v{found}) is newer than supported v{supported}; import may be incomplete',
  copySuffix: ' (Copy)',
};
