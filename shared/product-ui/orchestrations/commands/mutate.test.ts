/*
 * These tests run mutate on real form data against a fake API and check three things: the result,
 * the requests that went out and whether the page was reloaded. setUp makes the fake, with canned
 * answers by method name, and its submit turns plain fields into a form. Requests are noted in
 * order in `sent`, while reload is a separate spy and so never appears there. Refusals are thrown
 * as API errors, so they pass through the same error handling as a real one. Each test makes its
 * own setUp, so no state is shared between them.
 */
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import type { OrchestrationsApi } from "../context.ts";
import { mutate } from "./mutate.ts";

const t = createTranslator("en-US");

/** Every request succeeds and is noted, but for those that are given. */
function setUp(answers: Record<string, (...values: unknown[]) => unknown> = {}) {
  const sent: unknown[][] = [];
  // Whatever method name is asked for yields an async function, so a test names only the methods
  // whose answers matter; the others resolve to undefined.
  const api = new Proxy(
    {},
    {
      get:
        (_target, name: string) =>
        async (...values: unknown[]) => {
          // The call is noted before its answer is worked out, so a refused request counts as
          // sent, too.
          sent.push([name, ...values]);
          // An answer that throws becomes a rejected promise here, since the function around it is
          // async.
          return answers[name]?.(...values);
        },
    },
  ) as OrchestrationsApi;
  const reload = vi.fn(() => Promise.resolve());
  const submit = (fields: Record<string, string | readonly string[]>) => {
    const form = new FormData();
    // A list becomes several entries under one name, as the batch commands expect; a single text
    // becomes one entry.
    for (const [name, value] of Object.entries(fields))
      for (const each of [value].flat()) form.append(name, each as string);
    return mutate({ api, locale: "en-US", reload, t }, form);
  };
  return { sent, reload, submit };
}

/**
 * Gives a function that throws only when called, so it can stand as an answer itself or be called
 * at once inside a condition.
 */
const refusal =
  (status: number, code: string, details = {}) =>
  () => {
    throw new OrchestrationApiError({ status, code, message: "Refused", details });
  };

test("a copy has the real settings of its original", async () => {
  // The password has to reach the copy unchanged, which shows that the nodes were taken from
  // loadProductDetail.
  const nodes = [{ id: "n", config: { maxTokens: 2048, password: "secret" } }];
  const definition = { name: "Flow", description: "", nodes, edges: [], viewport: { x: 0, y: 0, zoom: 1 } };
  const { sent, submit, reload } = setUp({
    loadProductDetail: () => ({ definition }),
    create: () => ({ id: "copy" }),
  });
  await submit({ command: "duplicate", orchestrationId: "o" });
  expect(sent.at(-1)).toEqual(["apply", "copy", expect.objectContaining({ type: "REPLACE_GRAPH", nodes })]);
  expect(reload).toHaveBeenCalledOnce();
});

// In order: two ids with one version, a negative version, 101 items where 100 are the most, an
// availability that the batch form doesn't take, no command, and no orchestration.
test.each([
  [{ command: "enable-batch", orchestrationId: ["a", "b"], version: ["1"] }],
  [{ command: "delete-batch", orchestrationId: ["a"], version: ["-1"] }],
  [{ command: "disable-batch", orchestrationId: Array(101).fill("a"), version: Array(101).fill("1") }],
  [{ command: "set-component-policies", componentKey: ["a"], availability: ["HIDDEN"] }],
  [{ orchestrationId: "o" }],
  [{ command: "publish" }],
])("nothing is sent for a form that makes no sense (%#)", async (fields) => {
  const { sent, submit } = setUp();
  expect((await submit(fields as Record<string, string>)).kind).toBe("error");
  expect(sent).toEqual([]);
});

test("deleting several for good ends at the first that can't be", async () => {
  // The request for "a" succeeds and the one for "b" is refused, so "c" is never sent: two
  // requests in all, and no reload.
  const { sent, submit, reload } = setUp({ purge: (id) => id === "b" && refusal(409, "ANY")() });
  const result = await submit({
    command: "purge-batch",
    orchestrationId: ["a", "b", "c"],
    version: ["1", "1", "1"],
  });
  expect([result.message, sent.length]).toEqual(["Refused", 2]);
  expect(reload).not.toHaveBeenCalled();
});

