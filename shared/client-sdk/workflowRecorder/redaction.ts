const KEY_PREFIXES = ["sk", "ghp_", "github_pat_", "xoxb", "xoxa", "xoxp", "xoxr", "xoxs"];
const TOKEN = new RegExp(`\\b(?:${KEY_PREFIXES.join("|")})-?[A-Za-z0-9_-]{16,}\\b`, "gi");
const BEARER = /\bBearer\s+[A-Za-z0-9._~+/-]{12,}=*(?![A-Za-z0-9_])/gi;
const LABELLED = /((?:password|passwd|pwd|密码|口令|token|secret|api[_ -]?key)\s*[:=：]\s*)[^\s,;，；]{4,}/gi;

/** Takes credentials out of what a recording stores: spoken and shown texts, notes and names of elements. */
export const redactSensitiveText = (text: string): string =>
  text.replace(TOKEN, "[已隐藏凭据]").replace(BEARER, "Bearer [已隐藏凭据]").replace(LABELLED, "$1[已隐藏]");
