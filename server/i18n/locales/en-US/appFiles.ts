/**
 * English texts for faults in the program files given as `runtimeFiles`; the limits of 500 files,
 * 2 MB and 20 MB are fixed words here, not parameters.
 */
export default {
  textMap: 'runtimeFiles must be an object of paths with their texts',
  tooManyTexts: 'runtimeFiles can hold 500 files at most',
  runtimePath: "the path of the program file isn't allowed: {path}",
  noText: 'the program file must be a text: {path}',
  textTooLarge: 'the program file is larger than 2 MB: {path}',
  textsTooLarge: 'the program files are larger than 20 MB together',
};
