const COLOURS = 8;

/** At most two letters that stand for a name, and one of the theme's avatar colours, 1 to 8. */
export function getTextAvatar(name: string): { text: string; colour: number } {
  const trimmed = name?.trim();
  if (!trimmed) return { text: '?', colour: 7 };
  let hash = 0;
  for (let at = 0; at < trimmed.length; at++) hash = (hash * 31 + trimmed.charCodeAt(at)) | 0;
  return { text: initials(trimmed), colour: (Math.abs(hash) % COLOURS) + 1 };
}

function initials(name: string): string {
  if (/^[一-龥]/.test(name)) return name.slice(0, 2);
  const [first, second] = name.split(/[\s_-]+/).filter(part => /\D/.test(part));
  if (first && second) return (first.charAt(0) + second.charAt(0)).toUpperCase();
  if (first) return first.slice(0, 2).toUpperCase();
  return name.replace(/\D/g, '').slice(0, 2) || name.slice(0, 2).toUpperCase();
}

/** The first letter of a name in upper case. */
export function initialOf(name: string): string {
  const [first = '?'] = name.trim();
  return first.toUpperCase();
}
