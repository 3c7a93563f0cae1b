/**
 * English text that is spread last into table, so its keys win.
 */
export default {
  retry: 'Retry',
};
