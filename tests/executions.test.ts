/*
 * Runs executions from the queue through real worker and agent processes, with a scripted provider
 * in place of the model. Tests enqueue a task, wait for a state, and answer questions or approvals
 * through the client, as a person would. Promises used as replies keep an agent busy for as long
 * as a test needs it. The fencing token tells whether an execution was carried on or started over,
 * and the list of processes tells whether agents and workers are really gone. The last test
 * installs the built program and checks how it verifies its runtime.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { loadAgentExecutionSnapshotWithClient } from "@corvane/client-sdk/executions/snapshot.ts";
import { WORKER_COMMAND } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { expect, onTestFinished, test } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { listHumanRequests } from "../platform/control-plane/executions/humanRequests.ts";
import { requireExecution, write } from "../platform/control-plane/executions/store.ts";
import { contentPath } from "../platform/control-plane/files/contentStore.ts";
import { storeFile } from "../platform/control-plane/files/fileStore.ts";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { processesWith } from "./support/application.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, until } from "./support/workbench.ts";

/**
 * Replies are used up in order, across all executions of the application, and "Done." follows when
 * none are left. The caller has to dispose of the provider.
 */
async function provide(app: SignedInApplication, replies: (Reply | Promise<Reply>)[]) {
  const provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  return provider;
}

/**
 * A reply that doesn't come: the model's request stays open, and with it the agent that waits for
 * it.
 */
const never = new Promise<Reply>(() => {});
/**
 * The command line contains the folder of this instance, so agents of other applications on the
 * machine aren't counted.
 */
const agentsOf = ({ instance }: SignedInApplication) =>
  processesWith(`acp --cwd ${instance.folder}/.corvane`);
/** Of the agent that was started last. */
const workerOf = (app: SignedInApplication) =>
  Number(execFileSync("ps", ["-o", "ppid=", "-p", String(agentsOf(app).at(-1))], { encoding: "utf8" }));

