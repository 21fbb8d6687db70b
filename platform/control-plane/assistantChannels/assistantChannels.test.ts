/*
 * Tests assistant channels end to end against a test workspace. The first two tests pass a channel
 * between desktops that are signed in separately; the others talk to the cloud's assistant from a
 * simulated phone and check runs, files and what the phone was told. `startPhone` and
 * `workAtDesktop` set up the two sides of that conversation, and a scripted provider hands out
 * model replies in order, one per request. The cloud works in the background, hence the many
 * `vi.waitFor`, while `wait` moves the workspace's clock.
 */
import type { AssistantChannelCommand } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { unfitFile } from "@corvane/assistant-runtime/channels/bot.ts";
import { expect, test, vi } from "vitest";
import { endLoginSession } from "../login/sessions.ts";
import { auditTable } from "../governance/store.ts";
import { startScriptedProvider, type Reply } from "../../agent-runtime/testing/scriptedProvider.ts";
import { executionQueue } from "../executions/services.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { cloudAssistantSessionId, isConversationBusy } from "./conversation.ts";
import { HOST_LEASE_MS } from "./hosts.ts";
import { openCloudPhone } from "./testing/phone.ts";

test("one desktop hosts a channel; the next waits until it has let go, and a cancelled change goes back", async () => {
  const { client, scope, signIn, wait, plane } = await startTestWorkspace();
  const { tenantId, workspaceId } = scope;
  // Two sign-ins of one account: each login session stands for one desktop.
  const [first, second] = [signIn("owner@example.com"), signIn("owner@example.com")];
  const read = async ({ accessToken }: typeof first) =>
    client.getAssistantChannelV1(tenantId, workspaceId, "WEIXIN", accessToken);
  const move = ({ accessToken }: typeof first, executionHost: "LOCAL" | "CLOUD") =>
    client.commandAssistantChannelV1(
      tenantId,
      workspaceId,
      "WEIXIN",
      { operation: "host", executionHost },
      accessToken,
    );
  // The same channel reads differently depending on who asks: its host sees LOCAL, the others see
  // CLOUD with `hostedElsewhere`.
  const [local, elsewhere] = [{ executionHost: "LOCAL" }, { executionHost: "CLOUD", hostedElsewhere: true }];

  // To look at a channel makes nobody its host.
  for (const desktop of [first, second])
    expect(await read(desktop)).toMatchObject({ ...local, unclaimed: true });
  expect(await move(first, "LOCAL")).toMatchObject(local);
  // `toMatchObject` ignores extra keys, so the absence of one needs its own check.
  expect(await read(first)).not.toHaveProperty("unclaimed");
  expect(await read(second)).toMatchObject(elsewhere);
  // Somebody else's channel can't be sent to the cloud, only taken over.
  expect(await move(second, "CLOUD")).toMatchObject(elsewhere);

  // The clock stands still between calls, so the deadline can be compared exactly.
  const handoffUntil = plane.now() + HOST_LEASE_MS;
  expect(await move(second, "LOCAL")).toMatchObject({ ...local, handoffUntil });
  expect(await read(first)).toMatchObject(elsewhere);
  // The same command that did nothing above now cancels the takeover, because the second desktop
  // is the one waiting. The answer is `elsewhere` again, as the channel is back with the first.
  expect(await move(second, "CLOUD")).toMatchObject(elsewhere);
  // Still 1: the cancelled takeover isn't counted.
  expect(await read(first)).toMatchObject({ ...local, hostCount: 1 });

  await move(second, "LOCAL");
  // Once the lease time is over, the former host must have let go, and the deadline disappears.
  wait(HOST_LEASE_MS);
  expect(await read(second)).not.toHaveProperty("handoffUntil");
  // Ending the login frees the channel, but no lease time has passed since, so the next claim
  // still has to wait.
  endLoginSession(plane, second.sessionId);
  expect(await read(first)).toMatchObject({ ...local, unclaimed: true });
  // The count is 3 after the first claim, the completed takeover and this one.
  expect(await move(first, "LOCAL")).toMatchObject({
    ...local,
    hostCount: 3,
    handoffUntil: plane.now() + HOST_LEASE_MS,
  });
});

