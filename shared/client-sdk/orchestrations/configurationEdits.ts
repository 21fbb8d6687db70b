/*
 * Serves the forms that edit a node's configuration: sets and reconciles fields, repairs or parses
 * values, and supplies options, field states and form issues. Edits return new objects instead of
 * changing the ones passed in, and lean on the canonical form and validation of configuration.ts.
 * The pending list is shared state inside the configuration: an explicit edit takes the field's
 * name off it, a derived one leaves it alone. The form issue functions work on plain form values
 * instead, and the last function replaces one value deep inside a structure.
 */
import type { Translate } from "@corvane/localization/translator.ts";
import { isFilledText, isRecord, isString, ownValue, type ValueRecord } from "../validation/values.ts";
import type { ConfigurationField, ConfigurationIssue } from "./components/component.ts";
import { findComponentSchema } from "./components/registry.ts";
import {
  canonicalOrchestrationConfiguration,
  effectiveConfiguration,
  isMissingValue,
  validateOrchestrationConfiguration,
  valueProblem,
} from "./configuration.ts";
import { refreshHttpParameterProjections } from "./http/parameters.ts";

/**
 * Has to stay the same key as in configuration.ts, which trims the same list when it drops empty
 * values.
 */
const PENDING = "_configurationPending";

const schemaField = (componentKey: string, field: string): ConfigurationField | undefined => {
  const { fields = {} } = findComponentSchema(componentKey) ?? {};
  return ownValue(fields, field);
};

/** In the mode "explicit" the user has set the value, which confirms it. */
export function setOrchestrationConfigurationField(
  componentKey: string,
  configuration: ValueRecord,
  field: string,
  value: unknown,
  mode: "explicit" | "derived" = "explicit",
): ValueRecord {
  const { aliases = {} } = findComponentSchema(componentKey) ?? {};
  const names = Object.hasOwn(aliases, field) ? (aliases[field] ?? []) : [];
  const changed: ValueRecord = { ...configuration, [field]: value };
  // Aliases already present get the new value too. Otherwise, for a field in aliasFirst, the old
  // value under the alias would win again in the canonical form. Absent aliases aren't added.
  for (const name of names) if (Object.hasOwn(configuration, name)) changed[name] = value;
  // A derived value stops here: it stays provisional, and the HTTP projections aren't refreshed
  // for it.
  if (mode !== "explicit") return changed;
  if (Array.isArray(changed[PENDING])) {
    // When the last pending name goes, the list goes with it, so no empty list is left behind.
    const left = changed[PENDING].filter((name) => name !== field);
    if (left.length > 0) changed[PENDING] = left;
    else delete changed[PENDING];
  }
  return componentKey === "native.http-request" ? refreshHttpParameterProjections(changed, [field]) : changed;
}

/** After a form has edited several fields at once: those that really changed count as set by the user. */
export function reconcileOrchestrationConfiguration(
  componentKey: string,
  previous: ValueRecord,
  edited: ValueRecord,
): ValueRecord {
  // Both sides are brought to canonical form first, so that a value merely moved from an alias to
  // its field doesn't look like an edit.
  const before = canonicalOrchestrationConfiguration(componentKey, previous);
  const schema = findComponentSchema(componentKey);
  const defaults: ValueRecord = { ...schema?.defaults, ...schema?.normalizationDefaults };
  let result = canonicalOrchestrationConfiguration(componentKey, edited);
  for (const field of Object.keys(schema?.fields ?? {})) {
    // Values are compared by their JSON text, which sees into lists and objects but also depends
    // on the order of members.
    const text = JSON.stringify(result[field]);
    // A form may write a default into a field that was absent before. Such a value isn't the
    // user's choice, so it must not confirm the field.
    const isDefaultFill =
      !Object.hasOwn(before, field) &&
      Object.hasOwn(defaults, field) &&
      JSON.stringify(defaults[field]) === text;
    // Each real change goes through the explicit setter, which confirms it and keeps aliases in
    // step. The result is carried on, so later fields build on earlier ones.
    if (Object.hasOwn(edited, field) && !isDefaultFill && JSON.stringify(before[field]) !== text)
      result = setOrchestrationConfigurationField(componentKey, result, field, result[field]);
  }
  return result;
}