journey("an execution reads its input, asks its requester, and delivers what it made", async ({ app }) => {
  // The first entry is one reply with two tool calls. With it there are five replies, which is the
  // number of model calls expected in the usage.
  using provider = await provide(app, [
    [
      { tool: "read_file", input: { path: "inputs/a_.._.._figures.csv" } },
      { tool: "write_file", input: { path: "inputs/a_.._.._figures.csv", content: "2025,43" } },
    ],
    { tool: "request_user_input", input: { questions: [{ question: "Which year?" }] } },
    { tool: "run_command", input: { command: "touch refused.txt" } },
    { tool: "run_command", input: { command: 'echo "total $CORVANE_DESKTOP_BRIDGE_TOKEN" > report.md' } },
    "The report is ready.",
  ]);
  const { enqueue, untilState, queue } = await openExecutions(app);
  const { client, plane, actorId } = app;
  const { tenantId, id: workspaceId } = app.workspace;
  const token = app.accessToken();
  // The slashes in the name would lead out of the inputs folder. Each becomes an underscore, so
  // a/../../figures.csv is a_.._.._figures.csv for the agent.
  const input = await storeFile(
    plane,
    { tenantId, workspaceId, actorId },
    { type: "ACTOR", id: actorId },
    { fileName: "a/../../figures.csv", mediaType: "text/csv", content: Buffer.from("2025,42") },
  );
  const id = enqueue("Write the report", { inputFileIds: [input.id] });
  const log = async () =>
    (await loadAgentExecutionSnapshotWithClient(client, tenantId, id, 0, token)).messages;
  // To be read while the execution waits for a person: the newest message is then JSON with the id
  // of the question or approval to answer.
  const last = async () => JSON.parse((await log()).at(-1)?.content ?? "") as Record<string, string>;

  await untilState(id, "AWAITING_INPUT");
  const { requestId = "", prompt } = await last();
  expect(prompt).toBe("Which year?");
  await client.resolveExecutionHumanRequestV1(
    tenantId,
    requestId,
    { response: "2025", userText: "2025" },
    token,
  );
  await untilState(id, "AWAITING_APPROVAL");
  // Sending the first command back doesn't end the execution. The reason reaches the model, whose
  // next reply is another command that needs an approval of its own.
  await client.returnExecutionForRevisionV1(
    tenantId,
    (await last())["approvalId"] ?? "",
    { reason: "Use echo" },
    token,
  );
  await untilState(id, "AWAITING_APPROVAL");
  await client.approveExecutionV1(tenantId, (await last())["approvalId"] ?? "", token);

  const { usage, fencingToken } = await untilState(id, "SUCCEEDED");
  const { response, files } = queue.result(id);
  // The report is new and replaces nothing, while the rewritten input names the file it replaces.
  // No refused.txt is listed, as its command was sent back.
  expect(files).toMatchObject([
    { fileName: "report.md", mediaType: "text/markdown", replaces: null },
    { fileName: "a_.._.._figures.csv", replaces: input.id },
  ]);
  // The command prints the bridge token's variable, and nothing follows "total ": the token isn't
  // in the command's environment.
  expect(readFileSync(contentPath(plane, files[0]?.id ?? ""), "utf8")).toBe("total \n");
  // The answer closes with a link to each delivered file, in the same order as the files.
  const links = files.map((file) => `- [${file.fileName}](attachment://${file.id})`);
  expect(response).toBe(["The report is ready.\n", ...links].join("\n"));
  expect(
    existsSync(
      path.join(app.instance.folder, ".corvane/workspaces", id, `${fencingToken}/workspace/report.md`),
    ),
  ).toBe(true);
  expect(usage).toMatchObject({ modelCalls: 5, toolCalls: 4, estimated: true });
  const conversation = JSON.stringify(provider.requests.at(-1)?.messages);
  // The raw string keeps the backslash and the n as two characters, which is how JSON.stringify
  // writes a line break.
  for (const text of ["Be exact.", "2025,42", String.raw`\n2025"`, "Use echo"])
    expect(conversation).toContain(text);
  const approved = ["TOOL_CALL", "APPROVAL_REQUEST", "APPROVAL_RESOLVED", "TOOL_RESULT"];
  // How many pieces the text arrives in can vary, so a run of TEXT entries is reduced to one
  // before the order is compared.
  expect(
    (await log())
      .map(({ kind }) => kind)
      .join(" ")
      .replace(/(TEXT )+/, "TEXT "),
  ).toBe(
    `TOOL_CALL TOOL_RESULT TOOL_CALL TOOL_RESULT HUMAN_REQUEST HUMAN_RESOLVED ${approved.join(" ")} ${approved.join(" ")} TEXT TOOL_CALL TOOL_RESULT TOOL_CALL TOOL_RESULT FINAL_RESPONSE`,
  );
});

journey(
  "at the end of its time without a model, a task asks to go on at a click, and what nobody watches fails with the cause",
  async ({ app }) => {
    // Two refusals are queued. After them the provider answers "Done.", which lets the second task
    // succeed once it may go on.
    const away: Reply = (response) => response.writeHead(503).end("{}");
    using _provider = await provide(app, [away, away]);
    const { enqueue, untilState } = await openExecutions(app);
    const timeoutMs = 31_000;
    // With nobody watching there is no one to ask, so the task fails and its message has to name
    // the cause. The same task without this flag waits for an intervention below.
    const { failureSafeMessage } = await untilState(
      enqueue("Count", { timeoutMs, isUnwatched: true }),
      "FAILED",
    );
    expect(failureSafeMessage).toContain("(MODEL_OVERLOADED: HTTP 503");

    const id = enqueue("Count", { timeoutMs });
    await untilState(id, "AWAITING_INTERVENTION");
    // The defaults let an empty list fail at the expectation below instead of throwing here.
    const [{ requestId, questions } = { requestId: "", questions: [] }] = listHumanRequests(app.plane, id);
    const [option] = questions[0]?.options ?? [];
    expect(questions).toMatchObject([{ options: [{}] }]);
    // A click on an option sends its value and no text of the user's own.
    const answer = { response: option?.value ?? "", userText: "" };
    await app.client.resolveExecutionHumanRequestV1(
      app.workspace.tenantId,
      requestId,
      answer,
      app.accessToken(),
    );
    await untilState(id, "SUCCEEDED");
  },
);

