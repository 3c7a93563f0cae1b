/** The colour that an app's author has chosen. Nothing else gets into a style: that could load an address. */
export const colourOf = (themeColor: string): string | undefined =>
  /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(themeColor) ? themeColor : undefined;