test("two desktops that both claim a free channel never host it together; a disconnected one waits for its user", async () => {
  const { client, scope, signIn, wait, plane } = await startTestWorkspace();
  const { tenantId, workspaceId } = scope;
  // Destructuring a mapped array may yield undefined as far as the types know; the throw below
  // narrows them.
  const [gone, first, second] = [1, 2, 3].map(() => signIn("owner@example.com"));
  if (!gone || !first || !second) throw new Error("not signed in");
  const place = [tenantId, workspaceId, "WEIXIN"] as const;
  const read = ({ accessToken }: typeof first) => client.getAssistantChannelV1(...place, accessToken);
  const command = ({ accessToken }: typeof first, request: AssistantChannelCommand) =>
    client.commandAssistantChannelV1(...place, request, accessToken);
  const claim = { operation: "host", executionHost: "LOCAL" } as const;
  const disconnect = { operation: "disconnect" } as const;

  await command(gone, claim);
  endLoginSession(plane, gone.sessionId);
  // With a full lease time gone, the signed-out host can't be at work any more, which is why the
  // first claim below needs no handoff.
  wait(HOST_LEASE_MS);
  for (const desktop of [first, second]) expect(await read(desktop)).toMatchObject({ unclaimed: true });
  // The first one begins at once. The second one lets it find out that it has been replaced.
  expect(await command(first, claim)).not.toHaveProperty("handoffUntil");
  const handoffUntil = plane.now() + HOST_LEASE_MS;
  // Both desktops had read `unclaimed`, so the second claims in good faith. It becomes the host,
  // yet must wait one lease time, because the first has already begun.
  expect(await command(second, claim)).toMatchObject({ executionHost: "LOCAL", handoffUntil });
  expect(await read(first)).toMatchObject({ executionHost: "CLOUD", hostedElsewhere: true });

  // The first desktop is no longer the host and so can't disconnect the channel for the second.
  await expect(command(first, disconnect)).rejects.toMatchObject({ status: 409 });
  wait(HOST_LEASE_MS);
  await command(second, disconnect);
  // Each desktop learns of the disconnection, not just the one that asked for it.
  for (const desktop of [first, second])
    expect(await read(desktop)).toMatchObject({ state: "DISCONNECTED", released: true });
  // Its host has stopped already.
  expect(await command(first, claim)).not.toHaveProperty("handoffUntil");
  // A new claim clears the mark that the disconnection left.
  expect(await read(first)).not.toHaveProperty("released");
  // Five commands went through, but there are three entries: passing the channel from one desktop
  // to another is not audited, turning it on or off is.
  expect(auditTable.list(plane, scope).map(({ action }) => action)).toEqual([
    "assistant-channel.enabled",
    "assistant-channel.disabled",
    "assistant-channel.enabled",
  ]);
});

/**
 * Phone and client share one conversation: `read` fetches the session that the phone's messages go
 * to, so a test can see both sides.
 */
async function startPhone() {
  const started = await startTestWorkspace();
  const { client, scope } = started;
  const { tenantId, workspaceId, accessToken } = scope;
  const place = [tenantId, workspaceId, cloudAssistantSessionId(scope)] as const;
  const read = () => client.getCloudWorkbenchSessionV1(...place, accessToken);
  return { ...started, ...openCloudPhone(started, scope), place, accessToken, read };
}

test("a member who goes on at a desktop stops the cloud's work there, and the phone is told", async () => {
  const { client, place, accessToken, said, write, read } = await startPhone();
  await write("Plan a trip");
  // The run has to be under way first, or there would be nothing for the desktop to stop.
  await vi.waitFor(async () => expect((await read()).state).toBe("running"));

  // Drops three fields of the stored session and keeps the rest as the body to write back.
  const { id: _id, revision: _revision, context: _context, ...held } = await read();
  const taken = {
    ...held,
    origin: "DESKTOP",
    state: "starting" as const,
    updatedAt: held.updatedAt + 1,
    handoff: { fromOrigin: held.origin, fromUpdatedAt: held.updatedAt },
    transcript: { entries: [] },
  };
  // `handoff` names the origin and time of the state being taken over, and `updatedAt` is 1 ms
  // later than that state.
  await client.putCloudWorkbenchSessionV1(...place, taken, accessToken);
  // The text says that the work was stopped on the desktop.
  await vi.waitFor(() => expect(said).toEqual(["已在桌面端停止。"]));
  // The desktop's turn stays as it was written.
  expect(await read()).toMatchObject({ origin: "DESKTOP", state: "starting", updatedAt: taken.updatedAt });
});