journey(
  "a pause keeps the session, a dead worker's execution starts over, and a cancel ends the agent",
  async ({ app }) => {
    // One open request for each start of the agent: the first, the one after the pause and the one
    // after the worker's death.
    using provider = await provide(app, [never, never, never]);
    const { enqueue, untilState, queue } = await openExecutions(app);
    // Compares for equality, so a request too many would keep the wait from ending well.
    const asked = (count: number) => until("the model is asked", () => provider.requests.length === count);
    const id = enqueue("Think hard");
    await asked(1);
    expect(await app.invoke("updates.interruptedWork")).toMatchObject({ runs: 1 });
    queue.pause(id);
    await untilState(id, "PAUSED");
    // On a busy machine the list of processes can name it for another moment.
    await until("the agent is gone", () => agentsOf(app).length === 0);
    queue.resume(id);
    await asked(2);
    // Leaves out the first message. What remains is the original task followed by the call to go
    // on, so the session was kept through the pause.
    expect(provider.requests[1]?.messages.slice(1).map(({ content }) => content)).toEqual([
      expect.stringContaining("Think hard"),
      expect.stringContaining("Go on"),
    ]);

    // SIGKILL can't be caught, so the worker has no chance to report anything, and the execution
    // has to be taken up again without its help.
    process.kill(workerOf(app), "SIGKILL");
    await asked(3);
    // A first start has token 1. Token 2 shows that the execution was started over after the
    // worker's death.
    expect(queue.find(id)).toMatchObject({ state: "RUNNING", fencingToken: 2 });
    // The agent still waits for a reply that won't come, so the cancel itself has to end it.
    queue.cancel(id, "Not needed");
    await until("the agent is gone", () => agentsOf(app).length === 0);
  },
);

journey(
  "a step that is allowed long after the agent has given up its place is taken unasked",
  async ({ app }) => {
    const command: Reply = { tool: "run_command", input: { command: "echo allowed > report.md" } };
    // Its model doesn't repeat the step.
    using provider = await provide(app, [command, "The report is ready."]);
    const { enqueue, untilState, queue } = await openExecutions(app);
    const { client, plane, workspace } = app;
    const id = enqueue("Write the report");
    await untilState(id, "AWAITING_APPROVAL");
    // Reads the table at each call. One row at the end proves that the allowed step wasn't asked
    // about a second time.
    const approvals = () =>
      plane.sql.all`SELECT id FROM execution_approvals WHERE attempt_id = ${id}`.map((row) =>
        String(row["id"]),
      );
    // As after some minutes.
    const execution = requireExecution(plane, id);
    // Moving the stored deadline to the present saves the wait. The lease then disappears while
    // the state stays the same, so the approval can still be given with no agent running.
    execution.control.deadline = plane.now();
    write(plane, execution);
    await until("the place is free", () => requireExecution(plane, id).control.lease === undefined);
    expect(queue.find(id)?.state).toBe("AWAITING_APPROVAL");
    const log = () =>
      plane.sql
        .all`SELECT kind FROM execution_messages WHERE attempt_id = ${id} AND tool = 'run_command'`.map(
        ({ kind }) => kind,
      );
    // A call without a result: the step is still open.
    expect(log()).toEqual(["TOOL_CALL"]);

    await client.approveExecutionV1(workspace.tenantId, approvals()[0] ?? "", app.accessToken());
    await untilState(id, "SUCCEEDED");
    expect(queue.result(id)).toMatchObject({ files: [{ fileName: "report.md" }], omissions: [] });
    expect(approvals()).toHaveLength(1);
    expect(log()).toEqual(["TOOL_CALL", "TOOL_RESULT"]);
    // The model's second request already holds the step's result and the note that it is allowed.
    // The scripted reply is plain text, so the command wasn't run at the model's renewed wish.
    expect(provider.requests[1]?.messages.slice(-2)).toMatchObject([
      { role: "tool", content: expect.not.stringContaining("hasn't been taken") },
      { role: "user", content: expect.stringContaining("It is allowed now") },
    ]);
  },
);

