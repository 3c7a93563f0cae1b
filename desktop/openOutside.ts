import { shell } from 'electron';

/** Opens an address with the program that the system has for it. */
export const openOutside = (address: string) =>
  shell.openExternal(address).catch(error => console.warn('[Shell] An address could not be opened:', error));
