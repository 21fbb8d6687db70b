/*
 * Turns the stored configuration of a node into the one it runs with, and finds what is wrong with
 * it. Aliases are folded into their fields, forbidden empty values dropped and the component's own
 * canonical step applied; defaults then fill the gaps. Visibility, mandatory rules and value
 * checks are decided on that effective form, while the stray secret check reads the stored one.
 */
import { isRecord, isString, type ValueRecord } from "../validation/values.ts";
import type {
  ConfigurationField,
  ConfigurationIssue,
  ConfigurationProblem,
  FieldCondition,
} from "./components/component.ts";
import { findComponent, findComponentSchema, type EmptyKind } from "./components/registry.ts";
import { fieldsOfStraySecrets } from "./stepSecrets.ts";

/** Fields whose values are still provisional; a value that the user sets is confirmed. */
const PENDING = "_configurationPending";

/**
 * Zero, true, undefined and text with visible characters have no empty kind. Blank text counts as
 * empty even when it consists of spaces.
 */
function emptyKind(value: unknown): EmptyKind | undefined {
  if (value === null) return "null";
  if (value === false) return "false";
  if (isString(value)) return value.trim() === "" ? "blank-string" : undefined;
  if (Array.isArray(value)) return value.length === 0 ? "empty-array" : undefined;
  return isRecord(value) && Object.keys(value).length === 0 ? "empty-object" : undefined;
}

/** Changes the configuration in place. */
export function dropForbiddenEmptyValues(componentKey: string, configuration: ValueRecord): void {
  const forbidden = Object.entries(findComponentSchema(componentKey)?.emptyForbiddenFieldValues ?? {});
  const dropped = forbidden.flatMap(([field, kinds]) => {
    const kind = Object.hasOwn(configuration, field) ? emptyKind(configuration[field]) : undefined;
    return kind && kinds.includes(kind) ? [field] : [];
  });
  // The key itself has to go: a null left in place would override the default when
  // effectiveConfiguration spreads the objects.
  for (const field of dropped) delete configuration[field];
  const pending = configuration[PENDING];
  // A dropped field no longer has a value to confirm, so its name leaves the pending list too.
  if (dropped.length > 0 && Array.isArray(pending))
    configuration[PENDING] = pending.filter((field) => !dropped.includes(field as string));
}

export function canonicalOrchestrationConfiguration(
  componentKey: string,
  configuration: ValueRecord,
): ValueRecord {
  // The copy is shallow: fields can be set and deleted without touching the caller's object, but
  // nested values are still shared.
  const copy = { ...configuration };
  const { aliases = {}, aliasFirst = [] } = findComponentSchema(componentKey) ?? {};
  for (const [field, names] of Object.entries(aliases)) {
    // Order decides when both names are present: for a field url with the alias address, url wins,
    // unless aliasFirst lists url.
    const candidates = aliasFirst.includes(field) ? [...names, field] : [field, ...names];
    const found = candidates.find((name) => Object.hasOwn(configuration, name));
    if (found) copy[field] = configuration[found];
  }
  // Runs after the aliases, so that an empty value taken over from an alias is dropped as well,
  // and before canonicalize, which thus gets the cleaned copy.
  dropForbiddenEmptyValues(componentKey, copy);
  return findComponent(componentKey)?.canonicalize?.(copy) ?? copy;
}

/** What a node runs with: the canonical form, with the defaults of what it lacks. */
export function effectiveConfiguration(componentKey: string, configuration: ValueRecord): ValueRecord {
  const schema = findComponentSchema(componentKey);
  // Later spreads win: normalization defaults override field defaults, and the node's own values
  // override both.
  return {
    ...schema?.defaults,
    ...schema?.normalizationDefaults,
    ...canonicalOrchestrationConfiguration(componentKey, configuration),
  };
}

/**
 * No rule means that the condition holds. Values are compared without conversion, so the text "1"
 * doesn't match the number 1.
 */
export const holds = (rule: FieldCondition | undefined, effective: ValueRecord): boolean =>
  !rule || rule.in.includes(effective[rule.field]);

/**
 * The closing mark is searched for behind the opening one, so "}} {{" is no pair.
 */
function hasPair(text: string, open: string, close: string): boolean {
  const start = text.indexOf(open);
  return start >= 0 && text.includes(close, start + open.length);
}

/** Whether the text is, or contains, a reference that a run resolves. */
export const isExpression = (value: unknown): boolean =>
  isString(value) && (hasPair(value, "{{", "}}") || hasPair(value, "${", "}"));

/**
 * Matches "{{start.city}}" but not "{{loop.item}}" or "{{ sys.date }}". One closing brace is
 * enough for the pattern, which serves both notations.
 */
