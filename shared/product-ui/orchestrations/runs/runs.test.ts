/*
 * Checks what a viewer is told of a run: its times, reasons, node states and result, and the files
 * of its steps. These tests pass literal values and compare what comes back. The two RunMonitor
 * tests hand in their own load and subscribe functions, and so choose when an answer or a change
 * arrives. There the order of the calls is what is tested, so their steps can't be rearranged.
 */
import { describeEntryInput, isEntryInputComplete } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { createFormatter, createTranslator, type Translate } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { hasOutdatedResult, knownOutputs, RunMonitor } from "./monitor.ts";
import { countNodeRunStatuses, nodeRunTone, shapeHttpRequestResult } from "./nodeRuns.ts";
import { filesOfStep, mergeStepOutputFiles } from "./results/outputFiles.ts";
import {
  formatOrchestrationRunDuration,
  formatRunElapsed,
  pickSummaryText,
  runReasonText,
  runResultText,
} from "./texts.ts";

/**
 * Returns the last part of the key and then the values, such as durationMinutesSeconds 1 0, so the
 * duration tests don't depend on the wording of a language.
 */
const t = ((key: string, values: object = {}) =>
  [key.split(".").at(-1), ...Object.values(values)].join(" ")) as Translate;

test("durations are told to the second while a run goes on, and exactly afterwards", () => {
  const startedAt = "2026-01-01T00:00:00.000Z";
  const at = (ms: number) => Date.parse(startedAt) + ms;
  const running = { status: "RUNNING", startedAt };
  // While a run goes on, the unfinished second is dropped: 59,900 ms is still 59, and only 60,000
  // ms makes 1 minute 0.
  expect(formatRunElapsed(running, "en-US", t, at(59_900))).toBe("durationSeconds 59");
  expect(formatRunElapsed(running, "en-US", t, at(60_000))).toBe("durationMinutesSeconds 1 0");
  // The status is padded and in lower case, and the run has no end time, so no duration can be
  // told.
  expect(formatRunElapsed({ status: " failed ", startedAt }, "en-US", t)).toBe("—");
  // A finished duration is rounded instead: 119,600 ms is 119.6 seconds and becomes 2 minutes 0,
  // while 4,249 ms keeps one decimal.
  expect(formatOrchestrationRunDuration(119_600, "en-US", t)).toBe("durationMinutesSeconds 2 0");
  expect(formatOrchestrationRunDuration(4_249, "en-US", t)).toBe("durationSeconds 4.2");
});