type Repair =
  | { readonly action: "REMOVE_FIELD" }
  | { readonly action: "CONVERT_NUMBER"; readonly numericValue: number };

/** What mends a problem without asking: the default takes the place of a value that can't be used. */
export function configurationRepair(
  componentKey: string,
  configuration: ValueRecord,
  { path, code }: Pick<ConfigurationIssue, "path" | "code">,
): Repair | undefined {
  const field = schemaField(componentKey, path);
  const value = configuration[path];
  const isNumeric = field?.type === "number" || field?.type === "integer";
  // The text "12" becomes 12. For an integer field "12.5" can't be converted and falls through to
  // removal, which brings back the default.
  if (code === "TYPE_INVALID" && isNumeric && isFilledText(value)) {
    const numericValue = Number(value);
    if (Number.isFinite(numericValue) && (field.type === "number" || Number.isInteger(numericValue)))
      return { action: "CONVERT_NUMBER", numericValue };
  }
  // Problems such as REQUIRED, DUPLICATE or INCOMPLETE have no automatic repair, nor has a field
  // that the schema doesn't know.
  return field && ["TYPE_INVALID", "VALUE_NOT_ALLOWED", "OUT_OF_RANGE"].includes(code)
    ? { action: "REMOVE_FIELD" }
    : undefined;
}

export function repairOrchestrationConfiguration(
  componentKey: string,
  configuration: ValueRecord,
  issue: Pick<ConfigurationIssue, "path" | "code">,
): ValueRecord {
  const { path, code } = issue;
  // The issue may be outdated by the time the repair is asked for. It is looked up again, and if
  // it is gone, the very same configuration object comes back.
  const found = validateOrchestrationConfiguration(componentKey, configuration).some(
    (each) => each.path === path && each.code === code,
  );
  const repair = found ? configurationRepair(componentKey, configuration, issue) : undefined;
  if (!repair) return configuration;
  // Goes through the explicit setter, so the converted number counts as confirmed and reaches
  // aliases that are present.
  if (repair.action === "CONVERT_NUMBER")
    return setOrchestrationConfigurationField(componentKey, configuration, path, repair.numericValue);
  // Leaves the field out of a copy, so the original stays as it was. The name leaves the pending
  // list as well, as there is no value left to confirm.
  const { [path]: _removed, ...rest } = configuration;
  const pending = rest[PENDING];
  return Array.isArray(pending) ? { ...rest, [PENDING]: pending.filter((name) => name !== path) } : rest;
}

/** Of a text that was typed for one field. */
export function parseOrchestrationConfigurationValue(
  componentKey: string,
  field: string,
  text: string,
): unknown {
  const schema = schemaField(componentKey, field);
  if (!schema) throw new Error("ORCHESTRATION_CONFIGURATION_FIELD_UNKNOWN");
  // Text fields take the input as typed; the others expect JSON, so a list is typed as [1, 2].
  // Malformed JSON throws the parser's own SyntaxError, not one of the codes below.
  const value: unknown = schema.type === "string" ? text : JSON.parse(text);
  // Rejects null, blank text and empty lists or objects, but lets false and 0 through.
  if (isMissingValue(value)) throw new Error("ORCHESTRATION_CONFIGURATION_VALUE_MISSING");
  // The value is judged on its own: conditions that depend on other fields see their defaults, not
  // what the node holds.
  const only = { [field]: value };
  // The direct check is needed because validation passes over fields that aren't visible under the
  // defaults. The draft validation adds the check for stray secrets without asking for other
  // mandatory fields.
  const isInvalid =
    valueProblem(schema, value, effectiveConfiguration(componentKey, only), true) !== undefined ||
    validateOrchestrationConfiguration(componentKey, only, "DRAFT").length > 0;
  if (isInvalid) throw new Error("ORCHESTRATION_CONFIGURATION_VALUE_INVALID");
  return value;
}

export interface OptionLabel {
  readonly value: string;
  readonly label: string;
}

export interface FieldOption {
  readonly value: string | number | boolean | null;
  readonly label: string;
}

/**
 * Keeps lists, objects, NaN and infinities out of the options.
 */
