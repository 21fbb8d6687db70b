import { canonicalJson } from "../../validation/boundedJson.ts";
import { isRecord, isString, type ValueRecord } from "../../validation/values.ts";
import type { ConfigurationField } from "../components/component.ts";
import { mergeHttpParameterRows, type HttpParameterRow } from "../http/rows.ts";

type NewId = () => string;

const isLink = (key: string) => key === "id" || key === "parentId";

/** Gives conditions, and the conditions in them, new ids; what names one as its parent follows. */
export function remapConditionIds<Value>(value: Value, newId: NewId): Value {
  const ids = new Map<string, string>();
  function collect(item: unknown): void {
    if (Array.isArray(item)) for (const each of item) collect(each);
    if (!isRecord(item)) return;
    if (isString(item["id"])) ids.set(item["id"], newId());
    if (Array.isArray(item["conditions"])) collect(item["conditions"]);
  }
  function rebuild(item: unknown): unknown {
    if (Array.isArray(item)) return item.map(rebuild);
    if (!isRecord(item)) return structuredClone(item);
    return Object.fromEntries(
      Object.entries(item).map(([key, entry]) => {
        if (isLink(key) && isString(entry)) return [key, ids.get(entry) ?? entry];
        return [key, key === "conditions" && Array.isArray(entry) ? rebuild(entry) : structuredClone(entry)];
      }),
    );
  }
  collect(value);
  return rebuild(value) as Value;
}

/** Two conditions are the same when they ask the same, whatever their ids. */
function conditionText(condition: unknown): string {
  const withoutIds = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(withoutIds);
    if (!isRecord(value)) return value;
    const entries = Object.entries(value).filter(([key]) => !isLink(key));
    return Object.fromEntries(entries.map(([key, entry]) => [key, withoutIds(entry)]));
  };
  return canonicalJson(withoutIds(condition), "ORCHESTRATION_CONDITION_INVALID");
}

const PARAMETER_FIELDS = ["requestParameters", "responseParameters"];

/** What a list field holds when another node's configuration is pasted onto its node. */
export function mergePastedArrayField(
  field: string,
  existing: readonly unknown[],
  incoming: readonly unknown[],
  schema: ConfigurationField | undefined,
  newId: NewId,
): unknown[] {
  if (PARAMETER_FIELDS.includes(field)) {
    const rows = [existing, incoming].map((list) => structuredClone(list) as readonly HttpParameterRow[]);
    return mergeHttpParameterRows(rows[0] ?? [], rows[1] ?? []);
  }
  const kept = structuredClone(existing);
  if (field === "conditions") {
    const known = new Set(existing.map(conditionText));
    const added = incoming.filter((condition) => !known.has(conditionText(condition)));
    return [...kept, ...remapConditionIds(added, newId)];
  }
  const uniqueBy = schema?.uniqueBy;
  if (uniqueBy !== undefined && uniqueBy !== "id") {
    const known = new Set(existing.filter(isRecord).map((item) => item[uniqueBy]));
    const added = incoming.filter((item) => {
      if (!isRecord(item) || known.has(item[uniqueBy])) return false;
      known.add(item[uniqueBy]);
      return true;
    });
    return [...kept, ...added.map((item) => remapConditionIds(item, newId))];
  }
  if (schema?.items?.type === "string") return [...new Set([...existing, ...incoming])];
  return existing.length > 0 ? [...kept] : [...remapConditionIds(incoming, newId)];
}

const listAt = (schema: ValueRecord, key: string): readonly unknown[] =>
  Array.isArray(schema[key]) ? schema[key] : [];

/** Adds the properties that a schema lacks; its own stay as they are. */
export function mergePastedSchema(existing: ValueRecord, incoming: ValueRecord): ValueRecord {
  if (Object.keys(existing).length === 0) return structuredClone(incoming);
  const { properties } = existing;
  const { properties: further } = incoming;
  const merged = structuredClone(existing);
  if (existing["type"] !== incoming["type"] || !isRecord(properties) || !isRecord(further)) return merged;
  const added = Object.entries(further).filter(([name]) => !Object.hasOwn(properties, name));
  const names = new Set<unknown>(added.map(([name]) => name));
  const required = listAt(incoming, "required").filter((name) => names.has(name));
  return {
    ...merged,
    properties: Object.fromEntries(
      [...Object.entries(properties), ...added].map((entry) => structuredClone(entry)),
    ),
    ...(required.length > 0 && { required: [...new Set([...listAt(existing, "required"), ...required])] }),
  };
}
