/*
 * Exercises the path from a table of rows to the HTTP request fields, the response fields and the
 * result schema made from it, and the way back from stored configurations to rows. Rows come from
 * a sample object, a schema or the small `row` helper, pass through a projection, merge or edit,
 * and are compared with plain objects. The cases share no state. New rows get random ids, so ids
 * are compared with one another and not with fixed texts.
 */
import { expect, test } from "vitest";
import { setOrchestrationConfigurationField } from "../configurationEdits.ts";
import {
  checkHttpParameters,
  httpBodyContentType,
  httpRequestRows,
  pendingSuccessConditionSuggestion,
  setHttpBodyContentType,
  suggestSuccessCondition,
} from "./parameters.ts";
import {
  httpParameterNameIssue,
  httpParameterRowsFromSample,
  mergeHttpParameterRows,
  newHttpParameterRow,
  resolveHttpParameterPaths,
  resultSchemaFromParameterRows,
  resultSchemaParameterRows,
  type HttpParameterRow,
} from "./rows.ts";
import { httpAuthKind, splitHttpUrl } from "./settings.ts";

/**
 * The location falls back to the body, and the given fields are spread over the defaults, so a
 * case names only what it is about.
 */
const row = (fields: Partial<HttpParameterRow>) => newHttpParameterRow(fields.location ?? "body", fields);

// The scheme comes out in lower case, an address without one counts as http, and the path keeps
// its query and fragment. A blank address has an empty host instead of failing.
test.each([
  ["HTTPS://a.cn/b?c=1", "https", "a.cn", "/b?c=1"],
  ["//a.cn:8080#top", "http", "a.cn:8080", "#top"],
  ["a.cn", "http", "a.cn", ""],
  ["  ", "http", "", ""],
])("the address %j has its parts", (url, scheme, host, path) => {
  expect(splitHttpUrl(url)).toEqual({ scheme, host, path });
});

// "api-key" hands the choice to `api_auth_type`, and an empty `authType` hands it to `auth_mode`.
// An unknown name or a value that isn't a text means "none".
test.each([
  [{ authType: "api-key", api_auth_type: "basic" }, "basic"],
  [{ authType: "digest" }, "none"],
  [{ authType: "", auth_mode: "bearer" }, "bearer"],
  [{ authType: 7 }, "none"],
])("%j authenticates by %s", (configuration, kind) => {
  expect(httpAuthKind(configuration)).toBe(kind);
});

test("what the user edits in the rows is what the request is made from", () => {
  const rows = httpParameterRowsFromSample(
    { order: { id: 7, tags: ["a"], lines: [{ sku: "x" }] }, note: "n" },
    "body",
  );
  // Choosing the type adds the Content-Type header row, so emptying `headers` below makes that
  // field disagree with the rows.
  const patch = setHttpBodyContentType(rows, "application/json", "");
  expect(patch["body"]).toEqual({ order: { id: 7, tags: ["a"], lines: [{ sku: "x" }] }, note: "n" });
  expect(patch["headers"]).toEqual({ "Content-Type": "application/json" });
  expect(checkHttpParameters(patch)).toEqual([]);
  expect(checkHttpParameters({ ...patch, headers: {} })).toEqual([
    { path: "headers", code: "HTTP_PARAMETER_CONFLICT" },
  ]);

  // A form field holds only text, so `order`, which has children, is sent as JSON, while `note`
  // keeps its text as it is.
  const asForm = setHttpBodyContentType(rows, "application/x-www-form-urlencoded", "");
  expect(asForm["body_urlencoded"]).toMatchObject({ note: "n", order: expect.stringContaining('"id":7') });
  const none = setHttpBodyContentType(asForm["requestParameters"] as HttpParameterRow[], "none", "");
  expect(none).toMatchObject({ headers: {}, bodyMode: "none", body: {} });
  // These rows hold a body again and would imply JSON. The "none" stored in `bodyContentType`
  // marks the mode as chosen, so editing the rows doesn't undo it.
  const edited = setOrchestrationConfigurationField("native.http-request", none, "requestParameters", rows);
  expect(edited).toMatchObject({ bodyMode: "none", body: {} });
});

test("a header named constructor stays a row and reaches no object that a command carries", () => {
  const rows = [
    row({ location: "header", name: "constructor", value: "1" }),
    row({ name: "__proto__", value: "2" }),
  ];
  const configuration = setOrchestrationConfigurationField(
    "native.http-request",
    {},
    "requestParameters",
    rows,
  );
  expect(configuration["headers"]).toEqual({});
  // Own keys are counted, because a `__proto__` entry could otherwise escape a comparison of plain
  // values.
  expect(Object.keys(configuration["body"] as object)).toEqual([]);
  expect(configuration["requestParameters"]).toHaveLength(2);
});

test("configurations without rows get the same ones each time", () => {
  const configuration = {
    headers: { Accept: "json" },
    query: { q: "1" },
    bodyMode: "JSON",
    body: { a: { b: 1 } },
  };
  const rows = httpRequestRows(configuration);
  expect(rows).toEqual(httpRequestRows(configuration));
  // The ids are made from location and position: `a` is "body-0" and `b` is "body-1", whose parent
  // must be renamed along with it.
  expect(rows.find(({ name }) => name === "b")?.parentId).toBe(rows.find(({ name }) => name === "a")?.id);
});

