/** Takes over the colours of the workbench. */
export function applyTheme(theme: Record<string, string> = {}): void {
  const { style } = document.documentElement;
  for (const [name, colour] of Object.entries(theme)) {
    if (colour) style.setProperty(`--t-${name}`, colour);
  }
  // Lists that open and scroll bars are drawn by the browser.
  style.colorScheme = isDark(getComputedStyle(document.body).backgroundColor) ? 'dark' : 'light';
}

function isDark(colour: string): boolean {
  const [red = 255, green = 255, blue = 255] = (colour.match(/[\d.]+/g) ?? []).map(Number);
  return red * 0.3 + green * 0.59 + blue * 0.11 < 128;
}