test("executions finish across a workspace switch and a quit, and no worker outlives those or a sign-out", async () => {
  await using app = await startSignedInApplication();
  // Starts an execution whose model answer is held back until finish is called, so a test can
  // switch, quit or restart in the middle of it.
  async function startExecution() {
    const answer = Promise.withResolvers<Reply>();
    const provider = await provide(app, [answer.promise]);
    // The provider has to outlive this function, so it is disposed of when the test ends.
    onTestFinished(() => provider[Symbol.dispose]());
    const { enqueue, untilState, runtime } = await openExecutions(app);
    const id = enqueue("Take your time");
    await until("the model is asked", () => provider.requests.length > 0);
    // Looked up while the agent is running, because the worker is found as the agent's parent
    // process.
    const worker = workerOf(app);
    return {
      untilRuntime: (readiness: string) =>
        until(`the runtime is ${readiness}`, () => runtime()?.readiness === readiness),
      untilWorkerGone: () =>
        until("the worker is gone", () => !processesWith(WORKER_COMMAND).includes(worker)),
      async finish() {
        answer.resolve("Finished.");
        // Still the first token: the execution was finished by its first start and not begun anew.
        expect((await untilState(id, "SUCCEEDED")).fencingToken).toBe(1);
      },
    };
  }

  const left = await startExecution();
  await app.enterNewWorkspace();
  await left.finish();
  // Every switch looks for idle workers, which saves the test the half minute of the timer.
  await app.enterNewWorkspace();
  await left.untilRuntime("DRAINED");
  await left.untilWorkerGone();

  const interrupted = await startExecution();
  // Not awaited yet, since the quit waits for this execution, whose answer is given two steps
  // later. Awaiting it here would hold up the test.
  const quitting = app.quit();
  await interrupted.untilRuntime("DRAINING");
  await interrupted.finish();
  await quitting;
  await interrupted.untilRuntime("DRAINED");
  await interrupted.untilWorkerGone();

  await app.restart();
  // What the quit doesn't wait for goes on where it stopped.
  const unfinished = await startExecution();
  // The answer is still held back, so the application restarts around a running execution.
  await app.restart();
  await unfinished.finish();
  const signedOut = await startExecution();
  // Finished before the sign-out, so the worker that has to go is an idle one.
  await signedOut.finish();
  await app.invoke("identity.logout");
  await signedOut.untilWorkerGone();
});

/**
 * Points into the build output, which has to exist before the test below runs.
 */
const built = (file: string) => path.resolve(import.meta.dirname, "../dist", file);

test("the installed program verifies its own copy of the agent runtime", async () => {
  const prefix = await temporaryFolder();
  const sources = ["--cli-source", built("bin/corvane"), "--runtime-source", built("agentic-cli")];
  const target = ["--prefix", prefix, "--node-path", process.execPath, "--variant", "development"];
  execFileSync(built("cli-install/install.sh"), [...sources, ...target]);
  // A non-zero exit makes execFileSync throw, and its message includes what the program wrote to
  // stderr. That is where the error code is found at the end.
  const verify = () =>
    execFileSync(path.join(prefix, "bin/corvane-dev"), ["--output", "json", "agent", "verify"], {
      encoding: "utf8",
      stdio: "pipe",
    });

  expect(JSON.parse(verify())).toMatchObject({ ok: true, data: { integrity: "verified" } });
  // One blank at the end changes nothing in how the script runs, yet its bytes differ from those
  // installed, and verification has to notice.
  appendFileSync(path.join(prefix, "runtime/lib/corvane/agentic-cli/dist/index.js"), " ");
  expect(verify).toThrow("CLI_AGENT_RUNTIME_INVALID");
});
