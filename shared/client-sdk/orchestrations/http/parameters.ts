/*
 * Turns the table of request rows into the headers, query and body fields of an HTTP
 * configuration, and recovers rows from configurations that have only those fields. A change of
 * rows or of content type goes through one projection, which fills at most one of the body fields
 * according to the body mode. The checks run the same projection again and compare its result with
 * what is stored, so a change to the projection also changes what counts as a conflict. Response
 * rows become an output schema, and an example response can yield a suggestion for telling success
 * that waits for the user's decision. The functions return new objects or patches and leave the
 * given configuration unchanged.
 */
import { isUnsafeKey } from "../../results/presentation.ts";
import { isFilledText, isRecord, isString, type ValueRecord } from "../../validation/values.ts";
import { valueText } from "../typedValues.ts";
import {
  httpParameterRowsFromSample,
  readHttpParameterRows,
  resolveHttpParameterPaths,
  schemaFromRows,
  structuredValues,
  withDescendants,
  type HttpParameterLocation,
  type HttpParameterRow,
} from "./rows.ts";

/**
 * The rows are what the user edits. The fields that the request is made from, such as `headers`, are projections
 * of them.
 */
export type HttpBodyMode = "none" | "raw" | "JSON" | "form-data" | "x-www-form-urlencoded";

/**
 * Read in both directions: from content type to mode when the user chooses, and from mode to
 * content type when a configuration has only the mode.
 */
const structuredModes = new Map<string, HttpBodyMode>([
  ["application/json", "JSON"],
  ["multipart/form-data", "form-data"],
  ["application/x-www-form-urlencoded", "x-www-form-urlencoded"],
]);
const RAW_TYPES = ["text/plain", "text/html", "application/xml"];
export const HTTP_BODY_CONTENT_TYPES = ["none", ...structuredModes.keys(), ...RAW_TYPES];
export const isRawHttpBody = (contentType: string): boolean => RAW_TYPES.includes(contentType);

/**
 * Header names are the same in any letter case, so "content-type " must be found as well, or a
 * second header would be sent beside it.
 */
const isContentType = ({ location, name }: HttpParameterRow) =>
  location === "header" && name.trim().toLowerCase() === "content-type";

/**
 * The older field counts only where `bodyMode` is null or undefined. The projection writes both,
 * so they agree after each edit.
 */
const bodyModeOf = ({ bodyMode, body_type: older }: ValueRecord): unknown => bodyMode ?? older;

/** Configurations without rows get rows with the same ids each time that they are read. */
function entriesFrom(value: unknown, location: HttpParameterLocation): HttpParameterRow[] {
  const rows = isRecord(value) ? httpParameterRowsFromSample(value, location) : [];
  // Sample rows come with random ids. Each is replaced by location and position, such as "body-1",
  // and parents are looked up in the same map so that the tree stays whole.
  const ids = new Map(rows.map(({ id }, index) => [id, `${location}-${index}`]));
  return rows.map((row) => ({
    ...row,
    id: ids.get(row.id) ?? row.id,
    parentId: row.parentId && ids.get(row.parentId),
  }));
}

/** Older and imported configurations have only the projections. */
export const httpRequestRows = (configuration: ValueRecord): HttpParameterRow[] =>
  readHttpParameterRows(configuration["requestParameters"]) ?? [
    ...entriesFrom(configuration["query"] ?? configuration["params"], "query"),
    ...entriesFrom(configuration["headers"], "header"),
    ...entriesFrom(bodyValue(configuration), "body"),
  ];

function bodyValue(configuration: ValueRecord): unknown {
  switch (bodyModeOf(configuration)) {
    case "form-data":
      return configuration["body_form_data"];
    case "x-www-form-urlencoded":
      return configuration["body_urlencoded"];
    case "raw":
      // A raw body is one text without fields, so there is nothing to show as rows.
      return undefined;
    default:
      return configuration["body"];
  }
}

/**
 * Used where no mode has been chosen: one named body row is enough for JSON, and a table with only
 * unnamed ones sends no body.
 */
const impliedMode = (rows: readonly HttpParameterRow[]): HttpBodyMode =>
  rows.some(({ location, name }) => location === "body" && isFilledText(name)) ? "JSON" : "none";

/**
 * Makes the request fields from the rows. Query, headers and forms are flat and hold texts; the
 * JSON body keeps its nesting and types. If two rows have the same name at the top, the later one
 * wins, as in any object made from entries.
 */
