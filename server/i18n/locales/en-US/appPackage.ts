export default {
  secretKind: 'Sensitive field',
  secretLabel: 'Secret {n} ({kind})',
  notBundled: 'Not bundled by the exporter; the importer must provide it',
  invalidDir: 'Invalid import directory',
  importExpired: 'Import data missing or expired. Please upload again',
  missingManifest: 'Invalid package format: missing manifest.json',
  invalidPackage: 'Not a valid mini app package',
  versionTooNew:
    'Package format version (v{found}) is newer than supported v{supported}; import may be incomplete',
  docCopySuffix: ' (Copy)',
};
