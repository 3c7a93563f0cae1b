/** What keeps the workbench from starting, and what the user can do about it. */
export default {
  failed: '{title} could not start',
  backendEnded: 'The backend has ended by itself, and the application closes.',
  portInUse: '{reason}. End what uses this port, or choose another one with PORT.',
  noPort: 'PORT names no port: it has to be a number from 1 to 65535.',
  diskFull: 'The disk is full. Free some space and start again.',
  damagedDatabase:
    'The database is damaged ({reason}). Put a saved copy in its place, or move it away to begin a new one.',
  closedFolder:
    "The data folder can't be written to ({reason}). Look at its rights and at the free space, or name another one in VANTREL_DATA_DIR.",
  isOpen: 'The workbench is already open. Close it first, then start the application again.',
  isOpenAt: 'The workbench is already open at {address}. Close it first, then start the application again.',
};