const NAMES_VALUES = /(?:\{\{|\$\{)(?!\s*(?:loop|sys|workspace)\.)[^{}]+\}/;

/** Whether a setting names what earlier steps give. Today's date says nothing of that, nor does what a loop is at. */
export const namesValues = (setting: unknown): boolean => NAMES_VALUES.test(JSON.stringify(setting) ?? "");

/** Whether a mandatory field still lacks its value. */
export const isMissingValue = (value: unknown): boolean =>
  value === undefined || (value !== false && emptyKind(value) !== undefined);

/**
 * Nothing is converted: "5" is no number here. NaN and infinities fail as numbers, and integers
 * must also be in the safe range.
 */
const hasType = (type: ConfigurationField["type"], value: unknown): boolean => {
  switch (type) {
    case "array":
      return Array.isArray(value);
    case "object":
      return isRecord(value);
    case "integer":
      return Number.isSafeInteger(value);
    case "number":
      return Number.isFinite(value);
    case "string":
    case "boolean":
      return typeof value === type;
    case "any":
    case undefined:
      return true;
  }
};

const firstOf = <Item, Found>(items: readonly Item[], find: (item: Item) => Found | undefined) => {
  for (const item of items) {
    const found = find(item);
    if (found) return found;
  }
  return undefined;
};

/** What is wrong with a value, if anything is. */
export function valueProblem(
  field: ConfigurationField,
  value: unknown,
  effective: ValueRecord,
  complete: boolean,
): ConfigurationProblem | undefined {
  // The first enumWhen rule that holds replaces the general choices. Choices are checked before
  // expressions, so a reference passes here only if it is itself listed.
  const choices = field.enumWhen?.find((rule) => holds(rule, effective))?.enum ?? field.enum;
  if (choices) return choices.includes(value) ? undefined : "VALUE_NOT_ALLOWED";
  // What a reference yields is known only during a run, so its type and range can't be judged
  // here.
  if (isExpression(value)) return undefined;
  if (!hasType(field.type, value)) return "TYPE_INVALID";
  const { minimum = -Infinity, maximum = Infinity, items, properties = {}, required = [], uniqueBy } = field;
  // Both bounds are inclusive: with minimum 1 and maximum 10, 10 passes and 0 is out of range.
  if (typeof value === "number") return value < minimum || value > maximum ? "OUT_OF_RANGE" : undefined;
  if (Array.isArray(value)) {
    // Only text keys are compared, after trimming: "a" and " a " make two names but a set of one,
    // hence a duplicate. Items without a text key are left out.
    const keys = uniqueBy ? value.filter(isRecord).map((item) => item[uniqueBy]) : [];
    const names = keys.filter(isString).map((key) => key.trim());
    if (new Set(names).size < names.length) return "DUPLICATE";
    return items && firstOf(value, (item: unknown) => valueProblem(items, item, effective, complete));
  }
  if (!isRecord(value)) return undefined;
  // Required members are asked for only in a complete check. False counts as given; null, blank
  // text and empty lists or objects don't.
  if (complete && required.some((key) => !Object.hasOwn(value, key) || isMissingValue(value[key])))
    return "INCOMPLETE";
  return firstOf(Object.entries(properties), ([key, schema]) =>
    Object.hasOwn(value, key) ? valueProblem(schema, value[key], effective, complete) : undefined,
  );
}

/** The fields that have an effect under a configuration, with the values that the node runs with. */
export function activeFields(componentKey: string, configuration: ValueRecord) {
  // Visibility is judged with defaults filled in, so a default alone can make another field
  // active.
  const effective = effectiveConfiguration(componentKey, configuration);
  return Object.entries(findComponentSchema(componentKey)?.fields ?? {}).flatMap(([path, field]) =>
    holds(field.visibleWhen, effective) ? [{ path, field, value: effective[path] }] : [],
  );
}

/**
 * What is wrong with a node's configuration, in the order of its fields, at most one problem each. In the mode
 * "DRAFT" nothing is missed yet; only the values that are there are checked.
 */
export function validateOrchestrationConfiguration(
  componentKey: string,
  configuration: ValueRecord,
  mode: "COMPLETE" | "DRAFT" = "COMPLETE",
): ConfigurationIssue[] {
  const effective = effectiveConfiguration(componentKey, configuration);
  const complete = mode === "COMPLETE";
  const problemOf = (field: ConfigurationField, value: unknown): ConfigurationProblem | undefined => {
    const { mandatory } = field;
    if (complete && mandatory && (mandatory === true || holds(mandatory, effective)) && isMissingValue(value))
      return "REQUIRED";
    // An absent or null value that isn't required is no problem, and valueProblem never sees it
    // from here.
    return value === undefined || value === null
      ? undefined
      : valueProblem(field, value, effective, complete);
  };
  const issues = activeFields(componentKey, configuration).flatMap(({ path, field, value }) => {
    const code = problemOf(field, value);
    return code ? [{ path, code }] : [];
  });
  // Fields with a problem from their own check get no second one from the stray secrets or the
  // component's check.
  const reported = new Set(issues.map(({ path }) => path));
  const { fields = {} } = findComponentSchema(componentKey) ?? {};
  const strays = fieldsOfStraySecrets(componentKey, configuration).filter((path) =>
    holds(fields[path]?.visibleWhen, effective),
  );
  // The component's own check runs in complete mode only. It gets the stored configuration too,
  // since the effective one no longer tells defaults from set values.
  const further = [
    ...strays.map((path) => ({ path, code: "SECRET_ELSEWHERE" }) as const),
    ...((complete && findComponent(componentKey)?.validate?.(effective, configuration)) || []),
  ];
  // The severity comes first in the object, so an issue that brings its own keeps it.
  return [...issues, ...further.filter(({ path }) => !reported.has(path))].map((issue) => ({
    severity: "error",
    ...issue,
  }));
}