test("“Stop!” from a phone ends the cloud's work on what was written before", async () => {
  const { scope, plane, said, write, send, read } = await startPhone();
  await write("Plan a trip");
  await vi.waitFor(async () => expect((await read()).state).toBe("running"));
  // Still waiting when the stop arrives. The stop covers it too, as the list of runs below shows.
  await send("Book the hotel");
  await send("停！");
  await vi.waitFor(() => expect(said).toEqual(["已停止。"]));
  const runs = plane.service(executionQueue).list({ workspaceId: scope.workspaceId });
  // One run, not two: “Book the hotel” never became a run of its own.
  expect(runs.map(({ state, cancelReason }) => [state, cancelReason])).toEqual([
    ["CANCELLED", "ASSISTANT_STOPPED_FROM_PHONE"],
  ]);
  expect((await read()).state).toBe("cancelled");
  await write("Plan another one");
  await vi.waitFor(async () => expect((await read()).state).toBe("running"));
  const all = () => plane.service(executionQueue).list({ workspaceId: scope.workspaceId });
  // The run for “Plan another one”: the trip's run is the cancelled one.
  const atWork = all().find(({ state }) => state !== "CANCELLED")?.id ?? "";
  // Puts a tool call straight into the run's messages, as though its agent had already booked
  // something.
  plane.sql.run`INSERT INTO execution_messages VALUES (${atWork}, 99, 'TOOL_CALL', 'book_hut', '{}', '')`;
  // Unlike the bare “停！”, this goes on after “Stop!”, so it counts as a request. That makes three
  // runs: the trip, the other plan and this one.
  await write("Stop! To the sea, not the hills", [], "Plan another one");
  // It is answered, though it says "Stop!", too, by an agent that knows what is booked.
  await vi.waitFor(() => expect(all()).toHaveLength(3));
  // One task mentions the booking: the new run was told what the interrupted one had done.
  const told = plane.sql.all`SELECT task FROM execution_tasks`.filter(({ task }) =>
    String(task).includes("book_hut"),
  );
  expect(told).toHaveLength(1);
});

/** A desktop is at work in the member's conversation with the cloud's assistant, until the result is called. */
async function workAtDesktop({ client, scope, plane }: Awaited<ReturnType<typeof startTestWorkspace>>) {
  const { tenantId, workspaceId, accessToken } = scope;
  const place = [tenantId, workspaceId, cloudAssistantSessionId(scope)] as const;
  const left = { origin: "DESKTOP", title: "Assistant", prompt: "Plan a trip", state: "running" } as const;
  // An hour old, so that a recent update can't be what makes the conversation busy; the lease has
  // to.
  const longAgo = plane.now() - 60 * 60_000;
  const times = { createdAt: longAgo, updatedAt: longAgo };
  await client.putCloudWorkbenchSessionV1(
    ...place,
    { ...left, ...times, transcript: { entries: [] } },
    accessToken,
  );
  // The lease refers to the session by its id, which ties the sandbox to this conversation.
  const lease = { purpose: "TASK", taskReference: place[2] } as const;
  const held = await client.acquireCloudSandboxLeaseV1(tenantId, workspaceId, lease, accessToken);
  // The result is a union; this narrows it to the case that has a lease.
  if (!("leaseId" in held)) throw new Error("No lease");
  const own = [tenantId, workspaceId, held.leaseId, accessToken] as const;
  return {
    end: () => client.releaseCloudSandboxLeaseV1(...own),
    renew: () => client.renewCloudSandboxLeaseV1(...own),
  };
}

test("the phone waits for a desktop at work, but not for one that has been cut off", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  const { end } = await workAtDesktop(started);
  expect(isConversationBusy(plane, scope)).toBe(true);
  await end();
  // The stored state is still “running”. Giving up the lease is enough to let the phone go on.
  expect(isConversationBusy(plane, scope)).toBe(false);
});

test("a desktop that wakes up doesn't go on with what the phone has asked the cloud for meanwhile", async () => {
  const started = await startTestWorkspace();
  const { scope, plane, wait } = started;
  const { renew } = await workAtDesktop(started);
  wait(6 * 60_000);
  // Six minutes without a sign of life do no harm while nobody else has used the conversation.
  await expect(renew()).resolves.toMatchObject({ state: "READY" });
  wait(6 * 60_000);
  await openCloudPhone(started, scope).write("Plan it from here");
  const runs = () => plane.service(executionQueue).list({ workspaceId: scope.workspaceId });
  await vi.waitFor(() => expect(runs()).toHaveLength(1));
  // The earlier renewal went through after the same six minutes, so it is the phone's message that
  // has cost the desktop its lease.
  await expect(renew()).rejects.toThrow("LEASE_NOT_FOUND");
  // Nor is that forgotten.
  const prompts = plane.sql.all`SELECT task ->> '$.prompt' AS prompt FROM execution_tasks`;
  // The cloud's prompt mentions the desktop's unfinished work, so the plan can be continued from
  // there.
  expect(prompts).toEqual([{ prompt: expect.stringContaining("That is unfinished") }]);
});

