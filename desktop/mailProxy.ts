const MAX_ID_LENGTH = 100;
const MAX_URL_LENGTH = 2048;

/** The answer to the backend's question which proxy leads to a mail server; null when it has asked something else. */
export async function answerMailProxy(
  message: unknown,
  resolveProxy: (url: string) => Promise<string>,
): Promise<{ type: string; requestId: unknown; value: string | null; error: string | null } | null> {
  const { type, requestId, operation, value } = (message ?? {}) as Record<string, unknown>;
  if (type !== 'mail-proxy') return null;
  const answer = { type: 'mail-proxy-result', requestId, value: null, error: null };
  if (!isText(requestId, MAX_ID_LENGTH) || operation !== 'resolve' || !isText(value, MAX_URL_LENGTH)) {
    return { ...answer, error: '邮件代理请求格式无效' };
  }
  try {
    const { protocol, href } = new URL(value);
    if (protocol === 'https:') return { ...answer, value: await resolveProxy(href) };
  } catch {
    // Told like an address of another kind.
  }
  return { ...answer, error: '系统代理解析失败' };
}

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest;
