import { isSecretName } from "../text/redaction.ts";
import { MASKED_VALUE, sensitiveKey } from "../validation/boundedJson.ts";
import { isRecord, isString, type ValueRecord } from "../validation/values.ts";
import { findComponentSchema } from "./components/registry.ts";
import type { OrchestrationNode } from "./graph.ts";

const SECRET_REFERENCE = /^(?:vault|secret|keychain|env-ref):\/\//i;
/** It names where a value comes from, and holds none. */
const WHOLE_REFERENCE = /^\s*\{\{[^{}]*\}\}\s*$/;

function replaceIn(value: unknown, isSecret: boolean, replacement: string): unknown {
  if (isString(value)) {
    const hides = value !== "" && (isSecret || SECRET_REFERENCE.test(value)) && !WHOLE_REFERENCE.test(value);
    return hides ? replacement : value;
  }
  if (Array.isArray(value)) return value.map((item) => replaceIn(item, isSecret, replacement));
  if (!isRecord(value)) return value;
  // Headers and parameters are also lists of names with values.
  const isNamedSecret = isString(value["name"]) && isSecretName(value["name"]);
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => {
      const isOwnSecret = sensitiveKey(key) || isSecretName(key) || (isNamedSecret && key === "value");
      return [key, replaceIn(entry, isSecret || isOwnSecret, replacement)];
    }),
  );
}

/** The node without its secrets: for files, for clipboards and for those who may not edit it. */
export function withoutSecrets(node: OrchestrationNode, replacement = MASKED_VALUE): OrchestrationNode {
  const fields = findComponentSchema(node.componentKey)?.fields ?? {};
  const config = Object.fromEntries(
    Object.entries(node.config).map(([key, value]) => {
      const isSensitive = Object.hasOwn(fields, key) && fields[key]?.sensitive === true;
      const isOwnSecret = isSensitive || sensitiveKey(key) || isSecretName(key);
      return [key, replaceIn(value, isOwnSecret, replacement)];
    }),
  );
  return { ...node, config };
}

/** Where a client sends a mask back, the value behind it stays. */
export function withStoredSecrets(config: ValueRecord, stored: unknown): ValueRecord {
  const restore = (value: unknown, former: unknown): unknown => {
    if (value === MASKED_VALUE) return former ?? value;
    if (Array.isArray(value))
      return value.map((item, index) => restore(item, Array.isArray(former) ? former[index] : undefined));
    if (!isRecord(value)) return value;
    return Object.fromEntries(
      Object.entries(value).map(([key, entry]) => [
        key,
        restore(entry, isRecord(former) && Object.hasOwn(former, key) ? former[key] : undefined),
      ]),
    );
  };
  return restore(config, stored) as ValueRecord;
}
