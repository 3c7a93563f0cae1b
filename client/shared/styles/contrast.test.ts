import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

type Colour = number[];

const css = readFileSync(new URL('./tokens.css', import.meta.url), 'utf8').replace(/\/\*[\s\S]*?\*\//g, '');
const blocks = [...css.matchAll(/(:root[^{},]*)\{([^{}]*)\}/g)].map(([, selector = '', body = '']) => ({
  theme: /data-theme="(\w+)"/.exec(selector)?.[1],
  accent: /data-accent="(\w+)"/.exec(selector)?.[1],
  values: Object.fromEntries(
    [...body.matchAll(/--([ca]-[\w-]+):\s*([\d. ]+);/g)].map(([, name, value = '']) => [
      name,
      value.trim().split(' ').map(Number),
    ]),
  ),
}));

const TEXTS = ['text-primary', 'text-secondary', 'text-muted', 'accent-text'];
const STATES = ['success', 'warning', 'danger', 'info', 'purple'];
const looks = ['light', 'dark'].flatMap(theme =>
  [undefined, 'blue', 'teal', 'green', 'purple', 'rose', 'orange'].map(accent => ({ theme, accent })),
);

test.each(looks)('every text can be read on its ground: $theme $accent', ({ theme, accent }) => {
  const tokens = Object.assign(
    {},
    ...blocks
      .filter(block => (!block.theme || block.theme === theme) && (!block.accent || block.accent === accent))
      .map(block => block.values),
  ) as Record<string, Colour>;
  const colour = (name: string): Colour => tokens[`c-${name}`] ?? expect.fail(`no colour ${name}`);
  const strength = (name: string): number => tokens[`a-${name}`]?.[0] ?? expect.fail(`no strength ${name}`);
  const weak: string[] = [];
  const check = (text: Colour, ground: Colour, what: string, least = 4.5) => {
    const found = contrast(text, ground);
    if (found < least) weak.push(`${what}: ${found.toFixed(2)}`);
  };

  for (const name of ['bg', 'surface', 'overlay', 'surface-raised']) {
    const ground = colour(name);
    const picked = over(colour('accent'), ground, strength('tint'));
    for (const text of TEXTS) {
      check(colour(text), ground, `${text} on ${name}`);
      if (name === 'surface-raised') continue;
      check(colour(text), over(colour('ink'), ground, strength('fill')), `${text} on a fill on ${name}`);
      check(colour(text), picked, `${text} on a selected item on ${name}`);
    }
    for (const state of STATES) {
      const text = colour(`${state}-text`);
      check(text, ground, `${state}-text on ${name}`);
      if (name === 'surface-raised') continue;
      check(text, over(colour(state), ground, strength('status')), `${state}-text on its tint on ${name}`);
    }
  }
  const filled = ['accent', 'accent-hover', 'danger', 'danger-hover'];
  for (const name of [...filled, ...Array.from({ length: 8 }, (_, at) => `avatar-${at + 1}`)]) {
    check([255, 255, 255], colour(name), `white on ${name}`);
  }
  check(colour('border-strong'), colour('surface'), 'the edge of a check box', 3);
  expect(weak).toEqual([]);
});

function over(top: Colour, ground: Colour, strength: number): Colour {
  return top.map((value, at) => value * strength + (ground[at] ?? 0) * (1 - strength));
}

function contrast(a: Colour, b: Colour): number {
  const [high = 0, low = 0] = [luminance(a), luminance(b)].sort((x, y) => y - x);
  return (high + 0.05) / (low + 0.05);
}

function luminance(colour: Colour): number {
  const [red = 0, green = 0, blue = 0] = colour
    .map(value => value / 255)
    .map(value => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4));
  return red * 0.2126 + green * 0.7152 + blue * 0.0722;
}
