/*
 * Holds the English texts of the Mini Apps pages as one nested object under the key apps, grouped
 * by where they appear: list, details, results, the app's own page and toasts. The texts for
 * import, export and the editor come from modules of their own and are hung in at the end. Code
 * reaches a text by its dotted path, such as apps.toast.runFailed, so renaming or moving a key
 * means changing each place that asks for it. The modules are bound as importTexts and exportTexts
 * because import and export are reserved words, though both may serve as property names.
 */
import editor from './editor/en-US.ts';
import exportTexts from './export/en-US.ts';
import importTexts from './import/en-US.ts';

/**
 * Names in braces are filled in by the caller and must match what it passes: useRuns gives msg to
 * startFailed, so an error saying timeout reads "Failed to start: timeout". A placeholder that is
 * renamed here alone would no longer receive its value, and one that is dropped would hide the
 * reason from the user. Words such as Running stand in more than one group, since each group is
 * looked up by its own path; changing one leaves the others as they are. The page texts use double
 * quotes where they contain an apostrophe.
 */
export default {
  apps: {
    list: {
      title: 'Mini Apps',
      subtitle: 'Create, import, and run your Mini Apps',
      import: 'Import Mini App',
      create: 'New Mini App',
      parsing: 'Parsing...',
      refresh: 'Refresh',
      empty: 'No Mini Apps yet',
      emptyHint: 'Start from scratch or import an existing .vnxapp package',
      emptyCreate: 'Create your first Mini App',
      emptyImport: 'Import .vnxapp package',
      emptyWorkflowHint: 'You can also publish an existing workflow as a Mini App',
    },
    detail: {
      back: 'Back to Mini Apps',
      export: 'Export',
      delete: 'Delete',
      deleteConfirm:
        'Delete Mini App "{title}"? Its workflow copies will be deleted too, and run history cannot be recovered.',
      dataStays: 'Its data stays in its folder: whoever installs the app again can go on with it.',
      schedulePaused: 'Schedule paused · click to resume',
      scheduleRunning: 'Schedule active · click to pause',
      selectPlaceholder: 'Please select',
      noInputHint: 'This app needs no input; just confirm to run',
      noWorkflowConfigured:
        'No workflow is attached. You can keep using this app as a UI or add a workflow in Compose.',
      configureWorkflow: 'Configure workflow',
      runningButton: 'Running…',
      startRun: 'Run',
    },
    runs: { title: 'Run History', empty: 'No runs yet', unnamed: 'Unnamed run' },
    status: {
      running: 'Running',
      completed: 'Completed',
      failed: 'Failed',
      cancelled: 'Cancelled',
      unfinished: 'Unfinished',
    },
    result: {
      placeholderLine1: 'Fill in the inputs on the left and run',
      placeholderLine2: 'or select a run record to view its result',
      running: 'Running',
      completed: 'Run completed',
      cancelled: 'Run cancelled',
      failed: 'Run failed',
      step: 'Step {current}/{total}',
      cancelRun: 'Cancel run',
      copyResult: 'Copy result',
      noTextOutput: 'This workflow completed (its output was external actions; no text output)',
    },
    container: {
      tookKeyboard:
        'The page of this app keeps taking the keyboard away from what you write. It is hidden until you want to use it.',
      goOn: 'Show the page',
      pageLeft:
        "The page of this app led to another website. That wasn't opened: in the place of the page, it could have done all that this app may do.",
      loadFailed: 'Failed to load the app UI',
      runtimeFailed: 'Failed to start the local service',
      runtimeStopped: 'The local service is stopped. Restore the required permissions, then restart it.',
      runtimeUnasked:
        'The local service is stopped, as you chose when you imported the app. Once started, it can do on this computer whatever you can do.',
      networkPermissionRequired:
        'Network access is not allowed for this app. Enable it in App permissions; the page will resume automatically.',
      runtimeDraft: 'The managed service starts and is verified after saving; drafts never spawn processes.',
      auxiliaryRuntimeFailed: 'The auxiliary local process is unavailable; this web page remains usable',
      permTitle: 'App requests permissions',
      permAllow: 'Allow',
      permissionSettings: 'App permissions',
      permissionSettingsHint:
        'The app workspace is read-write by default. Every other capability requires an author declaration. Changes apply immediately.',
      generalPermissions: 'Core capabilities',
      filePermissions: 'File access',
      externalResources: 'External resources',
      externalResourcesHint:
        'An external resource requires a declaration, a grant, and a valid binding. Manage declarations and bindings in the editor. Grants persist until you revoke each resource.',
      externalGrant: 'Allow external resource {id}',
      externalBindFirst: 'Bind this resource in the editor first',
      workspace: 'App workspace',
      declared: 'Declared',
      undeclared: 'Declaration removed',
      bound: 'Bound',
      unbound: 'Not bound',
      webSettingsHint:
        'Only for this Mini App. Undeclared permissions are always denied. Device access is still managed by the OS.',
      webSettingsSaved: 'Saved',
      webPermTitle: 'Mini App requests a web permission',
      webPermDenied: 'Web permission not granted: {permission}',
      localConfirmTitle: 'Confirm this local action',
      local_localDirectory:
        'Allow this app to restore the previously selected directory for this page session?',
      local_clipboardImageRead: 'Allow this app to read the current image from the system clipboard?',
      local_clipboardImageWrite:
        'Allow this app to replace the current system clipboard image with its PNG image?',
      pageSilent:
        "The page doesn't answer. It has to load /vnxapp-sdk.js, by which the workbench looks at what is on it.",
      desktopOnly: 'The page of this app opens in the desktop application only.',
      inUse:
        'The user is working in the Mini App "{title}". Ask them to go back to the list of Mini Apps first.',
    },
    toast: {
      loadFailed: 'Failed to load Mini Apps: {msg}',
      startFailed: 'Failed to start: {msg}',
      runFailed: 'Run failed',
      cancelSent: 'Cancellation sent',
      cancelFailed: 'Failed to cancel: {msg}',
      copied: 'Result copied',
      copyFailed: 'Copy failed',
      schedulePaused: 'Schedule paused',
      scheduleResumed: 'Schedule resumed',
      opFailed: 'Operation failed: {msg}',
      scanFailed: 'Dependency scan failed: {msg}',
      exported: 'Exported {filename}',
      exportFailed: 'Export failed: {msg}',
      parseFailed: 'Failed to parse the import package: {msg}',
      imported: 'Mini App imported',
      overwritten: 'Mini App overwritten and updated',
      importFailed: 'Import failed: {msg}',
      deleted: 'Mini App deleted',
      deleteFailed: 'Delete failed: {msg}',
    },
    import: importTexts,
    export: exportTexts,
    editor,
  },
};