test("a file whose message has to wait is there in its turn, though its address has expired", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  const { end } = await workAtDesktop(started);
  // Stands in for the messenger's download, so that the test can let it fail later.
  const download = vi.fn(async (_owner: unknown, fileName: string) => ({
    fileName,
    mediaType: "text/plain",
    bytes: Buffer.from("x"),
  }));
  const { send, pause } = openCloudPhone(started, scope, { download });
  await send("Read it", ["a.txt"]);
  // The file is fetched when the message arrives, while the desktop still holds the conversation.
  await vi.waitFor(() => expect(download).toHaveBeenCalledOnce());
  // From here on a second download would fail, so the file can reach the run only if it was kept.
  download.mockRejectedValue(new Error("Expired"));
  await end();
  await pause();
  const inputs = () =>
    plane.sql.all`SELECT file_name AS name FROM execution_inputs JOIN files ON files.id = file_id`;
  await vi.waitFor(() => expect(inputs()).toEqual([{ name: "a.txt" }]));
});

test("in the cloud, what is sent at once is answered together, without the files that a rule refuses", async () => {
  const started = await startTestWorkspace();
  const { client, scope, plane } = started;
  const file = { name: "No archives", capability: "file.upload", resourceType: "file", resourceId: "*" };
  // Denies uploads in the archive scope and leaves the rest to the default, ALLOW.
  const rules = [{ ...file, effect: "DENY", settings: { fileScopes: ["archive"] } }] as const;
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules } as const;
  await client.configureGuardrailsV1(scope.tenantId, scope.workspaceId, '"0"', policy, scope.accessToken);
  // Five messages follow without a pause, some with files alone and some with text alone, and are
  // to become one request.
  const { send, pause } = openCloudPhone(started, scope);
  await send("", ["a.txt"]);
  await send("", ["b.txt", "c.zip"]);
  await send("Compare them");
  await send("", ["d.txt"]);
  await send("Also name the newest");
  // Long enough for the cloud to take the messages as complete.
  await pause(12_000);
  const inputs = () =>
    plane.sql.all`SELECT attempt_id AS attempt, file_name AS name FROM execution_inputs
      JOIN files ON files.id = file_id ORDER BY name`;
  // `c.zip` is refused by itself: `b.txt`, sent in the same message, still gets through.
  await vi.waitFor(() => expect(inputs().map(({ name }) => name)).toEqual(["a.txt", "b.txt", "d.txt"]));
  // A single attempt holds the three files, so nothing was split into a second run.
  expect(new Set(inputs().map(({ attempt }) => attempt)).size).toBe(1);
  // The texts are joined by line breaks in the order sent, followed by a line that names the
  // refused file. The accepted files are listed in the details.
  const [said] = plane.sql.all`SELECT text, details FROM cloud_session_entries`;
  expect(said).toMatchObject({
    text: expect.stringMatching(/^Compare them\nAlso name the newest\n.*c\.zip/),
    details: expect.stringMatching(/a\.txt.*b\.txt.*d\.txt/),
  });
});

test("in the cloud, each message goes on with the files that were sent and made before it", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  const letter = { tool: "write_file", input: { path: "letter.txt", content: "Dear Bo, …" } };
  // The first message uses up two replies, the tool call and the text after it; the second message
  // gets “It is short.”, and the third the fallback “Done.”.
  const replies: Reply[] = [letter, "Here it is.", "It is short."];
  // `using` disposes of the provider when the test ends, even if an expectation fails.
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const { said, write } = openCloudPhone(started, scope);
  await write("Answer this letter", ["theirs.txt"]);
  await vi.waitFor(() => expect(said).toEqual(["Here it is."]));
  await write("Is it short?");
  await vi.waitFor(() => expect(said).toHaveLength(2));
  // Reads the inputs of the latest run, so the same helper serves after each message.
  const given = () => {
    const [latest] = plane.service(executionQueue).list({ workspaceId: scope.workspaceId }, 1);
    return plane.sql.all`SELECT file_name AS name, length FROM execution_inputs
      JOIN files ON files.id = file_id WHERE attempt_id = ${latest?.id ?? ""} ORDER BY name`;
  };
  // The second message came without a file, yet its run has both the file sent before and the one
  // the agent made.
  expect(given()).toMatchObject([{ name: "letter.txt" }, { name: "theirs.txt" }]);
  // Else an earlier file would pass for one that follows its question.
  const prompts = [provider.requests[0], provider.requests.at(-1)].map((request) => JSON.stringify(request));
  // The first request brought a file and lacks the notice; the second didn't and has it.
  expect(prompts.map((text) => text.includes("No file came with this request"))).toEqual([false, true]);
  await write("I have corrected it", ["letter.txt"]);
  await vi.waitFor(() => expect(said).toHaveLength(3));
  // The name appears once, with length 1: the corrected letter has taken the place of the longer
  // one that the agent wrote.
  expect(given()).toMatchObject([{ name: "letter.txt", length: 1 }, { name: "theirs.txt" }]);
});

