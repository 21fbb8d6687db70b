/**
 * `npm run node -- tests/torture/automationConversations.ts [RUNS] [KILLS] [SEED]`: the application is killed
 * while automations open their conversations in it. Each run must have one conversation, which does its work
 * once, or be named as missed or failed.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { setTimeout as delay } from "node:timers/promises";
import type { AutopilotCommandResult } from "@corvane/client-sdk/automations/commands.ts";
import { composeAutomationDescription } from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import { startScriptedProvider } from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { startRun } from "../../platform/control-plane/automations/runs.ts";
import { automationTable, runTable } from "../../platform/control-plane/automations/store.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { localAutomationConversationSessionId } from "../../src/shared/automations/localConversations.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL } from "../support/workbench.ts";

const MAX_PAUSE_MS = 4000;
/**
 * Eight minutes, counted from the last restart, for the runs to settle.
 */
const MAX_REST_MS = 480_000;

const [runs = 40, kills = 8, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${runs} runs, ${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

// The fixed answer is also the mark by which outcomeOf counts how often the work was done, so both
// places must use the same text.
using provider = await startScriptedProvider(() => "Done.");
await using app = await startSignedInApplication({ locale: "en-US" });
await connectProvider(app, provider);
const { folder, summary, history } = await openWorkbenchFolder(app);
const { directory: path, directoryBookmark: bookmark } = folder;
const { plane, workspace } = app;
const { provider: modelProvider, model: modelId } = SCRIPTED_MODEL;
const profile = {
  ...defaultAutomationProfile(),
  modelProvider,
  modelId,
  showInWorkspace: true,
  localDirectoryPath: path,
};
const { destination = "" } = await app.invoke<AutopilotCommandResult>(
  "autopilots.execute",
  workspace.id,
  "en-US",
  {
    type: "CREATE",
    workspaceSlug: workspace.slug,
    definition: {
      title: "Daily",
      description: composeAutomationDescription("Sum up", profile),
      mode: "RUN_ONLY",
      concurrencyPolicy: "QUEUE",
      subscriberIds: [],
      triggers: [{ kind: "MANUAL", enabled: true }],
    },
    quickExecutor: {
      title: "Daily",
      runbook: "Sum up",
      modelProvider,
      modelId,
      idempotencyKey: crypto.randomUUID(),
    },
    localDirectory: { path, bookmark },
  },
);
const scope = { tenantId: workspace.tenantId, workspaceId: workspace.id };
/**
 * The command answers with a path whose last segment is the automation's id: one that ends in
 * "/42" gives "42".
 */
const automation = automationTable.get(plane, scope, destination.split("/").at(-1) ?? "");
const all = () => runTable.list(plane, scope, { where: { automationId: automation.id } }, 1000);

for (let kill = 0; kill < kills; kill += 1) {
  // With 40 runs and 8 kills, five runs start before each kill. KILLS has to divide RUNS, because
  // isDone waits for exactly RUNS outcomes.
  for (let index = 0; index < runs / kills; index += 1) {
    const input = { scheduledAt: new Date().toISOString(), timezone: "UTC" };
    // The runs are started directly on the control plane, as if a schedule had come due, so the
    // test need not wait for one. The plane is not what gets killed here.
    plane.transaction(() => startRun(plane, automation, { triggerKind: "SCHEDULE", input }));
  }
  // The random pause lets the kill fall anywhere between a run's start and its finished answer.
  await delay(below(MAX_PAUSE_MS));
  await app.quit("SIGKILL");
  await app.restart();
}

/** How the run stands, and how often its work was done. */
async function outcomeOf({ id: runId, status, failure }: ReturnType<typeof all>[number]) {
  // The conversation's id follows from the run's id alone, so it can be looked up even if the
  // application died before it reported anything about it.
  const id = localAutomationConversationSessionId(runId);
  const session = await summary(id);
  // A run without a conversation, such as a missed one, counts as zero answers; its history is not
  // asked for.
  const entries = session ? await history(id) : [];
  const answers = entries.filter((entry) => "text" in entry && entry.text === "Done.").length;
  // The text starts with the status because isDone reads it from there. It also serves as the key
  // for the tally at the end.
  return {
    answers,
    text: `${status} ${failure?.code ?? ""} ${session?.state ?? "no conversation"}, ${answers} answers`,
  };
}

const end = Date.now() + MAX_REST_MS;
/**
 * Starts empty, so that isDone is false until the runs have been read once.
 */
let outcomes: Awaited<ReturnType<typeof outcomeOf>>[] = [];
/**
 * A completed run without an answer is still waited for, while a run with any other final status
 * may have none. More than one answer also passes here and is caught by the last assertion.
 */
const isDone = () =>
  outcomes.length === runs &&
  outcomes.every(
    ({ answers, text }) =>
      !/^(?:QUEUED|RUNNING)/.test(text) && (answers > 0 || !text.startsWith("COMPLETED")),
  );
while (!isDone() && Date.now() < end) {
  await delay(1000);
  // All runs are read again each time, since a run that looked settled has to be judged by its
  // latest state.
  outcomes = await Promise.all(all().map(outcomeOf));
}
/**
 * Printed before the assertions, so that a failed test still shows how the runs ended.
 */
const counts = Map.groupBy(outcomes, ({ text }) => text);
console.log(Object.fromEntries(Array.from(counts, ([text, { length }]) => [text, length])));
assert.ok(isDone(), "Each run does its work or says why not.");
assert.ok(
  outcomes.every(({ answers }) => answers <= 1),
  "No run does its work twice.",
);
