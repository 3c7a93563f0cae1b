/**
 * Builds the schema that createLibrary writes when none is given and getLibrary shows when
 * schema.json can't be read. Its index rules list the same fields that are marked keyword or
 * semantic above them.
 */
const field = (name: string, type: string, required: boolean, index: string) => ({
  name,
  type,
  required,
  index,
});

/** What a library's schema says until somebody writes another. */
export const DEFAULT_SCHEMA = {
  version: '1.0',
  fields: [
    field('id', 'string', true, 'keyword'),
    field('title', 'string', false, 'semantic'),
    field('content', 'string', false, 'semantic'),
    field('source_path', 'string', true, 'none'),
    field('batch_id', 'string', true, 'keyword'),
  ],
  index_rules: {
    keyword_fields: ['id', 'batch_id'],
    semantic_fields: ['title', 'content'],
    primary_key: 'id',
  },
};
