import { isSecretName, redactKnownForms } from "../../text/redaction.ts";
import { isRecord, isString, type ValueRecord } from "../../validation/values.ts";
import { replaceAddressSecrets } from "../addressSecrets.ts";
import { findComponentSchema } from "../components/registry.ts";
import { canonicalOrchestrationConfiguration } from "../configuration.ts";
import { SENSITIVE_KEY } from "../displayValues.ts";

/** It says where the secret comes from, and holds none. */
const SAFE_REFERENCE = /^\s*(?:(?:Bearer|Basic)\s+)?\{\{[^{}]*\}\}\s*$/i;
const isSafe = (value: unknown) => isString(value) && SAFE_REFERENCE.test(value);

type IsSecret = (key: string, value: unknown) => boolean;

function scrub(value: unknown, isSecret: IsSecret, text: (value: string) => string): unknown {
  if (isString(value)) return text(value);
  if (Array.isArray(value)) return value.map((item) => scrub(item, isSecret, text));
  if (!isRecord(value)) return value;
  const { name } = value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, entry]) => {
      // Headers and parameters are also lists of names with values.
      const hides = isSecret(key, entry) || (key === "value" && isString(name) && isSecret(name, entry));
      return hides && !isSafe(entry) ? [] : [[key, scrub(entry, isSecret, text)]];
    }),
  );
}

export const scrubClipboardSecrets = (value: unknown): unknown =>
  scrub(
    value,
    (key) => SENSITIVE_KEY.test(key),
    (text) => text,
  );

/** Limits and switches, such as `maxTokens`, are no secrets. */
const mayHide = (value: unknown) => typeof value === "object" || isString(value);

/** References stay, also where a password would stand in an address. */
function withoutSecrets(text: string): string {
  const references: string[] = [];
  const marked = replaceAddressSecrets(text, () => "").replace(
    /\{\{[^{}]*\}\}/g,
    (reference) => `<\ue000${references.push(reference) - 1}>`,
  );
  return redactKnownForms(marked, { mask: "", hiding: "values", keepsInvitations: true }).replace(
    /<\ue000(\d+)>/g,
    (_mark, index: string) => references[Number(index)] ?? "",
  );
}

/**
 * A configuration as every program on the computer may read it. Besides what a paste would drop, it lacks the
 * component's own sensitive fields and whatever else looks like a secret.
 */
export function clipboardConfiguration(componentKey: string, configuration: ValueRecord): ValueRecord {
  const fields = findComponentSchema(componentKey)?.fields ?? {};
  const isSensitive = (key: string) => Object.hasOwn(fields, key) && fields[key]?.sensitive === true;
  const canonical = canonicalOrchestrationConfiguration(componentKey, structuredClone(configuration));
  const shown = Object.entries(canonical).filter(([key, value]) => !isSensitive(key) || isSafe(value));
  return scrub(
    Object.fromEntries(shown),
    (key, value) => SENSITIVE_KEY.test(key) || (isSecretName(key) && mayHide(value)),
    withoutSecrets,
  ) as ValueRecord;
}
