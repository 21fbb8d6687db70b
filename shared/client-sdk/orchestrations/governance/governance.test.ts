/*
 * Exercises the helpers behind governance with plain values: schedules and trigger drafts,
 * database addresses, variable references, run filters and the assistant's models. No state is
 * shared between the tests, and expected dates are built in local time, so they don't depend on
 * one time zone.
 */
import { expect, test } from "vitest";
import { readOrchestrationAssistantModels } from "./policy.ts";
import { isValidRunFilterValue, runFilterRequest } from "./runFilter.ts";
import { buildOrchestrationCronExpression, orchestrationTriggerFromDraft } from "./triggers.ts";
import {
  buildDatabaseConnectionUrl,
  DATABASE_MARKER,
  readDatabaseVariableDescriptor,
  referencedVariables,
} from "./variables.ts";

// Leading zeros go when the time is split into numbers: "09:05" gives minute 5 and hour 9.
test.each([
  [{ frequency: "MINUTES", interval: 15 }, "0 */15 * * * *"],
  [{ frequency: "HOURLY", minute: 5 }, "0 5 * * * *"],
  [{ frequency: "WEEKLY", time: "09:05", weekday: 1 }, "0 5 9 * * 1"],
  [{ frequency: "MONTHLY", time: "18:30", monthDay: 28 }, "0 30 18 28 * *"],
  [{ frequency: "DAILY", time: "00:00" }, "0 0 0 * * *"],
])("the schedule %j is %s", (form, expression) => {
  expect(buildOrchestrationCronExpression(form)).toBe(expression);
});

test("only a catch-up has a number of its own, and a webhook no schedule", () => {
  // The blanks around the expression and the count are there to be trimmed.
  const form = { definitionId: "a", expression: " 0 0 9 * * * ", timezone: "Asia/Tokyo", maxCatchUp: " 5 " };
  const draft = (type: "CRON" | "WEBHOOK", misfirePolicy: "FIRE_ONCE" | "CATCH_UP") =>
    orchestrationTriggerFromDraft({ ...form, type, misfirePolicy });
  expect(draft("CRON", "CATCH_UP")).toMatchObject({
    configuration: { expression: "0 0 9 * * *" },
    maxCatchUp: 5,
  });
  expect(draft("CRON", "FIRE_ONCE").maxCatchUp).toBe(1);
  // The webhook's draft is given a time zone, a policy and a count, and keeps none of them.
  expect(draft("WEBHOOK", "CATCH_UP")).toMatchObject({
    timezone: "UTC",
    misfirePolicy: "SKIP",
    maxCatchUp: 1,
  });
});

// Each engine gets the same awkward texts, which shows where escaping differs: the space in "a b"
// becomes %20 just for dameng, where the name stands in the query. The last row returns the given
// address untouched.
test.each([
  ["postgresql", "jdbc:postgresql://h:1/a b?user=a%40b&password=x%26%2F"],
  ["sqlserver", "jdbc:sqlserver://h:1;databaseName=a b;user=a%40b;password=x%26%2F;encrypt=true"],
  ["oracle", "jdbc:oracle:thin:a%40b/x%26%2F@//h:1/a b"],
  ["kingbase", "jdbc:kingbase8://h:1/a b?user=a%40b&password=x%26%2F"],
  ["dameng", "jdbc:dm://h:1?schema=a%20b&user=a%40b&password=x%26%2F"],
  ["jdbc", "raw"],
])("the address of %s", (engine, url) => {
  expect(buildDatabaseConnectionUrl(engine, "h", 1, "a b", "a@b", "x&/", "raw")).toBe(url);
});

test("a database is read back from its description", () => {
  const read = (description: string, kind: "VALUE" | "SECRET_REFERENCE" = "SECRET_REFERENCE") =>
    readDatabaseVariableDescriptor({ kind, description });
  // With only a host in the description, engine and port come from defaults.
  expect(read(`${DATABASE_MARKER}{"host":"h"}`)).toMatchObject({
    engine: "postgresql",
    host: "h",
    port: 5432,
  });
  // Broken JSON, a missing marker and the kind VALUE each give undefined.
  expect([read(`${DATABASE_MARKER}{`), read("{}"), read(`${DATABASE_MARKER}{}`, "VALUE")]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

test("the variables that a graph refers to are found", () => {
  // `in.x` isn't a variable of the workspace and is left out, while the secret is found inside an
  // array of records.
  const config = { url: "{{ workspace.HOST }}/{{in.x}}", headers: [{ value: "secret://KEY" }], n: 1 };
  expect(referencedVariables([config])).toEqual(["HOST", "KEY"]);
});

// "runsPageSize" shows that the rule for sizes goes by the end of the key. 2024 has a 29 February
// and 2023 hasn't, and 201 characters are one too many.
test.each([
  ["pageSize", 25, false],
  ["runsPageSize", 50, true],
  ["page", 1.5, false],
  ["from", "2024-02-29", true],
  ["from", "2023-02-29", false],
  ["to", "", true],
  ["source", "CRON", false],
  ["actorId", "1", false],
  ["query", "x".repeat(201), false],
])("the run filter %s = %j", (key, value, isValid) => {
  expect(isValidRunFilterValue(key, value)).toBe(isValid);
});

test("a filter for one day covers it whole, where the user is", () => {
  const {
    from = "",
    to = "",
    ...rest
  } = runFilterRequest({ from: "2024-03-05", to: "2024-03-05", mode: "" });
  // The end is exclusive, hence midnight of the 6th. Months count from 0, so 2 is March.
  expect([new Date(from), new Date(to), rest]).toEqual([new Date(2024, 2, 5), new Date(2024, 2, 6), {}]);
});

test("models of the assistant are listed once, and malformed ones refused", () => {
  const model = { provider: "OPEN_AI", model: "m" };
  // The entries differ just in `extra`, which the schema strips, so they count as one.
  expect(readOrchestrationAssistantModels([model, { ...model, extra: 1 }])).toEqual([model]);
  expect(readOrchestrationAssistantModels(null)).toEqual([]);
  // Not a list, a provider in lower case, and a model with a trailing blank.
  for (const broken of [{}, [{ ...model, provider: "openai" }], [{ ...model, model: "m " }]])
    expect(() => readOrchestrationAssistantModels(broken)).toThrow("ORCHESTRATION_ASSISTANT_MODELS_INVALID");
});