test("a run that a trigger couldn't start has the true reason", () => {
  // Both cases carry the same missed record, so the error code alone must decide which sentence is
  // given.
  const missed = { first: "2026-01-01T09:00:00Z", last: "2026-01-01T09:00:00Z", count: 1 };
  const [english, format] = [createTranslator("en-US"), createFormatter("en-US")];
  const reasonOf = (errorMessage: string) =>
    runReasonText({ status: "CANCELLED", errorMessage, missed }, english, format);
  expect(reasonOf("ORCHESTRATION_RUN_MISSED")).toMatch(/server wasn't running/);
  expect(reasonOf("GOVERNANCE_WORKSPACE_FROZEN")).toBe("An administrator had frozen all agents.");
});

test("a node waits for people only while neither it nor its run has ended", () => {
  // The request id stays in the outputs after a node has ended, so its presence alone can't mean
  // that somebody is awaited.
  const outputs = { pending_input_request_id: "1" };
  expect(nodeRunTone({ status: "WAITING", outputs }, "WAITING")).toEqual({
    tone: "waiting",
    waitingFor: "input",
  });
  expect(nodeRunTone({ status: "SUCCEEDED", outputs }, "RUNNING")).toEqual({ tone: "done" });
  expect(nodeRunTone({ status: "WAITING", outputs }, "CANCELLED").waitingFor).toBeUndefined();
  // The rejected outcome must win over both the COMPLETED status and the request id left in the
  // outputs.
  const refused = { componentKey: "native.member", status: "COMPLETED", controlOutcome: "rejected", outputs };
  expect(nodeRunTone(refused, "COMPLETED")).toEqual({ tone: "rejected" });
  expect(countNodeRunStatuses([{ status: "completed" }, { status: "READY" }])).toMatchObject({
    unknown: 1,
    waiting: 1,
  });
});

// Blanks around the summary go, JSON that was encoded twice is unwrapped, an array is returned as
// it stands, and blank text counts as no summary.
test.each([
  ['{"summary":" done "}', "done"],
  [JSON.stringify('{"summary":"done"}'), "done"],
  ["[1,2]", "[1,2]"],
  ["  ", undefined],
])("the summary of %j is %j", (given, expected) => expect(pickSummaryText(given)).toBe(expected));

const values = { summary: "3 years", risks: "It renews itself" };
const json = JSON.stringify(values);
const file = { id: "f", name: "a.pdf" };

// In the second row the text breaks off after 20 characters, at {"summary":"3 years", and the
// complete fields are told instead. In the fifth row the text says something of its own and wins
// over them. A single filled field is given bare, two are given as JSON, and files are told only
// when there is nothing else.
test.each([
  [{ ...values, text: json, files: [] }, json],
  [{ ...values, text: `${json.slice(0, 20)}…`, files: [file] }, json],
  [values, json],
  [{ text: json, files: [] }, json],
  [{ ...values, text: "Don't sign", is_partial: true }, "Don't sign"],
  [{ text: '{"summary":"3 years","risks":""}' }, "3 years"],
  [{ out: "3 years" }, "3 years"],
  [{ text: "", files: [file] }, JSON.stringify([file])],
  [{ text: "", files: [] }, undefined],
  [{}, undefined],
])("a run that gives %j says %j", (outputs, said) => expect(runResultText(outputs)).toBe(said));

test("an HTTP body that is JSON is shown as data, apart from the request", () => {
  // The same JSON stands in body and out; it is parsed into output once, and neither copy nor
  // actual_request may turn up under diagnostics.
  const output = { body: '{"id":1}', out: '{"id":1}', actual_request: {}, status: 200 };
  expect(shapeHttpRequestResult(output, "native.http-request")).toEqual({
    output: { id: 1 },
    diagnostics: { status: 200 },
  });
});

test("a start form is complete once everything required is there", () => {
  // The padded name must still match the value given under to.
  const fields = [
    { name: " to ", type: "string", required: true },
    { name: "cv", type: "attachment", required: true },
  ];
  // As inputRequired is false, the empty text passed below is no obstacle; the first check fails
  // only for want of the cv attachment.
  const entry = describeEntryInput([
    { componentKey: "native.user-input", config: { fields, inputRequired: false } },
  ]);
  expect(isEntryInputComplete(entry, "", { to: "Ann" })).toBe(false);
  expect(isEntryInputComplete(entry, "", { to: "Ann" }, [{ key: "cv" }])).toBe(true);
});

test("what changes during a read is read again, and another run's late answer is dropped", async () => {
  // Each load stays open until the test answers it, in the order of the calls: answers[0] belongs
  // to run one and answers[1] to run two.
  const answers: ((status: string) => void)[] = [];
  const unsubscribe = vi.fn();
  let changed = () => {};
  const load = vi.fn(
    (runId: string) =>
      new Promise<never>((resolve) => {
        answers.push((status) => {
          const run = { id: runId, status, checkpoint: { traversedEdgeIds: [] } };
          const nodes = [{ nodeId: "a", outputs: { out: runId } }];
          const debug = { runId, revision: status, run, nodes } as unknown as OrchestrationRunDebugView;
          resolve(debug as never);
        });
      }),
  );
  const monitor = new RunMonitor({
    load,
    subscribe: (_scope, onChange) => {
      // Keeps the callback of the latest subscription, so the test can report a change itself.
      changed = () => onChange(false);
      return unsubscribe;
    },
    loadEvents: () => new Promise(() => undefined),
    configure: async () => undefined,
  });
  monitor.follow("one");
  changed();
  changed();
  // Two changes during an open read must not start another beside it.
  expect(load).toHaveBeenCalledTimes(1);
  monitor.follow("two");
  // Run one is answered only after the monitor has turned to run two, so the view must still be
  // undefined below.
  answers[0]?.("RUNNING");
  await vi.waitFor(() => expect(load).toHaveBeenLastCalledWith("two", true));
  expect(monitor.store.get().view).toBeUndefined();
  answers[1]?.("COMPLETED");
  await vi.waitFor(() => expect(monitor.store.get().view?.runId).toBe("two"));
  // By now run one has been left and run two has completed, and neither may still be listened to.
  expect(unsubscribe).toHaveBeenCalledTimes(2);
  monitor.setMockOutputs("a", { out: "pinned" });
  // The pinned output replaces the loaded one of a, which was two; b has no outputs and gets no
  // entry.
  expect(knownOutputs(monitor.store.get(), ["a", "b"])).toEqual({ a: { out: "pinned" } });
});

test("a hidden page keeps its run, and follows it again when it is shown", async () => {
  const run = { id: "one", status: "RUNNING", checkpoint: { traversedEdgeIds: [] } };
  // The run is copied for each answer. Without the copy, changing its status below would also
  // alter the view already held, and the test would pass without a second load.
  const load = vi.fn(async () => ({ runId: "one", run: { ...run }, nodes: [] }) as never);
  // Each subscription adds a function of its own, so the size tells how many are open.
  const followed = new Set<() => void>();
  const monitor = new RunMonitor({
    load,
    subscribe(_scope, onChange) {
      const changed = () => onChange(false);
      followed.add(changed);
      return () => void followed.delete(changed);
    },
    loadEvents: () => new Promise(() => undefined),
    configure: async () => undefined,
  });
  const hide = monitor.watch();
  monitor.follow("one");
  await vi.waitFor(() => expect(monitor.store.get().view?.run.status).toBe("RUNNING"));
  hide();
  expect(followed.size).toBe(0);
  expect(monitor.store.get().view?.runId).toBe("one");

  // Nobody is subscribed at this moment, so only a fresh load after watch can bring PAUSED.
  run.status = "PAUSED";
  monitor.watch();
  await vi.waitFor(() => expect(monitor.store.get().view?.run.status).toBe("PAUSED"));
  expect(followed.size).toBe(1);
});

test("a step's files are listed once, without those that it has delivered", () => {
  const change = (path: string) => ({ id: path, path, change: "created" as const });
  const output = (sourcePath: string, name = sourcePath) => ({ id: sourcePath, name, sourcePath });
  const changes = ["./a.txt", "sent.pdf", ".cache/x", ".cache/plan.png", "notes.md"].map(change);
  // .cache/x is dropped as hidden, while .cache/plan.png takes the name of its output. sent.pdf
  // goes from both lists because it was delivered as Report.pdf, and new.pdf, having no change of
  // its own, gets an id that begins with delivered.
  const generated = [output(".cache/plan.png", "plan.png"), output("new.pdf"), output("sent.pdf")];
  expect(mergeStepOutputFiles(changes, generated, [output("sent.pdf", "Report.pdf")])).toEqual([
    change("./a.txt"),
    { ...change(".cache/plan.png"), path: "plan.png" },
    change("notes.md"),
    { id: "delivered:new.pdf", path: "new.pdf", change: "generated" },
  ]);
});

test("a result is outdated once its step is set up differently, whatever its name", () => {
  const configurations = new Map([["a", { label: "Ask", url: "x", headers: { b: 1, c: 2 } }]]);
  const isOutdated = (config: Record<string, unknown>, id = "a") =>
    hasOutdatedResult({ configurations }, { id, config });
  // The label differs and the headers come in another order, yet neither makes the result
  // outdated; a changed url or missing headers do.
  expect(isOutdated({ headers: { c: 2, b: 1 }, url: "x", label: "Call" })).toBe(false);
  expect(isOutdated({ label: "Ask", url: "y", headers: { b: 1, c: 2 } })).toBe(true);
  expect(isOutdated({ label: "Ask", url: "x" })).toBe(true);
  // No configuration is recorded under this id, so there is nothing to differ from.
  expect(isOutdated({ url: "y" }, "added-since")).toBe(false);
});

test("a step's files are those that it names and those that its text links to, each once", () => {
  const [plan, letter] = [crypto.randomUUID(), crypto.randomUUID()];
  // The brackets in the second name are escaped for Markdown and must come back plain, as a
  // [1].md.
  const text = `Done: [plan.md](attachment://${plan}), [a \\[1\\].md](attachment://${letter})`;
  // The plan is both linked and named, and the named record supplies length 5; the letter is only
  // linked, so it has no length.
  expect(filesOfStep([{ id: plan, name: "plan.md", size: 5 }], text)).toEqual([
    { id: plan, fileName: "plan.md", length: 5 },
    { id: letter, fileName: "a [1].md" },
  ]);
});
