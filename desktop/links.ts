/** Only such addresses go to the system's browser: others could start any program that has registered itself. */
export const isWebAddress = (address: string): boolean =>
  /^https?:$/.test(URL.parse(address)?.protocol ?? '');

/** What a website or an app in the window may hand to other programs, for the same reason. */
export const isContact = (address = ''): boolean => /^(mailto|tel):/i.test(address);

/** Whether an address leads to another place of the workbench, which its window then shows. */
export const isAtHome = (address: string, workbench: string): boolean =>
  URL.parse(address)?.origin === new URL(workbench).origin;