export function projectHttpRequestParameters(
  rows: readonly HttpParameterRow[],
  bodyMode: HttpBodyMode = impliedMode(rows),
) {
  // The engine sends a row that no projection can hold by itself.
  const entries = (location: HttpParameterLocation, isFlat: boolean): Record<string, unknown> =>
    Object.fromEntries(
      structuredValues(rows, location).flatMap(([row, value]) => {
        const name = row.name.trim();
        if (isUnsafeKey(name)) return [];
        // The set contains the row itself, so a size above 1 means that something stands below it.
        // A parent `order` with a child `id` of 7 becomes the text {"id":7}; a row without
        // children keeps its text, so "007" isn't turned into a number.
        const hasChildren = isFlat && withDescendants(rows, row.id).size > 1;
        return [[name, isFlat ? (hasChildren ? JSON.stringify(value) : row.value) : value]];
      }),
    );
  // `query` and `params` get the same object, so readers of either name see the same values.
  const query = entries("query", true);
  return {
    requestParameters: rows,
    headers: entries("header", true),
    query,
    params: query,
    bodyMode,
    body_type: bodyMode,
    body: bodyMode === "JSON" ? entries("body", false) : {},
    body_form_data: bodyMode === "form-data" ? entries("body", true) : {},
    body_urlencoded: bodyMode === "x-www-form-urlencoded" ? entries("body", true) : {},
  };
}

/**
 * An explicit choice wins over a Content-Type row with a value, and that over the mode. A
 * configuration with none of them, or with the mode "none" alone, counts as JSON.
 */
export function httpBodyContentType(configuration: ValueRecord): string {
  if (isString(configuration["bodyContentType"])) return configuration["bodyContentType"];
  const header = httpRequestRows(configuration).find(isContentType);
  if (isFilledText(header?.value)) return header.value;
  const mode = bodyModeOf(configuration);
  if (mode === "raw") return "text/plain";
  return [...structuredModes].find(([, each]) => each === mode)?.[0] ?? "application/json";
}

export function setHttpBodyContentType(
  rows: readonly HttpParameterRow[],
  contentType: string,
  rawBody: string,
): ValueRecord {
  if (!HTTP_BODY_CONTENT_TYPES.includes(contentType))
    throw new TypeError("HTTP_BODY_CONTENT_TYPE_UNSUPPORTED");
  const isRaw = isRawHttpBody(contentType);
  // A named top-level row counts as a body once it has a value, can hold others or has children. A
  // text row with a name but no value doesn't, so a table that is just being filled in sends
  // nothing.
  const hasRows = rows.some(
    ({ id, location, parentId, name, value, type }) =>
      location === "body" &&
      !parentId &&
      isFilledText(name) &&
      (isFilledText(value) ||
        type === "object" ||
        type === "array" ||
        rows.some((row) => row.parentId === id)),
  );
  const hasBody = contentType !== "none" && (isRaw ? rawBody !== "" : hasRows);
  // The id of an existing Content-Type row is reused, so the row remains the same one for whoever
  // refers to it by id.
  const header: HttpParameterRow = {
    id: rows.find(isContentType)?.id ?? "http-body-content-type",
    location: "header",
    name: "Content-Type",
    value: contentType,
    type: "string",
  };
  // All Content-Type rows are taken out first, and one is put back only if there is a body.
  // Repeated calls therefore don't pile up headers.
  const others = rows.filter((row) => !isContentType(row));
  const structuredMode = hasBody ? (structuredModes.get(contentType) ?? "none") : "none";
  // The raw text must follow the projection, which sets `body` to an empty object in modes other
  // than JSON. The content type is stored even when the mode ends up as "none" for lack of a body;
  // that is how a later refresh tells an empty body from an unwanted one.
  return {
    ...projectHttpRequestParameters(hasBody ? [...others, header] : others, isRaw ? "raw" : structuredMode),
    bodyContentType: contentType,
    ...(isRaw && { body: rawBody }),
  };
}

