/** Only such addresses go to the system's browser: others could start any program that has registered itself. */
export const isWebAddress = (address: string): boolean =>
  /^https?:$/.test(URL.parse(address)?.protocol ?? '');

/** Whether an address leads to another place of the workbench, which its window then shows. */
export const isAtHome = (address: string, workbench: string): boolean =>
  URL.parse(address)?.origin === new URL(workbench).origin;
