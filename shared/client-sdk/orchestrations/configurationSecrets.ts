import { isSecretName } from "../text/redaction.ts";
import { MASKED_VALUE, sensitiveKey } from "../validation/boundedJson.ts";
import { isRecord, isString, valueAt, type ValueRecord } from "../validation/values.ts";
import { replaceAddressSecrets, restoreAddressSecrets } from "./addressSecrets.ts";
import { findComponentSchema } from "./components/registry.ts";
import type { OrchestrationNode } from "./graph.ts";

const SECRET_REFERENCE = /^(?:vault|secret|keychain|env-ref):\/\//i;
/** It names where a value comes from, and holds none. */
const WHOLE_REFERENCE = /^\s*\{\{[^{}]*\}\}\s*$/;

type TextOf = (text: string) => string;

function maskIn(value: unknown, isSecret: boolean, textOf: TextOf): unknown {
  if (isString(value)) {
    const hides = value !== "" && (isSecret || SECRET_REFERENCE.test(value)) && !WHOLE_REFERENCE.test(value);
    return hides ? MASKED_VALUE : textOf(value);
  }
  if (Array.isArray(value)) return value.map((item) => maskIn(item, isSecret, textOf));
  if (!isRecord(value)) return value;
  // Headers and parameters are also lists of names with values.
  const isNamedSecret = isString(value["name"]) && isSecretName(value["name"]);
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => {
      const isOwnSecret = sensitiveKey(key) || isSecretName(key) || (isNamedSecret && key === "value");
      return [key, maskIn(entry, isSecret || isOwnSecret, textOf)];
    }),
  );
}

/** What a run has taken or given: an address in it may be what somebody opens, and stays whole. */
export function withMaskedFields(
  componentKey: string,
  values: ValueRecord,
  textOf: TextOf = (text) => text,
): ValueRecord {
  const fields = findComponentSchema(componentKey)?.fields ?? {};
  return Object.fromEntries(
    Object.entries(values).map(([key, value]) => {
      const isSensitive = Object.hasOwn(fields, key) && fields[key]?.sensitive === true;
      const isOwnSecret = isSensitive || sensitiveKey(key) || isSecretName(key);
      return [key, maskIn(value, isOwnSecret, textOf)];
    }),
  );
}

/** The node for those who may look at it but not change it. */
export const withMaskedSecrets = (node: OrchestrationNode): OrchestrationNode => ({
  ...node,
  config: withMaskedFields(node.componentKey, node.config, (text) =>
    replaceAddressSecrets(text, () => MASKED_VALUE),
  ),
});

/** Where a client sends a mask back, the value behind it stays. */
export function withStoredSecrets(config: ValueRecord, stored: unknown): ValueRecord {
  const restore = (value: unknown, former: unknown): unknown => {
    if (value === MASKED_VALUE) return former ?? value;
    if (isString(value) && isString(former) && value.includes(MASKED_VALUE))
      return restoreAddressSecrets(value, former, MASKED_VALUE);
    if (Array.isArray(value))
      return value.map((item, index) => restore(item, Array.isArray(former) ? former[index] : undefined));
    if (!isRecord(value)) return value;
    return Object.fromEntries(
      Object.entries(value).map(([key, entry]) => [key, restore(entry, valueAt(former, key))]),
    );
  };
  return restore(config, stored) as ValueRecord;
}
