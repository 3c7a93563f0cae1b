export default {
  refused:
    'The company has not accepted a change of yours in “{business}” ({code}). Your later changes there wait until you have decided what becomes of it: open the business on the map.',
  notConfigured: 'This workbench belongs to no company yet',
  noAnswer: 'The answer did not come from the company server. Does the network ask for a login?',
  noFile: 'The company server did not name a file',
};
