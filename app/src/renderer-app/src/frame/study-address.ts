/** The full address of a public website from what somebody typed; null when it can't be one. */
export function siteAddress(typed: string): string | null {
  const text = typed.trim();
  const address = /^https?:\/\//i.test(text) ? text : `https://${text}`;
  if (!text || !URL.canParse(address)) return null;
  const { protocol, hostname, username, password, href } = new URL(address);
  return /^https?:$/.test(protocol) && /\.[a-z]{2,}$/i.test(hostname) && !username && !password ? href : null;
}
