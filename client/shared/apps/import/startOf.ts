import type { ImportPreview } from '../../../../server/shared/records/appPackages.ts';

/** What runs when an MCP server is switched on, or the address that is asked then. */
export function startOf({
  transport,
  command,
  args,
  env,
  url,
}: ImportPreview['bundled']['mcpServers'][0]): string {
  const isProgram = transport === 'stdio';
  // They can make a harmless program load another one.
  const variables = Object.entries(env ?? {}).flatMap(([name, value]) => (value ? `${name}=${value}` : []));
  const parts = isProgram ? [...variables, command, ...(Array.isArray(args) ? args : [])] : [url];
  return parts.map(part => shown(String(part ?? ''), isProgram)).join(' ');
}

/** One argument stands apart from the next, and no sign can hide others or change their order. */
function shown(text: string, isArgument: boolean): string {
  const plain = text.replace(/[\p{Cc}\p{Cf}]/gu, sign => `\\u{${sign.codePointAt(0)!.toString(16)}}`);
  return isArgument && /^$|[\s"]/.test(plain) ? `"${plain.replaceAll('"', '\\"')}"` : plain;
}