const isPlain = (value: unknown): value is FieldOption["value"] =>
  value === null || isString(value) || typeof value === "boolean" || Number.isFinite(value);

const labelOf = (value: FieldOption["value"], labels: readonly OptionLabel[], t: Translate): string => {
  // Labels are matched by text, so a label for "5" serves the number 5 as well as the text.
  const known = labels.find((label) => label.value === String(value));
  if (known) return known.label;
  if (typeof value === "boolean") return t(value ? "orchestration.value.true" : "orchestration.value.false");
  return value === null || value === "" ? t("common.none") : String(value);
};

export function orchestrationFieldOptions(
  { enumWhen, enum: choices, type, oneOf }: ConfigurationField,
  configuration: ValueRecord,
  t: Translate,
  labels: readonly OptionLabel[] = [],
): { readonly options: readonly FieldOption[] } | undefined {
  // Rules are read against the configuration as passed, without adding defaults; a field it lacks
  // counts as undefined.
  const rule = enumWhen?.find((each) => each.in.includes(configuration[each.field]));
  // A boolean field without choices offers true and false. Other fields without choices yield
  // undefined instead of an empty list.
  const values = (rule?.enum ?? choices ?? (type === "boolean" ? [true, false] : [])).filter(isPlain);
  if (values.length === 0) return undefined;
  // Titles are matched without conversion, so 1 and "1" can have different ones. A title from the
  // schema goes before the labels passed in.
  const titleOf = (value: unknown) => oneOf?.find((each) => Object.is(each.const, value))?.title;
  return { options: values.map((value) => ({ value, label: titleOf(value) ?? labelOf(value, labels, t) })) };
}

/** Where a field's value comes from: a reference, the user, or its default. */
export function orchestrationFieldState(
  componentKey: string,
  configuration: ValueRecord,
  field: string,
  labels: readonly OptionLabel[],
  t: Translate,
) {
  const effective = effectiveConfiguration(componentKey, configuration);
  if (!Object.hasOwn(effective, field)) return undefined;
  const value = effective[field];
  // Uses the canonical form, so a value set under an alias counts as fixed, while a forbidden
  // blank counts as default.
  const isFixed = Object.hasOwn(canonicalOrchestrationConfiguration(componentKey, configuration), field);
  // The reference is tested first, so a default that contains one is reported as an expression
  // too. Only the double brace notation counts here.
  const kind =
    isString(value) && /\{\{[\s\S]*\}\}/.test(value) ? "expression" : isFixed ? "fixed" : "default";
  const choices = schemaField(componentKey, field)?.enum?.filter(isPlain);
  return {
    kind,
    value,
    ...(choices && {
      options: choices.map((choice) => ({ value: choice, label: labelOf(choice, labels, t) })),
    }),
  } as const;
}

export interface FormIssue {
  readonly path: string;
  readonly code: string;
  readonly message: string;
  readonly severity: "error" | "warning";
}

export interface FormFieldSpec<Context = unknown> {
  readonly path: string;
  readonly label: string;
  readonly required: boolean;
  readonly requiredWhen?: (values: ValueRecord, context: Context) => boolean | undefined;
  readonly requiredMessage?: string;
  readonly visibleWhen?: (values: ValueRecord, context: Context) => boolean;
  readonly validate?: (value: unknown, values: ValueRecord, context: Context) => readonly FormIssue[];
}

interface PresenceReport {
  readonly fields: readonly { readonly path: string; readonly present: boolean }[];
}

export function orchestrationFormFieldIssues<Context>(
  values: ValueRecord,
  spec: FormFieldSpec<Context>,
  context: Context,
  presence?: PresenceReport,
): FormIssue[] {
  const { path, label, requiredMessage } = spec;
  // Only an explicit false hides the field; without a visibility rule it is checked.
  if (spec.visibleWhen?.(values, context) === false) return [];
  const value = ownValue(values, path);
  const reported = presence?.fields.find((field) => field.path === path);
  // Zero, false and an empty object count as filled in.
  const isEmpty =
    (value ?? undefined) === undefined ||
    (isString(value) && !value.trim()) ||
    (Array.isArray(value) && value.length === 0);
  // A presence report that lists the field overrides what the value itself looks like; otherwise
  // emptiness decides.
  const isMissing = reported ? !reported.present : isEmpty;
  // When requiredWhen is absent or returns undefined, the fixed setting applies; a returned false
  // does override it.
  const isRequired = spec.requiredWhen?.(values, context) ?? spec.required;
  const missing: FormIssue = { path, code: "REQUIRED", message: requiredMessage ?? label, severity: "error" };
  // The field's own check runs even when the value is missing, so both kinds of issue can appear
  // together.
  return [...(isRequired && isMissing ? [missing] : []), ...(spec.validate?.(value, values, context) ?? [])];
}

