export default {
  unavailable: 'Mail has not started yet',
  database: {
    noDataDir: 'The folder for mail must be an absolute path',
    tooNew: 'The mail database was written by a newer version of this program',
  },
  secret: {
    badKey: 'The key that protects mail passwords is damaged',
    badAccountId: 'This is no mail account',
    empty: 'The mail password is empty',
    unreadable: 'The stored mail password can’t be read; enter it again',
    invalid: 'The stored mail password is damaged; enter it again',
    missing: 'No password is stored for this mailbox. Edit the account and enter it',
  },
  proxy: {
    timeout: 'The system did not say in time which proxy to use',
    unavailable: 'The system can’t be asked which proxy to use',
    closed: 'Mail is closing',
  },
  account: {
    notFound: 'This mail account does not exist',
    badAddress: 'Enter a valid email address',
    onlyPassword: 'Mail accounts log in with a password or an app password only',
    badSecurity: 'Choose TLS, STARTTLS or no encryption for IMAP',
    badHost: 'Enter only the name of the server, without an address or a port',
    badPort: 'The port of a server is a number from 1 to 65535',
    passwordNeeded: 'A new account needs a password or an app password',
    passwordNeededAgain: 'Enter the password or app password',
    exists: 'This mailbox has been added already',
  },
  connection: {
    refusedLogin: '{protocol}: the login was refused. Check the user name and the password or app password',
    unknownHost: '{protocol}: the server was not found ({code}). Check its name and the network',
    badCertificate:
      '{protocol}: the server’s certificate is not trusted. Check the server and the TLS settings',
    timeout: '{protocol}: no answer in time ({code}). Check the network, the proxy, the server and the port',
    failed:
      '{protocol}: no connection. Check the server, the port, the TLS settings, the proxy and the network',
    failedWithCode:
      '{protocol}: no connection ({code}). Check the server, the port, the TLS settings, the proxy and the network',
  },
  sync: {
    refusedLogin: 'The mailbox refused the login. Check the password or app password',
    failed: 'Mail could not be fetched. Check the network and the server settings',
    failedWithCode: 'Mail could not be fetched ({code})',
  },
  action: {
    noMessages: 'No message was chosen',
    unknownType: 'This can’t be done with mail',
    notLocal: 'The message is in no folder any longer. Fetch mail first',
    notInSource: 'The message is no longer in that folder. Fetch mail first',
    noDestination: 'The folder it should go to does not exist',
    noTrash: 'The server has no trash, so nothing can be deleted safely',
  },
  sentFolder: {
    missing: 'The server does not say which folder holds sent mail',
    refused: 'The server refused to store the message in the Sent folder',
  },
  thread: {
    notFound: 'This conversation does not exist',
    noSubject: '(no subject)',
    badCursor: 'This is no place in the list of mail',
  },
  message: {
    notInAccount: 'This message does not exist in that account',
    badRemoteContent: 'Say whether images may be loaded',
  },
  attachment: {
    badId: 'This is no attachment',
    notCached: 'The attachment is not on this computer, or was too large to be kept',
    outside: 'The attachment lies outside the folder of attachments',
  },
  upload: {
    empty: 'The attachment is empty',
    tooLarge: 'An attachment may have 25 MB at most',
    badForm: 'The attachment could not be uploaded',
    badId: 'This is no uploaded attachment',
  },
  search: {
    openQuote: 'A quotation mark in the search is not closed',
    unknownOperator: 'There is no search for {operator}:',
    noValue: '{operator}: needs a value',
    badHas: 'has: takes only attachment',
    badIs: 'is: takes only read, unread or starred',
    badIn: 'There is no folder in:{value}',
    badDate: 'No valid date: {value}. Write it as YYYY-MM-DD',
    twoFolders: 'A search can look into one folder only',
    folderTwice: 'Choose a folder or write in:, not both',
    folderAndUse: 'folderId and specialUse can’t be used together',
    badUse: 'There is no such kind of mail folder',
  },
  agent: {
    closed: 'This mailbox is not open to agents',
    noFolder: 'The folder does not exist in an account that is open to agents',
    noMessage: 'The message does not exist in an account that is open to agents',
    noAttachment: 'The attachment does not belong to that account',
    nothingFound:
      'No match in the mail on this computer. Use fewer words, change the filters, or fetch mail first; the server may still hold more.',
    noAccounts: 'No enabled mail account is open to agents.',
  },
};
