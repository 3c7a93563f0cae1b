/**
 * The condition that a message, given by its name in the statement, belongs among the user's mail: it doesn't lie in
 * junk, trash or drafts alone. A folder of all mail repeats what others hold, drafts included. A message on its way
 * between folders has no place for a moment.
 */
export const isAmongMail = (message: string): string => `(
  SELECT coalesce(max(f.special_use IN ('\\Junk', '\\Trash', '\\Drafts')), 0) = 0
    OR max(f.special_use IS NULL OR f.special_use NOT IN ('\\Junk', '\\Trash', '\\Drafts', '\\All')) = 1
  FROM mail_places p JOIN mail_folders f ON f.id = p.folder_id WHERE p.message_id = ${message}.id
)`;
