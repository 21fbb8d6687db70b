/*
 * Creates and triggers automations through the application's requests and checks what their runs
 * leave behind. The first journey runs one in a local folder, forbids writing halfway through, and
 * then lets a conversation set up another automation after permission. The second sends a run
 * through the queue, where its question gets no answer and its work item remains. Scripted replies
 * are taken off a list, so their order has to match that of the model's calls.
 */
import { readdir } from "node:fs/promises";
import type { AutopilotCommand, AutopilotCommandResult } from "@corvane/client-sdk/automations/commands.ts";
import { composeAutomationDescription } from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import type { AutomationDetail, AutomationPage } from "@corvane/client-sdk/automations/records.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import type { SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL, until } from "./support/workbench.ts";

const { provider: modelProvider, model: modelId } = SCRIPTED_MODEL;

function openAutomations(app: SignedInApplication) {
  const execute = async (command: AutopilotCommand) => {
    const result = await app.invoke<AutopilotCommandResult>(
      "autopilots.execute",
      app.workspace.id,
      "en-US",
      command,
    );
    // Checked here, so a command that fails is reported where it was given and not by a later step
    // that lacks its result.
    expect(result).toMatchObject({ kind: "success" });
    return result;
  };
  return {
    execute,
    detail: (id: string) => app.invoke<AutomationDetail>("autopilots.loadDetail", app.workspace.id, id),
    // A local directory decides the mode: with one the automation is RUN_ONLY, without one it
    // creates a work item. `profile` is spread last, so a test names just what differs from the
    // defaults.
    create: async (profile: object, localDirectory?: { path: string; bookmark: string }) => {
      // A new key for each creation, so that two automations with the same title and text don't
      // count as a repeat of one request.
      const idempotencyKey = crypto.randomUUID();
      const { destination = "" } = await execute({
        type: "CREATE",
        workspaceSlug: app.workspace.slug,
        definition: {
          title: "Daily",
          description: composeAutomationDescription("Sum up", {
            ...defaultAutomationProfile(),
            modelProvider,
            modelId,
            ...profile,
          }),
          mode: localDirectory ? "RUN_ONLY" : "CREATE_WORK_ITEM",
          concurrencyPolicy: "SKIP",
          subscriberIds: [],
          triggers: [{ kind: "MANUAL", enabled: true }],
        },
        quickExecutor: { title: "Daily", runbook: "Sum up", modelProvider, modelId, idempotencyKey },
        ...(localDirectory && { localDirectory }),
      });
      // The id is the last part of the destination's path: "a/b/123" gives "123". Without a
      // destination the result is an empty string.
      return destination.split("/").at(-1) ?? "";
    },
  };
}

journey(
  "a run is a conversation on this desktop, in which an agent can set up the next automation",
  async ({ app }) => {
    // In cron's five fields this is 17:00 on day 5 of the week, the "every Friday at five" that
    // the conversation asks for below.
    const job = { title: "Weekly", runbook: "Write the report", schedule: "0 17 * * 5" };
    const write = (path: string) => ({ tool: "write_file", input: { path, content: "Sums" } });
    // One reply is used up per call of the model. The first three belong to the triggered run, the
    // last two to the conversation that sets up the weekly automation.
    const replies: Reply[] = [
      write("before.txt"),
      write("after.txt"),
      "All is done.",
      { tool: "create_automation", input: job },
      "It is set up.",
    ];
    const rule = { name: "No", capability: "agent.step", resourceType: "tool", resourceId: "write_file" };
    // The list starts with five replies, so four remain when the second call comes in, after
    // "before.txt" was ordered. The policy is awaited before the next reply is taken off, so it is
    // in force when the model orders "after.txt". Later calls find fewer than four and don't set
    // it again.
    using provider = await startScriptedProvider(async () => {
      // The rule comes while the agent works.
      if (replies.length === 4)
        await app.invoke("governance.configurePolicy", app.workspace.id, {
          mode: "ENFORCING",
          defaultEffect: "ALLOW",
          allowRiskConfirmed: true,
          rules: [{ ...rule, effect: "DENY" }],
        });
      // A call beyond the list gets plain text, which lets the turn end.
      return replies.shift() ?? "Done.";
    });
    await connectProvider(app, provider);
    const { folder, run, history, untilState } = await openWorkbenchFolder(app);
    const { execute, create, detail } = openAutomations(app);
    const { directory: path, directoryBookmark: bookmark, workspaceId } = folder;
    const id = await create({ showInWorkspace: true, localDirectoryPath: path }, { path, bookmark });
    const { workspaceConversation } = await execute({ type: "TRIGGER", automationId: id, payload: "" });
    const sessionId = workspaceConversation?.sessionId ?? "";
    await untilState(sessionId, "completed");
    expect(await history(sessionId)).toContainEqual(expect.objectContaining({ text: "All is done." }));
    // Only the first write went through, so the rule also reached an agent already at work. The
    // run still completed, as a refused tool doesn't end it.
    expect((await readdir(path)).filter((name) => name.endsWith(".txt"))).toEqual(["before.txt"]);
    const uri = `workbench-session://${sessionId}`;
    // The run leads to its conversation through the URI of an artifact, so the id in it has to be
    // that of the triggered session.
    expect((await detail(id)).runs).toMatchObject([{ status: "COMPLETED", artifacts: [{ uri }] }]);

    const { id: asking } = await run("Do this every Friday at five");
    // Gives undefined while no permission is open, which keeps `until` waiting.
    const requestId = await until("it asks", async () => {
      const [permission] = await app.invoke<{ requestId: string }[]>("workbench.permissions", asking);
      return permission?.requestId;
    });
    await app.invoke("workbench.resolvePermission", { sessionId: asking, requestId, optionId: "allow_once" });
    await untilState(asking, "completed");
    // The search has to leave out the "Daily" automation made earlier: `toMatchObject` also
    // compares the length of arrays, so exactly one item may come back.
    const query = { q: "weekly", status: "ALL", page: 1, pageSize: 10 };
    const { items } = await app.invoke<AutomationPage>("autopilots.loadPage", workspaceId, query);
    expect(items).toMatchObject([
      { title: "Weekly", runAuthorized: true, triggers: [{ schedule: job.schedule }] },
    ]);
  },
);

journey("a run in the queue goes on without answers, and its work item holds the result", async ({ app }) => {
  // Nobody answers the question in this test, so the second reply is reached only if the run goes
  // on by itself.
  const replies: Reply[] = [
    { tool: "request_user_input", input: { questions: [{ question: "Which year?" }] } },
    "I assumed this year: 42.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  await openExecutions(app);
  const { execute, create, detail } = openAutomations(app);
  // Without a local directory `create` chooses CREATE_WORK_ITEM, on which the last expectation
  // depends.
  const id = await create({});
  await execute({ type: "TRIGGER", automationId: id, payload: "" });
  const run = await until("the run has ended", async () => {
    const [latest] = (await detail(id)).runs;
    // False while there is no run or the latest has no end; afterwards the run itself, so the wait
    // also delivers what is checked next.
    return latest?.completedAt !== undefined && latest;
  });
  expect(run).toMatchObject({ status: "COMPLETED", result: expect.stringContaining("42") });
  expect(run.workItem).toMatchObject({ title: "Daily" });
});