test("in the cloud, the assistant knows what the member's skills are for, and of no file with keys", async () => {
  const started = await startTestWorkspace();
  const { client, scope, plane } = started;
  using provider = await startScriptedProvider(() => "188 francs.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  // The content is the path itself in base64, which is enough, as the test looks at names.
  const file = (path: string) => ({
    path,
    content: btoa(path),
    mediaType: "text/plain",
    approved: true as const,
  });
  const skill = {
    layer: "PERSONAL" as const,
    sourceKind: "UPLOAD" as const,
    source: "",
    name: "francs",
    description: "Converts amounts",
    files: ["SKILL.md", "rates.py", ".env"].map(file),
    resolution: "FAIL" as const,
  };
  const { tenantId, workspaceId, accessToken } = scope;
  await client.importSkillV1(tenantId, workspaceId, skill, undefined, accessToken);
  await openCloudPhone(started, scope).write("How many francs are 200 euros?");
  // Waits for the request, not the answer: what the model is told is what counts here.
  await vi.waitFor(() => expect(provider.requests).not.toHaveLength(0));
  const request = JSON.stringify(provider.requests[0]);
  // The skill shows as its main file, its description and its other files, without `.env`.
  expect(request).toContain("francs/SKILL.md: Converts amounts (with rates.py)");
  expect(request).not.toContain(".env");
});

test("the cloud's questions reach the phone with what leads up to each, and are answered with all files", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  // A reply that says something and asks a question in the same turn.
  const ask = (said: string, question: string) => ({
    said,
    tool: "request_user_input",
    input: { questions: [{ question }] },
  });
  const replies: Reply[] = [
    ask("Astoria: 120 €. Bella: 95 €.", "Which one?"),
    ask("Good.", "When?"),
    "Booked.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const { said, write, send, pause } = openCloudPhone(started, scope);
  await write("Find a hotel");
  // The text and the question arrive as two messages, the question with a number.
  await vi.waitFor(() => expect(said).toEqual(["Astoria: 120 €. Bella: 95 €.", "1. Which one?"]));
  await write("Bella");
  // The slice skips what was checked before; each answer adds two more messages or, at the end,
  // one.
  await vi.waitFor(() => expect(said.slice(2)).toEqual(["Good.", "1. When?"]));
  // Two messages with a file each and no text. The pause lets them count as one answer to “When?”.
  for (const ticket of ["there.txt", "back.txt"]) await send("", [ticket]);
  await pause(12_000);
  await vi.waitFor(() => expect(said.slice(4)).toEqual(["Booked."]));
  expect(plane.sql.all`SELECT DISTINCT file_id FROM execution_inputs`).toHaveLength(2);
  // The limit of 2 would let a second run show. There is one: the answers went back into the run
  // that had asked.
  expect(plane.service(executionQueue).list({ workspaceId: scope.workspaceId }, 2)).toHaveLength(1);
});

test("while an administrator is to decide, the phone is told, and may go on with something else", async () => {
  const started = await startTestWorkspace();
  const { client, scope, plane, addMember } = started;
  addMember("ADMIN");
  const replies: Reply[] = [{ tool: "run_command", input: { command: "touch a" } }, "Left out.", "Nine."];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  // Covers each tool step, so the scripted command must be approved before it runs.
  const step = { name: "Steps", capability: "agent.step", resourceType: "tool", resourceId: "*" };
  const rules = [{ ...step, effect: "REQUIRE_APPROVAL" }] as const;
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules } as const;
  await client.configureGuardrailsV1(scope.tenantId, scope.workspaceId, '"0"', policy, scope.accessToken);
  const { said, write } = openCloudPhone(started, scope);
  await write("Tidy up");
  // The phrase means an administrator's approval, which the phone's user can't give.
  await vi.waitFor(() => expect(said).toEqual([expect.stringContaining("管理员批准")]));
  // “All right” from the phone. It gets no message of its own: two more are expected, one with the
  // scripted “Left out.” and then the answer to the sum.
  await write("好的");
  await write("What is 4 + 5?");
  await vi.waitFor(() => expect(said.slice(1)).toEqual([expect.stringContaining("Left out."), "Nine."]));
});

