import {
  isSecretMember,
  redactSecrets,
  shownRedaction,
  stripTerminalSequences,
  type RedactionStyle,
} from "../text/redaction.ts";
import { isString, parseJson } from "../validation/values.ts";

const MARK = "[…]";
const MAX_DEPTH = 20;

const style: RedactionStyle = {
  ...shownRedaction,
  mask: MARK,
  hiddenNames: /^(?:token|password|secret|api[-_ ]?key|authorization|密码|密钥)$/i,
};

// Control characters go first: one inside a secret's name would hide it.
export const redactShareText = (text: string): string =>
  redactSecrets(stripTerminalSequences(text).replaceAll("\u001b", ""), style);

function redactValue(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH || value === undefined) throw new Error("CONVERSATION_SHARE_INVALID");
  if (isString(value)) return redactShareText(value);
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => redactValue(item, depth + 1));
  // As in `{"name": "DB_PASSWORD", "value": …}`.
  const { name, key: label = name } = value as { readonly name?: unknown; readonly key?: unknown };
  const isSecret = (key: string, member: unknown) =>
    isSecretMember(key, member, style.hiding) ||
    (key === "value" && isString(label) && isSecretMember(label, member, style.hiding));
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      redactShareText(key),
      isSecret(key, member) ? MARK : redactValue(member, depth + 1),
    ]),
  );
}

export const redactShareJson = (json: string): string => JSON.stringify(redactValue(parseJson(json), 0));