test("an invalid graph isn't published, and its problems come back", async () => {
  const validation = { valid: false, definitionVersion: 2, errors: ["a", "b"] };
  const { sent, submit } = setUp({ validate: () => validation });
  const result = await submit({ command: "save-and-publish", orchestrationId: "o", name: "Flow" });
  expect(result).toMatchObject({ kind: "error", message: "2 problems have to be solved first.", validation });
  // The absence of "publish" is the point here: the basics are saved first, and the validation
  // then stops the rest.
  expect(sent.map(([name]) => name)).toEqual(["update", "validate"]);
});

test("a published webhook's address comes with its secret, which shows even without it", async () => {
  const publish = () => ({ webhook: { triggerId: "w", secret: "s" } });
  const items = [{ id: "v" }, { id: "w", webhookUrl: "https://plane.example/w" }];
  const form = { command: "publish", orchestrationId: "o" };
  expect(await setUp({ publish, loadTriggerPage: () => ({ items }) }).submit(form)).toMatchObject({
    createdTriggerSecret: "s",
    webhookUrl: "https://plane.example/w",
  });
  // The address can't be loaded this time, yet publishing has succeeded and the secret must still
  // be handed over.
  expect(await setUp({ publish, loadTriggerPage: refusal(500, "ANY") }).submit(form)).toMatchObject({
    kind: "success",
    createdTriggerSecret: "s",
  });
});

test("a webhook's secret can be replaced once more after the answer was lost", async () => {
  // The fake server's current version. The first attempt raises it from 3 to 4 and then fails as
  // if the answer was lost.
  let version = 3;
  const { submit } = setUp({
    loadTriggerPage: () => ({ items: [{ id: "w", version }] }),
    rotateTriggerSecret(_id, known) {
      if (known !== version) return refusal(409, "ORCHESTRATION_TRIGGER_VERSION_CONFLICT")();
      version += 1;
      if (version === 4) throw new Error("CONTROL_PLANE_UNREACHABLE");
      return { secret: "s" };
    },
  });
  const form = { command: "rotate-trigger-secret", triggerId: "w", definitionId: "o", version: "3" };
  expect(await submit(form)).toMatchObject({ kind: "error", isUnanswered: true });
  // The form still says 3, but the fake now takes only 4, so this passes only if the retry finds
  // out the current version. That raises it to 5, and the secret is returned.
  expect(await submit({ ...form, isAgain: "true" })).toMatchObject({ createdTriggerSecret: "s" });
});

test("a refusal says which orchestrations can't be enabled, and whether the right to edit is gone", async () => {
  const code = "ORCHESTRATION_CONFIGURATION_INVALID";
  // The numeric nodeId is left out of the result, and the second failure is dropped whole because
  // it has no id.
  const failures = [{ id: "a", code, issueCode: "REQUIRED", name: "Flow", nodeId: 1 }, { code: "X" }];
  const blocked = setUp({
    applyLifecycleBatch: refusal(400, "ORCHESTRATION_BATCH_ENABLE_BLOCKED", { failures, traceId: "t" }),
  });
  expect(await blocked.submit({ command: "enable-batch", orchestrationId: "a", version: "1" })).toEqual({
    kind: "error",
    message: "Some of these have problems, so none was enabled.",
    batchEnableFailures: [
      { id: "a", code, reason: "This is required.", name: "Flow", issueCode: "REQUIRED" },
    ],
    batchEnableTraceId: "t",
  });
  const denied = setUp({ delete: refusal(403, "ANY") });
  expect(await denied.submit({ command: "delete", orchestrationId: "a", version: "3" })).toMatchObject({
    workspaceAccessRecheck: true,
  });
  expect(await setUp().submit({ command: "delete", orchestrationId: "a", version: "3" })).toMatchObject({
    deletedOrchestrationVersion: 4,
  });
});

test("an unknown command is said to be one", async () => {
  const { submit } = setUp();
  // "constructor" exists on every plain object by inheritance, so a plain lookup in the command
  // tables would find a function and call it.
  expect((await submit({ command: "constructor", orchestrationId: "o" })).message).toBe(
    "This version doesn't know that operation.",
  );
});
