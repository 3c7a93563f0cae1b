/** What the desktop shell asks before its page goes with edits that nobody has saved. */
export default {
  title: 'Unsaved changes',
  message: 'Your changes have not been saved and will be lost if you leave.',
  leave: "Don't Save & Close",
  stay: 'Stay',
};