/** Rebuilds the fields that are made from the changed ones. */
export function refreshHttpParameterProjections(
  configuration: ValueRecord,
  changed: readonly string[],
): ValueRecord {
  const request = changed.includes("requestParameters")
    ? readHttpParameterRows(configuration["requestParameters"])
    : undefined;
  const response = changed.includes("responseParameters")
    ? readHttpParameterRows(configuration["responseParameters"])
    : undefined;
  const mode = bodyModeOf(configuration);
  // JSON isn't among the kept modes because the rows imply it: it comes back with the first named
  // body row and goes with the last.
  const isChosen =
    mode === "raw" ||
    mode === "form-data" ||
    mode === "x-www-form-urlencoded" ||
    // Without that choice, "none" only says that there was nothing to send.
    (mode === "none" && configuration["bodyContentType"] === "none");
  const keptMode = isChosen ? mode : undefined;
  // Later spreads win: the projections replace the old fields, then the raw text is put back over
  // the empty body. A table that isn't an array has no rows to read, so its fields stay as they
  // are.
  return {
    ...configuration,
    ...(request && projectHttpRequestParameters(request, keptMode)),
    ...(request && mode === "raw" && { body: configuration["body"] }),
    ...(response && { outputSchema: responseSchema(response) }),
  };
}

/**
 * A path such as "data.items.0.id" becomes the steps at which the field is placed in the schema.
 * Rows without a path stand under their name.
 */
const responseSchema = (rows: readonly HttpParameterRow[]) =>
  schemaFromRows(rows, ({ path, name }) => (path?.trim() || name.trim()).split("."));

interface HttpParameterFinding {
  readonly path: string;
  readonly code: "HTTP_PARAMETER_ROWS_INVALID" | "HTTP_PARAMETER_CONFLICT";
}

/**
 * True if no id occurs twice and each parent exists and leads up to a root. Entries that aren't
 * records are ignored here, as they are when the rows are read.
 */
function isForest(rows: readonly unknown[]): boolean {
  const records = rows.filter(isRecord);
  const ids = records.map(({ id }) => id).filter((id) => isString(id) && id !== "");
  const byId = new Map(records.map((row) => [row["id"], row]));
  if (new Set(ids).size < ids.length) return false;
  return records.every((row) => {
    // The row's own id is in the set from the start, so a row that is its own parent fails at the
    // first step, and a loop such as a, b, a at the second.
    const seen = new Set([row["id"]]);
    for (let { parentId } = row; isString(parentId) && parentId !== "";) {
      const parent = byId.get(parentId);
      if (!parent || seen.has(parentId)) return false;
      seen.add(parentId);
      ({ parentId } = parent);
    }
    return true;
  });
}

export const checkHttpParameterRows = (configuration: ValueRecord): HttpParameterFinding[] =>
  ["requestParameters", "responseParameters"].flatMap((path) => {
    const rows = configuration[path];
    return Array.isArray(rows) && !isForest(rows) ? [{ path, code: "HTTP_PARAMETER_ROWS_INVALID" }] : [];
  });

/** With its keys in order. */
const canonicalText = (value: unknown): string =>
  JSON.stringify(value, (_key, inner: unknown) =>
    isRecord(inner)
      ? Object.fromEntries(Object.entries(inner).sort(([one], [other]) => (one < other ? -1 : 1)))
      : inner,
  ) ?? "";

/**
 * `changed`, where what follows the table in `former` follows the changed one: a text that is sent may be made from
 * several of its rows.
 */
export function withRemadeHttpProjections(former: ValueRecord, changed: ValueRecord): ValueRecord {
  if (!Array.isArray(former["requestParameters"])) return changed;
  // Both configurations are projected, which shows for each field whether its former content came
  // from the rows.
  const [made, remade]: ValueRecord[] = [former, changed].map((configuration) =>
    refreshHttpParameterProjections(configuration, ["requestParameters"]),
  );
  // A field that matched its projection follows the changed rows; one that differed was set by
  // other means and keeps its value. Fields that the refresh doesn't touch match trivially and
  // come out as they are in `changed`. No field is added.
  return Object.fromEntries(
    Object.entries(changed).map(([field, value]) => [
      field,
      canonicalText(former[field]) === canonicalText(made?.[field]) ? remade?.[field] : value,
    ]),
  );
}

