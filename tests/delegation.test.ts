/*
 * Runs a seeded team of agents, employees and a squad from the workbench, with a script that
 * answers for the models. It does so in two ways: as sub-agents within the conversation's folder,
 * which leave no execution behind, and formally with `/formal`, where an execution in the queue
 * does the work. The steps share one application and build on each other: budgets, files and
 * conversations from earlier steps are used again later. Checks look at the history, the requests
 * to the provider and the queue, depending on where an effect shows.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { addConnector, builtinConnector } from "./support/connectors.ts";
import { seedTeam, teamScript, WRITER_MODEL } from "./support/delegation.ts";
import { journey } from "./support/journey.ts";
import { openWorkbenchFolder, until } from "./support/workbench.ts";

type History = readonly StructuredHistoryEntry[];

/** What a formal run says first of where it works. */
const OWN_FOLDER = "我在自己的文件夹中工作";

/**
 * Gives pairs of a name and a text, in the order of the history. The double brackets are needed
 * because `flatMap` removes one level. Interim messages are left out, and so is a formal run's
 * opening line about its folder.
 */
const answers = (history: History) =>
  history.flatMap((entry) =>
    entry.kind === "agent-message" &&
    entry.messagePhase === "final_answer" &&
    !entry.text.startsWith(OWN_FOLDER)
      ? [[entry.actor?.name, entry.text]]
      : [],
  );

/**
 * Entries of another kind, and tool calls without an execution, give a falsy value, which `|| []`
 * turns into nothing.
 */
const attemptIds = (history: History) =>
  history.flatMap((entry) => (entry.kind === "tool" && entry.toolCall.executionAttemptId) || []);

