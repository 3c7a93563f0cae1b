/**
 * English texts for mail, grouped by area, so a key has three parts or more, as in
 * `mail.draft.head.from`. Under `outbox`, a message known not to have left may be sent again,
 * while an uncertain one waits until the user has looked; a text must not blur the two, or mail
 * could go out twice. The outbox texts in lower case, such as `stage`, are pieces of a longer
 * line, and those in `head` end with a space for the value that follows. `failed` and
 * `failedWithCode` are separate because an unfilled `{code}` would stay visible.
 */
export default {
  unavailable: 'Mail has not started yet',
  database: {
    noDataDir: 'The folder for mail must be an absolute path',
    tooNew: 'The mail database was written by a newer version of this program',
  },
  damaged: {
    database:
      'The mail database was damaged and has been set aside as {file}. Accounts, drafts and mails that wait to be sent were taken over as far as they could be read; the others come from the server again. Delete the file when nothing is missing.',
    key: 'The key to the mail passwords was damaged and has been set aside as {file}. Enter the password of each account again, and then delete the file.',
  },
  secret: {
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
    unknown: 'This can’t be done with mail',
    chooseMessages: 'Choose a message',
    otherAccount: 'The messages belong to another account',
    notDone:
      'The server has not done this yet. It is done as soon as the server can be reached; if it keeps failing, check the folders',
    refused: 'The server refuses to do this',
    noMessages: 'No message was chosen',
    notLocal: 'The message is in no folder any longer. Fetch mail first',
    notInSource: 'The message is no longer in that folder. Fetch mail first',
    noDestination: 'The folder it should go to does not exist',
    noTrash: 'The server has no trash, so nothing can be deleted safely',
  },
  sentFolder: {
    missing: 'The server does not say which folder holds sent mail',
    refused: 'The server refused to store the message in the Sent folder',
  },
  outbox: {
    notFound: 'There is no record of this message',
    noRecipient: 'Enter at least one recipient',
    changed: 'The message has changed meanwhile. Reload and try again',
    closing: 'Mail is closing. Try again later',
    sending: 'This message is being sent',
    blocked:
      'Nobody can tell yet whether this message has arrived, so it isn’t sent again. Look for it first',
    decideFirst: 'Find out first whether the message has arrived, then decide whether to send it again',
    notUncertain: 'What became of this message is known',
    unknownOutcome: 'Say whether the message was sent or not',
    notSent: 'You have found that the server did not take it; it can be sent again',
    interrupted: 'The program ended while this message was being sent. Look whether it has arrived',
    partlyRefused:
      'The server refused {count} of the recipients; the others get the message, and it isn’t sent again',
    uncertain: 'The message may have arrived, or not. It isn’t sent again until you have looked',
    noCopy: 'The message was sent, but its copy is not in the Sent folder yet. Fetch mail and look again',
    failed: 'SMTP sending failed',
    noConnection:
      'The message has not been sent: the mail server can’t be reached. Check the network, then send it again',
    brokeOff: 'The connection to the mail server ended while the message was being sent',
    refusedLogin:
      'the server refuses the user name or the password; check them in the settings of the account',
    tooLarge: 'the message is too large for the server',
    refused: 'refused: {people}',
    serverStatus: 'server status {responseCode}',
    stage: 'at {command}',
  },
  cutOff: {
    uncertain:
      'The program was closed while the mail “{subject}” to {people} was being sent. Nobody knows whether it has left, and it isn’t sent again by itself: look at Send activity in Mail.',
    failed:
      'The program was closed before the mail “{subject}” to {people} had left. It has not been sent; you can find it in Send activity in Mail.',
  },
  draft: {
    notFound: 'This draft does not exist',
    changed: 'The draft has been changed meanwhile',
    badMode: 'A draft is new, a reply, a reply to all or a forward',
    noOriginal: 'The message that this answers does not exist',
    notAttached: 'Not attached: {names}',
    wrote: 'On {date}, {time}, {name} wrote:',
    head: { from: 'From: ', date: 'Date: ', subject: 'Subject: ', to: 'To: ', cc: 'Cc: ' },
    tooManyRecipients: 'A line can hold 100 recipients at most',
    badAddress: 'This is no email address: {address}',
    noAddress: '(empty)',
    tooLong: 'The text of the draft is too long',
    badAttachmentCount: 'A message can carry 20 attachments at most',
    foreignAttachment: 'Attach an uploaded file, or an attachment of a received message',
    attachmentsTooLarge: 'The attachments of a message can have 50 MB together at most',
    uncertain: 'The message may have arrived, or not. Look at what was sent before you send it again',
    onItsWay:
      'This message is being sent. Its draft can’t be changed or deleted until it is known whether it has left',
    fateUnknown:
      'Nobody knows yet whether this message has left. Settle that in Send activity; then its draft can be changed or deleted',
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
    gone: 'The uploaded attachment is gone. Add it again',
  },
  search: {
    tooLong: 'Search for at most {count} words at once',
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
    noAccount: 'There is no such account. Those that are open to agents: {accounts}',
    noDraft: 'The draft does not belong to that account',
    disabled: 'The mailbox is switched off, so agents can’t send from it',
    closedForSending: 'This mailbox is not open to agents',
    closed: 'This mailbox is not open to agents',
    noFolder:
      'The folder does not exist in an account that is open to agents. mail_search without folder_id names the folders of each mail',
    noMessage:
      'The message does not exist in an account that is open to agents. mail_search tells the right ids',
    noAttachment: 'The attachment does not belong to that account. mail_read tells those of a message',
    nothingFound:
      'No match in the mail on this computer. Use fewer words, change the filters, or fetch mail first; the server may still hold more.',
    noAccounts: 'No enabled mail account is open to agents.',
  },
};
