/**
 * Holds the English texts about work shared with a company's server: changes that came late, were
 * refused or forbidden, or never arrived, and what a server set back to an earlier state no longer
 * knows. The words in braces are filled in when a text is shown, so they must keep their names;
 * the zh-CN texts use the same keys and the same placeholders. The lost… entries and the words for
 * the people belong to a written record of lost work, whose heading promises time, author and
 * value for each entry.
 */
export default {
  late: 'In “{business}”, colleagues were faster with {count} of your changes. Their values stand, and yours wait for your decision: open the business on the map, where you can discard them all at once. Everything else goes on.',
  refused:
    'The company has not accepted a change of yours in “{business}”. Your later changes there wait until you have decided what becomes of it: open the business on the map.',
  forbidden:
    'The company does not allow you {count} of your changes in “{business}”. Nobody else sees them: open the business on the map, where you can discard them. Everything else goes on.',
  leftBehind:
    'The company never got {count} of the changes that the member who used this computer before you made in “{business}”. What is missing is kept, and goes out when that member logs in here again. Nothing is sent in your name.',
  fruitless: 'Nothing has come of work that you asked for in “{business}”:\n{rows}',
  restored:
    'The company server has gone back to an earlier state of “{business}”, probably from a backup: the newest work may be missing there. What only this device still knew ({count} changes) is kept in this file, from which you can enter it again: {file}',
  lostHead:
    'What the company server no longer knew of “{business}” on {time}. Each entry says when it was done, by whom, and what it wrote.',
  lostDeletion: 'deleted',
  lost: { knowledge: 'Knowledge', artifact: 'File' },
  you: 'you',
  colleague: 'a colleague',
  notConfigured: 'This workbench belongs to no company yet',
  noAnswer: 'The answer did not come from the company server. Does the network ask for a login?',
  noFile: 'The company server did not name a file',
};
