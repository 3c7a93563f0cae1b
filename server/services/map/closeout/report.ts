export type Report = { status: 'complete' | 'error'; message: string };

/** What an agent says at the end of its reply about the run that it has taken over; null when it says nothing valid. */
export function readReport(reply: string, executionId: string): Report | null {
  const marker = /\[NODE_CLOSE\s+([^\s\]]+)\]/.exec(reply);
  if (marker?.[1] !== executionId) return null;
  const text = reply.slice(marker.index);
  const status = /^[ \t]*status:\s*(complete|error)[ \t\r]*$/m.exec(text)?.[1];
  if (!status) return null;
  const message = /^[ \t]*message:(.*)/m.exec(text)?.[1]?.trim() ?? '';
  return { status: status as Report['status'], message };
}
