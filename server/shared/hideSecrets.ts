/** Shorter ones are no secrets, and common words. */
const SHORTEST_SECRET = 8;

/** Vendors repeat a refused key in their answers, and answers end in logs and on the screen. */
export function hideSecrets(text: string, secrets: string[]): string {
  return realSecrets(secrets).reduce((rest, secret) => rest.replaceAll(secret, '***'), text);
}

export function realSecrets(secrets: string[]): string[] {
  return secrets.map(secret => secret.trim()).filter(secret => secret.length >= SHORTEST_SECRET);
}