journey("mentioned agents, employees and squads run from the workbench", async ({ app }) => {
  using provider = await startScriptedProvider(teamScript);
  const { ids, mentions, queue } = await seedTeam(app, provider);
  const { folder, run, history, untilState } = await openWorkbenchFolder(app);
  // `as const` makes this a tuple, so it can be spread as the first two arguments of the client's
  // methods.
  const workspace = [app.workspace.tenantId, app.workspace.id] as const;
  const executions = async () =>
    (await app.client.pageExecutionsV1(...workspace, { limit: 20 }, app.accessToken())).items;
  // Sends a prompt, waits for the state that the turn should end in, and gives the history. With a
  // session to resume, this includes the earlier turns, so checks on the answers see those too.
  async function say(
    prompt: string,
    state: "completed" | "waiting_input",
    resumeSessionId?: string,
    attachmentIds: readonly string[] = [],
  ) {
    const { id } = await run(prompt, {
      attachmentIds,
      ...(resumeSessionId !== undefined && { resumeSessionId }),
    });
    await untilState(id, state);
    return { id, entries: await history(id) };
  }

  // As sub-agents: in the conversation's folder, each with its own model, skills, connectors, knowledge and team.
  await addConnector(
    app,
    builtinConnector("excel-mcp-server", { ROOT_DIRECTORY: folder.directory }),
    ids.writer,
  );
  const written = await say(`${mentions.writer} Write the notes`, "completed");
  expect(answers(written.entries)).toEqual([["Notes writer", "The release notes are in `notes.md`."]]);
  expect(await readFile(path.join(folder.directory, "notes.md"), "utf8")).toContain("Write the notes");
  // A set of one: no request so far has gone to a model other than the writer's own.
  expect(new Set(provider.requests.map(({ model }) => model))).toEqual(new Set([WRITER_MODEL]));
  expect(JSON.stringify(provider.requests.at(-1))).toContain("Use short sentences.");
  expect(JSON.stringify(provider.requests.at(-1)?.tools)).toContain("mcp__excel-mcp-server__read_workbook");

  expect(await app.client.getWorkerV1(...workspace, ids.writer, app.accessToken())).toMatchObject({
    runCount: 1,
  });

  const managed = await say(`${mentions.manager} Remember that suppliers are paid on Fridays.`, "completed");
  // The employee's delegate answers first, and the employee who was mentioned answers last.
  expect(answers(managed.entries).map(([name]) => name)).toEqual(["Ada Park", "周明"]);
  expect(JSON.stringify(provider.requests.at(-1)?.messages)).toContain("within thirty days");
  const remembered = async () =>
    (
      await app.client.getDigitalEmployeeMemoryV1(...workspace, ids.manager, app.accessToken())
    ).candidates.map(({ summary }) => summary);
  // Nothing is remembered on its own. The candidate appears after the user has accepted the offer
  // in the conversation, as the next steps show.
  expect(await remembered()).toEqual([]);
  await app.open(`/work/${managed.id}`);
  await app.page
    .locator("[data-slot=memory-offer]")
    .getByRole("button", { name: "分享", exact: true })
    .click();
  await until("what was shared has become a memory candidate", async () => (await remembered()).length > 0);

  const launch = await say(`${mentions.squad} Prepare the launch`, "waiting_input");
  // The squad's question has stopped the turn. This answer resumes the same conversation, so its
  // members go on from there.
  const launched = await say("Customers", "completed", launch.id);
  expect(answers(launched.entries).map(([name]) => name)).toEqual([
    "Ada Park",
    "Notes writer",
    "Launch squad",
  ]);
  // The list of executions is still empty, which separates these sub-agents from the formal runs
  // below.
  expect(await executions()).toEqual([]);

  // What a sub-agent has cost counts against its month.
  async function limitWriter(monthlyCostBudget: number) {
    // The update takes the worker's version, so the current one is fetched each time. The function
    // is called twice, and the first call has changed the worker.
    const { version } = await app.client.getWorkerV1(...workspace, ids.writer, app.accessToken());
    const budget = { monthlyCostBudget, perRunCostBudget: 0, currency: "USD", latencyBudgetMillis: 600_000 };
    await app.invoke("agents.updateBudget", app.workspace.id, ids.writer, version, budget);
  }
  // A limit of 1 is already used up by what the writer has done above, so the next run is refused.
  // Setting 0 afterwards lifts the limit, and the writer can work again in the later steps.
  await limitWriter(1);
  const refused = await say(`${mentions.writer} Write the notes`, "waiting_input");
  expect(JSON.stringify(refused.entries)).toContain("本月预算已用完");
  await limitWriter(0);

  // Formally: the reply resumes the same attempt, although another conversation has run meanwhile.
  const asked = await say(`/formal ${mentions.writer} Draft the announcement`, "waiting_input");
  const [waiting] = await executions();
  expect(waiting).toMatchObject({ workerId: ids.writer, state: "AWAITING_INPUT", model: WRITER_MODEL });
  // These runs come between the question and its reply. A formal run of the squad is carried out
  // by its leader, so the leader's id is expected there.
  for (const [mention, workerId] of [
    [mentions.analyst, ids.analyst],
    [mentions.squad, ids.leaderId],
  ]) {
    const { entries } = await say(`/formal ${mention} Check the figures`, "completed");
    expect(answers(entries)).toHaveLength(1);
    // An array must match in length too, so there is exactly one execution for each conversation.
    expect(attemptIds(entries).map((id) => queue.find(id))).toMatchObject([{ workerId, state: "SUCCEEDED" }]);
  }
  const attach = async (name: string, text: string) => {
    // The bytes go over as a plain array of numbers.
    const files = [{ name, mediaType: "text/plain", bytes: [...Buffer.from(text)] }];
    const staged = await app.invoke<{ id: string }[]>("workbench.stageAttachments", { ...folder, files });
    return staged.map(({ id }) => id);
  };
  const { entries } = await say("Staff", "completed", asked.id, await attach("staff.txt", "Ann, Ben"));
  // The last streamed request is the one wanted; requests that aren't streamed are passed over.
  const told = JSON.stringify(provider.requests.findLast(({ stream }) => stream)?.messages);
  expect(told.includes("staff.txt")).toBe(true);
  // One id, and the same as before the question: the reply has gone on with the waiting execution
  // and not started a second one.
  expect(attemptIds(entries)).toEqual([waiting?.id]);
  expect(answers(entries)).toEqual([
    ["Notes writer", expect.stringContaining("The release notes are ready.")],
  ]);
  const [delivered] = entries.flatMap((entry) => (entry.kind === "agent-message" && entry.attachments) || []);
  expect(await readFile(path.join(folder.directory, delivered?.path ?? ""), "utf8")).toContain("Staff");
  // The conversation's own agent can't open the answer's link to it.
  const readBack = await say("Read them back", "completed", asked.id);
  expect(answers(readBack.entries).at(-1)?.[1]).toContain("Release notes");

  // A formal run gets the attachments, and its question can be answered on its own page too.
  const attached = await run(`/formal ${mentions.writer} Draft the announcement`, {
    attachmentIds: await attach("brief.txt", "Be brief"),
  });
  await untilState(attached.id, "waiting_input");
  expect(JSON.stringify(provider.requests.findLast(({ stream }) => stream))).toContain("brief.txt");
  // The newest execution is first in the list, so this is the one just started.
  const attemptId = (await executions())[0]?.id ?? "";
  await app.open(`/runs/${attemptId}`);
  await app.page.getByRole("radio", { name: "Staff" }).click();
  await app.page.getByRole("button", { name: "发送回答" }).click();
  await until("it has finished", () => queue.find(attemptId)?.state === "SUCCEEDED");

  // The next one goes on with what that one has made, although another conversation has run meanwhile.
  await say(`/formal ${mentions.writer} Shorten the notes`, "completed", asked.id);
  // The file from the earlier formal run in this conversation is handed to the next one as an
  // input.
  expect(JSON.stringify(provider.requests.findLast(({ stream }) => stream)?.messages)).toContain(
    "inputs/notes.md",
  );

  // A squad is locked while it works, and stopping the conversation stops its delegate.
  const slow = await run(`/formal ${mentions.squad} Take your time`);
  // `until` gives back the value that ended the wait, here the running execution. The squad is
  // locked only while that runs, so the attempt to archive it has to come before the stop.
  const running = await until("it runs", async () =>
    (await executions()).find(({ state }) => state === "RUNNING"),
  );
  const archive = { type: "ARCHIVE", squadId: ids.squad, version: 0 };
  await expect(app.invoke("squads.execute", app.workspace.id, archive)).rejects.toThrow(
    "SQUAD_CONFIGURATION_LOCKED",
  );
  await app.invoke("workbench.stop", slow.id);
  await untilState(slow.id, "cancelled");
  // The conversation is cancelled first, and its execution in the queue is checked separately, as
  // that is where the work happens.
  await until("it is cancelled", () => queue.find(running.id)?.state === "CANCELLED");

  // Waits for the first permission question, allows it once and lets the turn finish. It also
  // gives the name of the one who asked, so a test can tell whether a delegate's question keeps
  // its sender.
  async function allowing(prompt: string) {
    const { id } = await run(prompt);
    const { requestId, actor } = await until(
      "permission is asked",
      async () => (await app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", id))[0],
    );
    await app.invoke("workbench.resolvePermission", { sessionId: id, requestId, optionId: "allow_once" });
    await untilState(id, "completed");
    return { asker: actor?.name, answers: answers(await history(id)) };
  }
  // The same prompt runs as a sub-agent and formally. Question and answer must come from the same
  // agent in both cases.
  for (const command of ["", "/formal "]) {
    expect(await allowing(`${command}${mentions.analyst} Count the orders`)).toEqual({
      asker: "Ada Park",
      answers: [["Ada Park", expect.stringContaining("42")]],
    });
  }
  // Nobody is mentioned here, so the conversation's own agent does the hiring, and the new
  // employee must show up in the workspace once it is allowed.
  await allowing("Hire a buyer");
  const workers = await app.client.listWorkerSummariesV1(...workspace, app.accessToken());
  expect(workers).toContainEqual(expect.objectContaining({ name: "Noor", workerKind: "DIGITAL_EMPLOYEE" }));
});