test("a blank Content-Type header leaves the choice to the body's mode", () => {
  // The name still matches with its trailing space and lower case; only the blank value makes the
  // search go on to the mode.
  const requestParameters = [row({ location: "header", name: "content-type ", value: " " })];
  expect(httpBodyContentType({ requestParameters, bodyMode: "raw" })).toBe("text/plain");
});

test.each([
  ["a parent that isn't there", [{ id: "a", parentId: "b" }]],
  ["its own parent", [{ id: "a", parentId: "a" }]],
  ["one id twice", [{ id: "a" }, { id: "a" }]],
])("a damaged table is reported once and stops nothing: %s", (_name, requestParameters) => {
  // `headers` disagrees with the rows as well, but a conflict can't be judged on a broken table,
  // so only the table is reported.
  const configuration = { requestParameters, headers: { old: "1" } };
  expect(checkHttpParameters(configuration)).toEqual([
    { path: "requestParameters", code: "HTTP_PARAMETER_ROWS_INVALID" },
  ]);
  expect(httpRequestRows(configuration)).toHaveLength(requestParameters.length);
});

test("names are unique below one parent, header names in any letter case", () => {
  const names = (location: HttpParameterRow["location"], ...all: string[]) =>
    httpParameterNameIssue(
      all.map((name) => row({ location, name })),
      [],
    );
  expect(names("header", "Accept", "accept")).toBe("duplicateName");
  expect(names("body", "Id", "id")).toBeUndefined();
  expect(names("query", "a", "a ")).toBe("duplicateName");
  // A response row needs a path too; its name alone isn't enough.
  expect(httpParameterNameIssue([], [row({ name: "a" })])).toBe("nameRequired");
});

test("samples nest five levels deep, and children of a list have its path", () => {
  const deep = { l0: { l1: { l2: { l3: { l4: { l5: { l6: 1 } } } } } } };
  const rows = httpParameterRowsFromSample(deep, "body");
  // `l0` to `l4` stand at depths 0 to 4 and are opened. `l5` stands at depth 5, so its object
  // stays JSON text in the value.
  expect(rows.at(-1)).toMatchObject({ name: "l5", value: '{"l6":1}' });
  expect(() => httpParameterRowsFromSample([1], "body")).toThrow("OBJECT_REQUIRED");
  const fields = resolveHttpParameterPaths(
    httpParameterRowsFromSample({ data: { items: [{ id: 1 }] } }, "body"),
  );
  expect(fields.map(({ path }) => path)).toEqual(["data", "data.items", "data.items.0.id"]);
});

test("merged rows keep their ids; new ones hang below the matching parent", () => {
  const existing = httpParameterRowsFromSample({ a: { b: 1 } }, "body");
  const merged = mergeHttpParameterRows(existing, httpParameterRowsFromSample({ a: { b: 2, c: 3 } }, "body"));
  // `a` has children and therefore an empty value, `b` takes the imported 2, and `c` is added at
  // the end.
  expect(merged.map(({ name, value }) => name + value)).toEqual(["a", "b2", "c3"]);
  expect(merged[1]?.id).toBe(existing[1]?.id);
  expect(merged[2]?.parentId).toBe(existing[0]?.id);
});

test("a result's schema keeps what rows can't say, until a field's type changes", () => {
  const previous = {
    type: "object",
    properties: { day: { type: "string", format: "date" } },
    required: ["day"],
  };
  const rows = resultSchemaParameterRows({ result_schema: previous });
  const described = rows.map((each) => ({ ...each, description: "When" }));
  expect(resultSchemaFromParameterRows(described, previous).result_schema).toEqual({
    type: "object",
    properties: { day: { type: "string", format: "date", description: "When" } },
    required: ["day"],
  });
  // With a new type, the old `format` would describe a value that no longer exists, so the former
  // property is dropped whole.
  const retyped = rows.map((each) => ({ ...each, type: "number" as const }));
  expect(resultSchemaFromParameterRows(retyped, previous).result_schema.properties).toEqual({
    day: { type: "number" },
  });
});

test("a suggestion waits for the user only while the response has its field", () => {
  const successConditionSuggestion = { status: "pending", evidence: "EXAMPLE", path: "code", value: "0" };
  const configuration = {
    successConditionSuggestion,
    responseParameters: [row({ name: "code", path: "code" })],
  };
  expect(pendingSuccessConditionSuggestion(configuration)).toMatchObject({ path: "code", value: "0" });
  // Without response rows there is no field `code` for the suggestion to refer to.
  expect(pendingSuccessConditionSuggestion({ successConditionSuggestion })).toBeUndefined();

  const example = { data: [], code: 0, msg: "" };
  // `data` comes first but isn't a known success field; `code` is, and its number 0 matches as the
  // text "0".
  expect(
    pendingSuccessConditionSuggestion({ ...configuration, ...suggestSuccessCondition({}, example) }),
  ).toEqual({ path: "code", value: "0", valueType: "number", failureMessagePath: "msg" });
  // A success path that is already set counts as the user's decision.
  expect(suggestSuccessCondition({ successBodyPath: "ok" }, example)).toEqual({});
});
