import { isSecretMember, transcriptRedaction } from "../text/redaction.ts";

/** Deeper than anything that people look at, and no danger to those who walk through it. */
const MAXIMUM_DEPTH = 100;

/**
 * A copy of a JSON value for a conversation: every text and name in it is cleaned, and a text under
 * the name of a secret is masked, which the text alone could not reveal.
 */
export function sanitizeWorkbenchHistoryValue(
  value: unknown,
  clean: (text: string) => string,
  depth = 0,
): unknown {
  if (typeof value === "string") return clean(value);
  if (typeof value !== "object" || value === null) return value;
  if (depth === MAXIMUM_DEPTH) return null;
  if (Array.isArray(value)) {
    return value.map((item) => sanitizeWorkbenchHistoryValue(item, clean, depth + 1));
  }
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return Object.fromEntries(
    members.map(([name, member]) => [
      clean(name),
      typeof member === "string" && isSecretMember(name, member, transcriptRedaction.hiding)
        ? transcriptRedaction.mask
        : sanitizeWorkbenchHistoryValue(member, clean, depth + 1),
    ]),
  );
}
