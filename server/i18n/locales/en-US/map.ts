export default {
  rowsLeft:
    'The work was broken off: in the table “{table}”, {count} row(s) are still at “{state}”, and nobody is working on them. Move them back to have them worked on again.',
};