test("in the cloud, a step's question that is days old is asked again, and no message but a no refuses it", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  // With the clock three days ahead, the agent at work would pass for lost.
  const age = 3 * 24 * 60 * 60_000;
  // Makes the stored messages older instead of moving the clock. `sentAt` is shifted where there
  // is one; without the `iif`, a reply that lacks it would get the key with a null.
  const days = () =>
    plane.sql.run`UPDATE assistant_channel_messages SET received_at = received_at - ${age},
      reply = iif(reply ->> '$.sentAt' IS NULL, reply, json_set(reply, '$.sentAt', (reply ->> '$.sentAt') - ${age}))`;
  const replies: Reply[] = [{ tool: "run_command", input: { command: "touch a" } }, "Left out.", "Nine."];
  // Three replies left means the first request: the message grows old while the agent is at work
  // on it.
  using provider = await startScriptedProvider(() => {
    // The agent has worked for so long that its question can't answer the first message any more.
    if (replies.length === 3) days();
    return replies.shift() ?? "Done.";
  });
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const said: (readonly [string, string])[] = [];
  const { write } = openCloudPhone(started, scope, {
    // Records which message each text answers. Here a message's id is its own text, as the
    // expectations below show.
    update: async (_owner, { sourceMessageId }, sent) =>
      void said.push(...sent.map(({ content }) => [sourceMessageId, content] as const)),
  });
  const question = expect.stringContaining("touch a");
  await write("Tidy up");
  const states = () => plane.sql.all`SELECT state FROM assistant_channel_messages`;
  // The question is stored as asked although the phone has heard nothing: the first message is too
  // old to be answered.
  await vi.waitFor(() => expect(states()).toEqual([{ state: "ASKED" }]));
  await write("What is 4 + 5?");
  // The next message carries the question to the phone. It is not taken for a refusal, and its own
  // question has to wait.
  await vi.waitFor(() => expect(said).toEqual([["What is 4 + 5?", question]]));
  // Ages the question again, so that the next message has to bring it up once more.
  days();
  await write("Is that safe?");
  await vi.waitFor(() => expect(said.slice(1)).toEqual([["Is that safe?", question]]));
  await write("no");
  // A plain “no” settles it: the run goes on, and its text comes as the answer to that message.
  await vi.waitFor(() => expect(said[2]).toEqual(["no", expect.stringContaining("Left out.")]));
});

test("an answer reaches the phone, whatever becomes of its files", async () => {
  const started = await startTestWorkspace();
  const { scope, plane } = started;
  const make = (path: string) => ({ tool: "write_file", input: { path, content: path } });
  // The inner array is one reply with two tool calls, so both files belong to the first answer.
  const replies: Reply[] = [
    [make("film.mp4"), make("notes.txt")],
    "Here they are.",
    make("lost.txt"),
    "Again.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const said: (readonly [string, readonly string[]])[] = [];
  const { write } = openCloudPhone(started, scope, {
    // Returns the name as the file's id, so the recorded ids can be read as names. The two
    // failures differ: a file that the messenger can't take, and a request that went wrong.
    async upload(_owner, _target, { fileName }) {
      if (fileName === "film.mp4") throw unfitFile();
      if (fileName === "lost.txt") throw new Error("ASSISTANT_MESSENGER_REQUEST_FAILED:-2");
      return fileName;
    },
    update: async (_owner, _target, sent) =>
      void said.push(...sent.map(({ content, fileIds }) => [content, fileIds] as const)),
  });
  await write("Make a film and notes");
  const missing = [expect.stringMatching(/film\.mp4$/), []];
  // The good file goes out with the answer; the unfit one is named in a message of its own,
  // without files.
  await vi.waitFor(() => expect(said).toEqual([["Here they are.", ["notes.txt"]], missing]));
  await write("And another one");
  // After the failed request the answer still arrives, with an empty list of files.
  await vi.waitFor(() => expect(said.at(-1)).toEqual(["Again.", []]));
});
