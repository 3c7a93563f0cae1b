/**
 * Holds the English wording of the Plandeck screens as a tree that is addressed by dotted path, so
 * translate('plandeck.toast.importSuccess', { name: 'Beta' }) reads 'Plandeck "Beta" imported'.
 * Keys and the names in braces are shared with the Chinese tree: rename or add one in both, and in
 * the calls that use it. Labels such as 'ID: ' end in a space because a value follows them. The
 * sample card is a template literal, so its lines start at the left margin; indenting them would
 * put the spaces into the text that users see.
 */
export default {
  plandeck: {
    header: { title: 'Plandecks', subtitle: 'Standardized execution playbooks for Agents' },
    actions: {
      createPlandeck: 'New Plandeck',
      import: 'Import Plandeck',
      importing: 'Importing...',
      addCategory: '+ Add Category',
      formMode: 'Form Editor',
      modify: 'Edit',
      export: 'Export',
      addStep: 'Add Step',
    },
    search: { placeholder: 'Search templates...' },
    categories: {
      label: 'Categories',
      all: 'All',
      namePlaceholder: 'Category name',
      confirm: 'Add this category',
      dragToOrder: 'Drag to reorder',
    },
    sort: {
      createdAt: 'Created',
      updatedAt: 'Last Modified',
      name: 'Plandeck Name',
      category: 'Category',
      uncategorized: 'Uncategorized',
    },
    list: {
      loading: 'Loading...',
      empty: 'No Plandeck templates',
      emptyHint: 'Click "New Plandeck" to create your first template',
      sortBy: 'Sort by',
      total: '{count} total',
      noDescription: 'No description',
      resources: '{count} resource(s)',
      steps: '{count} step(s)',
      uncategorized: 'Uncategorized',
      general: 'General',
      ungrouped: 'Ungrouped',
    },
    detail: {
      copyId: 'Copy Plandeck ID',
      idLabel: 'ID: ',
      categoryLabel: 'Category: ',
      agentLabel: 'Agent: ',
      tags: 'Tags',
      resources: 'Resources',
      workflow: 'Workflow',
      conventions: 'Conventions',
      inputConventions: 'Input',
      outputConventions: 'Output',
      errorHandling: 'Error handling',
      stepAction: 'Action: ',
      stepTool: 'Tool: ',
      stepInput: 'Input: ',
      stepOutput: 'Output: ',
      stepCheckpoint: 'Checkpoint: ',
    },
    form: {
      name: 'Name',
      description: 'Description',
      category: 'Category',
      agent: 'Bound Agent',
      selectCategory: '-- Select category --',
      selectAgent: '-- Select Agent --',
      tags: 'Tags',
      tagPlaceholder: 'Enter a tag',
      resources: 'Resources',
      resourcePlaceholder: 'Enter the name of a resource',
      workflow: 'Workflow',
      stepNamePlaceholder: 'Step name',
      stepDescPlaceholder: 'Step description',
      inputHint: 'Input conventions (one key: value per line, blank line between groups)',
      outputHint: 'Output conventions (one key: value per line, blank line between groups)',
      errorHint: 'Error handling (one key: value per line, blank line between groups)',
    },
    create: {
      title: 'New Plandeck',
      subtitle: 'Create a standardized execution template',
      basicInfo: 'Basics',
      required: ' (required)',
      workflowRequired: ' (required, at least 1 step)',
      namePlaceholder: 'e.g. PD-001-daily-report',
      descPlaceholder: 'What this Plandeck gets done',
      stepName: 'Step name',
      stepDesc: 'Step description',
      stepDescPlaceholder: 'What to do in this step, and when it is done',
      inputPlaceholder: 'period: last calendar week\ncurrency: EUR\n\nfile: the sales export',
      outputPlaceholder: 'format: a report of one page',
      errorPlaceholder: 'missing file: stop and say which one',
    },
    mdEditor: {
      placeholder: `---
name: Sample Plandeck
category: general
tags: sample, weekly
---

# Sample Plandeck

Sums up the sales of last week.

## Resource Dependencies
- Sales export
- Report template

## Execution Workflow
1. **Read the data**: Open the export of last week
2. **Write the report**: Follow the template

## Execution Conventions

### Input
- **Period**: Last calendar week

### Output
- **Format**: Markdown

### Error Handling
- **Missing file**: Stop and say which one`,
    },
    confirm: {
      replaceExists: 'A Plandeck with ID "{id}" already exists. Replace it?',
      setAgentAfterImport: 'Plandeck imported. Set the executing Agent for this card now?',
      deleteCategory: 'Delete category "{name}"?',
      deletePlandeck: 'Delete Plandeck "{name}"?',
      switchToForm: 'Switching to Form Editor will discard Markdown changes. Continue?',
      switchToMd: 'Switching to Markdown editing will discard form changes. Continue?',
    },
    fault: {
      name: 'the name is missing',
      steps: 'there is no step; at least 1 is needed',
      stepName: 'step {step} has no name',
      separator: '; ',
    },
    toast: {
      importSuccess: 'Plandeck "{name}" imported',
      importFailed: 'Import failed: {message}',
      categoryTooLong: 'Category name must be at most 8 Chinese characters (about 16 letters)',
      categoryAdded: 'Category added',
      addFailed: 'Add failed: {message}',
      categoryDeleted: 'Category deleted',
      deleteFailed: 'Delete failed: {message}',
      saveOrderFailed: 'Failed to save category order',
      deleteSuccess: 'Plandeck deleted',
      gone: 'This Plandeck was deleted',
      replaced: 'This Plandeck was replaced',
      nameRequired: 'Please enter the Plandeck name',
      agentRequired: 'Please bind an Agent to the Plandeck',
      agentInvalid: 'The bound Agent does not exist. Please select again',
      workflowRequired: 'The workflow must contain at least 1 step',
      createSuccess: 'Plandeck created',
      createFailed: 'Create failed: {message}',
      saveSuccess: 'Plandeck saved',
      saveFailed: 'Save failed: {message}',
      noMarkdown: 'No Markdown content to export',
      exportSuccess: 'Markdown exported',
      exportFailed: 'Export failed: {message}',
      idCopied: 'Plandeck ID copied',
      copyFailed: 'Copy failed. Please copy manually',
    },
  },
};
