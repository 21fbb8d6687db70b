import {
  isSecretName,
  redactSecrets,
  stripTerminalSequences,
  transcriptRedaction,
} from "../text/redaction.ts";
import { isString, parseJson } from "../validation/values.ts";

const MARK = "[…]";
const MAX_DEPTH = 20;

const NAME = "(?:(?:access|refresh)[-_]?token|token|password|secret|api[-_]?key|authorization|密码|密钥)";
/** The backslashes are those of JSON inside a JSON string. */
const KEY = `${NAME}\\s{0,64}(?:\\\\{0,7}["'])?\\s{0,64}[:=：]\\s{0,64}`;
const QUOTED_ASSIGNMENT = new RegExp(
  `${KEY}(?:"(?:[^"\\\\\\r\\n]|\\\\.)*"|'[^'\\r\\n]*'|(\\\\{1,7}")[^\\r\\n]*?\\1)`,
  "gi",
);
const BARE_ASSIGNMENT = new RegExp(`${KEY}["']?(?:Basic\\s+)?[^\\s,;"']+`, "gi");

export function redactShareText(text: string): string {
  // Control characters go first: one inside a secret's name would hide it.
  const stripped = stripTerminalSequences(text)
    .replaceAll("\u001b", "")
    .replace(QUOTED_ASSIGNMENT, MARK)
    .replace(/\bBearer\s+\S+/gi, MARK)
    .replace(BARE_ASSIGNMENT, MARK)
    .replace(/\bsk-[\w-]{12,}/g, MARK);
  // All that the other redactions know.
  return redactSecrets(stripped, { ...transcriptRedaction, mask: MARK });
}

function redactValue(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH || value === undefined) throw new Error("CONVERSATION_SHARE_INVALID");
  if (isString(value)) return redactShareText(value);
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => redactValue(item, depth + 1));
  // As in `{"name": "DB_PASSWORD", "value": …}`.
  const { name, key: label = name } = value as { readonly name?: unknown; readonly key?: unknown };
  const isSecret = (key: string) =>
    isSecretName(key) || (key === "value" && isString(label) && isSecretName(label));
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      redactShareText(key),
      isSecret(key) ? MARK : redactValue(member, depth + 1),
    ]),
  );
}

export const redactShareJson = (json: string): string => JSON.stringify(redactValue(parseJson(json), 0));
