/** Hides keys and tokens in the output that a step shows. */

/** The name is part of the pattern: a harmless one, as in "DEBUG:API_KEY=...", must not take the secret along as its value. */
const SETTING = /\b(?=[A-Z0-9_]*(?:KEY|TOKEN|SECRET|PASS))([A-Z0-9_]+[ \t]*[=:][ \t]*)(["']?)[^\s"']{6,}\2/g;
const BEARER = /(Bearer\s+)[A-Za-z0-9._~+/=-]{12,}/g;
const KNOWN_KEY = /\b(sk-(?:proj-|live-|test-)?|ghp_|github_pat_|xoxb-|xoxp-|xapp-|AKIA)[A-Za-z0-9_-]{8,}/g;
const PRIVATE_KEY = /-----BEGIN ([A-Z0-9 ]*PRIVATE KEY)-----[\s\S]*?-----END \1-----/g;

export function maskSecrets(text: string): string {
  return text.replace(SETTING, '$1$2****$2').replace(BEARER, '$1****').replace(KNOWN_KEY, '$1****').replace(PRIVATE_KEY, '-----PRIVATE KEY (hidden)-----');
}
