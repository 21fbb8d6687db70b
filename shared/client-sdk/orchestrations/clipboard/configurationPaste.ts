import { isSecretName } from "../../text/redaction.ts";
import { isRecord, ownValue, type ValueRecord } from "../../validation/values.ts";
import { findComponentSchema } from "../components/registry.ts";
import { canonicalOrchestrationConfiguration } from "../configuration.ts";
import { SENSITIVE_KEY } from "../displayValues.ts";
import type { OrchestrationNode } from "../graph.ts";
import { refreshHttpParameterProjections } from "../http/parameters.ts";
import { mergePastedArrayField, mergePastedSchema } from "./merging.ts";

/** "merge" adds to lists and schemas; "replace" puts the copied ones in their place. */
export type ConfigurationPasteMode = "merge" | "replace";

export interface ConfigurationChange {
  /** The configuration's field. */
  readonly path: string;
  readonly before: unknown;
  readonly after: unknown;
}

type PastedNode = Pick<OrchestrationNode, "id" | "componentKey" | "config">;

/** Each but the first has its sentence under "orchestration.clipboard". */
export function configurationPasteVerdict(
  copied: PastedNode,
  target: Pick<PastedNode, "componentKey">,
): "compatible" | "incompatible" {
  return copied.componentKey === target.componentKey ? "compatible" : "incompatible";
}

/** They say which node it is, not what it does. */
const OWN_FIELDS = new Set(["label", "width", "height", "body_group_id", "exit_node_id"]);

const isSchema = (value: ValueRecord) => isRecord(value["properties"]);

const secretEntries = (value: ValueRecord) =>
  Object.entries(value).filter(([key]) => SENSITIVE_KEY.test(key) || isSecretName(key));

/** Secrets aren't copied, so the node keeps its own. */
function mergeRecords(
  existing: ValueRecord,
  incoming: ValueRecord,
  mode: ConfigurationPasteMode,
): ValueRecord {
  if (mode === "merge" && (isSchema(existing) || isSchema(incoming)))
    return mergePastedSchema(existing, incoming);
  const kept = mode === "merge" ? Object.entries(existing) : secretEntries(existing);
  return Object.fromEntries([...kept, ...Object.entries(incoming)]);
}

/** The target's configuration after a paste, and what that changes. What the copied node said of itself it says of the target. */
export function pasteConfiguration(
  copied: PastedNode,
  target: PastedNode,
  mode: ConfigurationPasteMode,
  newId: () => string = () => crypto.randomUUID(),
): { readonly config: ValueRecord; readonly changes: readonly ConfigurationChange[] } {
  const fields = findComponentSchema(target.componentKey)?.fields ?? {};
  const ownText = JSON.stringify(copied.config).replaceAll(copied.id, target.id);
  const incoming = JSON.parse(ownText) as ValueRecord;
  const existing = canonicalOrchestrationConfiguration(target.componentKey, structuredClone(target.config));
  const pasted = Object.entries(incoming).flatMap(([path, value]) => {
    if (OWN_FIELDS.has(path) || path.startsWith("_")) return [];
    const former = ownValue(existing, path);
    const schema = ownValue(fields, path);
    if (mode === "merge" && Array.isArray(former) && Array.isArray(value))
      return [[path, mergePastedArrayField(path, former, value, schema, newId)] as const];
    return [[path, isRecord(former) && isRecord(value) ? mergeRecords(former, value, mode) : value] as const];
  });
  const merged = Object.fromEntries([...Object.entries(existing), ...pasted]);
  const config =
    target.componentKey === "native.http-request"
      ? refreshHttpParameterProjections(merged, ["requestParameters", "responseParameters"])
      : merged;
  const changes = Object.entries(config).flatMap(([path, after]) => {
    const before = ownValue(existing, path);
    return JSON.stringify(before) === JSON.stringify(after) ? [] : [{ path, before, after }];
  });
  return { config, changes };
}
