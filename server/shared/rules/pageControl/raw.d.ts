/** The text of a script, as bundlers hand it out. */
declare module '*.js?raw' {
  const text: string;
  export default text;
}
