/** The colour that an app's author has chosen. Nothing else gets into a style: that could load an address. */
export const colourOf = (themeColor: string): string | undefined =>
  /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(themeColor) ? themeColor : undefined;

/** Large letters need this contrast to be read. */
const LEAST_CONTRAST = 3;

/** White or black, for letters on a colour: `#rgb`, `#rrggbb` or `hsl(90, 55%, 52%)`. White, unless it can't be read. */
export function inkOn(colour: string): '#fff' | '#000' {
  const [red, green, blue] = channelsOf(colour).map(value =>
    value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  ) as [number, number, number];
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  return 1.05 / (luminance + 0.05) >= LEAST_CONTRAST ? '#fff' : '#000';
}

/** Red, green and blue, each from 0 to 1. */
function channelsOf(colour: string): number[] {
  const hsl = /^hsl\((\d+), (\d+)%, (\d+)%\)$/.exec(colour)?.slice(1).map(Number);
  if (hsl) {
    const [hue = 0, saturation = 0, lightness = 0] = hsl;
    const light = lightness / 100;
    const spread = (saturation / 100) * Math.min(light, 1 - light);
    return [0, 8, 4].map(from => {
      const at = (from + hue / 30) % 12;
      return light - spread * Math.max(-1, Math.min(at - 3, 9 - at, 1));
    });
  }
  const digits = colour.slice(1);
  const size = digits.length < 6 ? 1 : 2;
  return [0, 1, 2].map(at => {
    const digit = digits.slice(at * size, (at + 1) * size);
    return Number.parseInt(size === 1 ? digit + digit : digit, 16) / 255;
  });
}
