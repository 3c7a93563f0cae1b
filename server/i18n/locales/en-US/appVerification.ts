/**
 * English texts for the outcome of checking an app. They keep apart what failed, what wasn't
 * checked this time and what the app doesn't need: `notStarted` is no verdict on the programs,
 * while `noPrograms` says that there are none to start.
 */
export default {
  savedWell: 'The settings, the page and the programs are complete',
  savedBadly: 'What is saved has faults',
  notStarted: "The programs weren't started this time",
  noPrograms: 'The app needs no programs',
  pageNotSeen: "The page wasn't looked at this time",
  noPage: 'The app has no page of its own',
  noChecksRun: 'No checks were run this time',
  notImported: "It wasn't imported into a clean place this time",
  canPack: 'A package can be made of it; whether it works is another question',
  cannotPack: 'Programs or what they need are missing',
  onlyStatic: 'Only what is saved was checked',
};