interface ResourceField {
  readonly path: string;
  readonly label: string;
  readonly resourceType?: string | undefined;
  readonly visibleWhen?: (values: ValueRecord) => boolean;
}

export interface ResourceAvailability {
  readonly resourceType: string;
  readonly value: string;
  readonly available: boolean;
}

/** The fields that name something of the workspace that can't be used (any more). */
export function unavailableResourceIssues(
  form: { readonly sections: readonly { readonly fields: readonly ResourceField[] }[] },
  values: ValueRecord,
  availability: readonly ResourceAvailability[],
  t: Translate,
): FormIssue[] {
  return form.sections.flatMap(({ fields }) =>
    fields.flatMap(({ path, label, resourceType, visibleWhen }) => {
      if (resourceType === undefined || visibleWhen?.(values) === false) return [];
      // A single choice is treated as a list of one, so fields with one resource and with several
      // share the same test.
      const chosen: readonly unknown[] = Array.isArray(values[path]) ? values[path] : [values[path]];
      // Type and value must both match an entry marked unavailable. A value that the availability
      // list doesn't mention raises no issue.
      const isUnavailable = availability.some(
        (entry) => entry.resourceType === resourceType && !entry.available && chosen.includes(entry.value),
      );
      const message = t("orchestration.diagnostic.reason.resource", { field: label });
      return isUnavailable ? [{ path, code: "RESOURCE_UNAVAILABLE", severity: "error", message }] : [];
    }),
  );
}

/** Copies a value member by member, with a path's value replaced. Off the path everything is shared. */
export function setValueAtPath(root: unknown, path: readonly (string | number)[], value: unknown): unknown {
  // With no path, a record replaces the whole root as a shallow copy; any other value leaves the
  // root as it is.
  if (path.length === 0) return isRecord(value) ? { ...value } : root;
  // The next key decides the kind of container: a number needs a list, a text an object. Where the
  // existing value is of another kind, an empty container takes its place.
  const copyOf = (container: unknown, next: string | number | undefined): unknown[] | ValueRecord =>
    typeof next === "number"
      ? Array.isArray(container)
        ? [...(container as unknown[])]
        : []
      : isRecord(container)
        ? { ...container }
        : {};
  const copy = Array.isArray(root) ? [...(root as unknown[])] : copyOf(root, "");
  let container: unknown[] | ValueRecord = copy;
  for (const [index, key] of path.entries()) {
    const isLast = index === path.length - 1;
    // Reads only an object's own members, so a key such as "constructor" doesn't pick up something
    // inherited.
    const read = Array.isArray(container)
      ? typeof key === "number"
        ? (container[key] as unknown)
        : undefined
      : isString(key) && Object.hasOwn(container, key)
        ? container[key]
        : undefined;
    // With the path a, 1, b and the value 3, {a: [x, {b: 2}], c: y} gets a new root, a new list
    // and a new second item with b as 3; x and y stay shared.
    const next = isLast ? value : copyOf(read, path[index + 1]);
    // A key that doesn't fit its container writes nothing. Object members are defined rather than
    // assigned, so that "__proto__" becomes an ordinary member instead of changing the prototype.
    if (Array.isArray(container) && typeof key === "number") container[key] = next;
    else if (!Array.isArray(container) && isString(key))
      Object.defineProperty(container, key, {
        value: next,
        configurable: true,
        enumerable: true,
        writable: true,
      });
    // Steps into the fresh copy, not the original, so the next write can't reach the caller's
    // data.
    if (!isLast) container = next as unknown[] | ValueRecord;
  }
  return copy;
}