export function checkHttpParameters(configuration: ValueRecord): HttpParameterFinding[] {
  const invalid = checkHttpParameterRows(configuration);
  if (invalid.length > 0) return invalid;
  const made = refreshHttpParameterProjections(configuration, ["requestParameters", "responseParameters"]);
  // `body` is compared only for JSON, since in the other modes it may hold a raw text that rows
  // don't describe.
  const isJson = (bodyModeOf(configuration) ?? impliedMode(httpRequestRows(configuration))) === "JSON";
  const compared = [
    ...(Array.isArray(configuration["requestParameters"])
      ? ["headers", "query", "body_form_data", "body_urlencoded", ...(isJson ? ["body"] : [])]
      : []),
    ...(Array.isArray(configuration["responseParameters"]) ? ["outputSchema"] : []),
  ];
  // A missing projection is no conflict, only one that says something else. Key order doesn't
  // matter, but the order of a list does.
  return compared.flatMap((path) =>
    Object.hasOwn(configuration, path) && canonicalText(configuration[path]) !== canonicalText(made[path])
      ? [{ path, code: "HTTP_PARAMETER_CONFLICT" }]
      : [],
  );
}

/** Fields by which many services tell success, whatever the HTTP status, and what they hold then. */
const SUCCESS_VALUES = new Map([
  ["success", ["true"]],
  ["ok", ["true"]],
  ["code", ["0", "200"]],
  ["errcode", ["0"]],
  ["errno", ["0"]],
  ["retcode", ["0"]],
]);
const MESSAGE_FIELDS = ["message", "msg", "errmsg"];

/** The suggestion that follows from an example response, unless the user has decided already. */
export function suggestSuccessCondition(configuration: ValueRecord, sample: unknown): ValueRecord {
  const { successBodyPath: chosen, successConditionSuggestion: former } = configuration;
  if (!isRecord(sample) || isFilledText(chosen)) return {};
  const names = Object.keys(sample);
  // Only top-level fields are looked at, in the order of the sample, and name and value must both
  // fit: a `code` of 0 is taken, a `code` of 1 is passed over.
  const path = names.find((name) =>
    SUCCESS_VALUES.get(name.toLowerCase())?.includes(valueText(sample[name])),
  );
  // A former suggestion for the same path blocks a new one whatever its status, so a dismissed
  // suggestion doesn't return with the next example.
  if (path === undefined || (isRecord(former) && former["path"] === path)) return {};
  return {
    successConditionSuggestion: {
      status: "pending",
      evidence: "EXAMPLE",
      path,
      value: valueText(sample[path]),
      valueType: typeof sample[path],
      failureMessagePath: names.find((name) => MESSAGE_FIELDS.includes(name.toLowerCase())) ?? "",
    },
  };
}

export interface SuccessConditionSuggestion {
  readonly path: string;
  readonly value: string;
  readonly valueType: unknown;
  readonly failureMessagePath: string;
}

/** What an example response says about when a call has succeeded, until the user has decided on it. */
export function pendingSuccessConditionSuggestion(
  configuration: ValueRecord,
): SuccessConditionSuggestion | undefined {
  const suggestion = configuration["successConditionSuggestion"];
  if (!isRecord(suggestion) || suggestion["status"] !== "pending" || suggestion["evidence"] !== "EXAMPLE")
    return undefined;
  const { path, value, valueType, failureMessagePath } = suggestion;
  if (!isString(path) || !isString(value)) return undefined;
  // The response rows may have changed since the suggestion was made, so its path must still be
  // the resolved path of one of them.
  const fields = resolveHttpParameterPaths(readHttpParameterRows(configuration["responseParameters"]) ?? []);
  return fields.some((field) => field.path === path)
    ? { path, value, valueType, failureMessagePath: isString(failureMessagePath) ? failureMessagePath : "" }
    : undefined;
}

const SUGGESTED_FIELDS: readonly unknown[] = [
  "successConditionSuggestion",
  "successBodyPath",
  "successBodyValue",
];

/**
 * Returns a patch that records the decision. The suggestion stays with its new status, which keeps
 * it from being made again, and its fields leave the pending list whether it was accepted or
 * dismissed. Other pending fields stay.
 */
export function resolveSuccessConditionSuggestion(
  configuration: ValueRecord,
  accepted: boolean,
): ValueRecord {
  const { successConditionSuggestion: suggestion, _configurationPending: pending } = configuration;
  return {
    ...(isRecord(suggestion) && {
      successConditionSuggestion: { ...suggestion, status: accepted ? "accepted" : "dismissed" },
    }),
    _configurationPending: Array.isArray(pending)
      ? pending.filter((field) => !SUGGESTED_FIELDS.includes(field))
      : [],
  };
}
