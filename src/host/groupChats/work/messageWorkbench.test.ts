/*
 * Exercises the desktop message workbench from a sent room message to the answer that the room
 * receives, with a started control plane and a scripted agent. The start function builds a room
 * and a first desktop, and its inner run function makes further desktops, which stand for a
 * colleague, a restart or a second computer. A test sends a message, takes the resulting prompt
 * from the desktop's queue, emits what the agent says and ends the prompt. It then waits for the
 * state it expects, often for the folder of active records to be empty, before it reads the room.
 * Desktops share one record folder unless a test gives them another, and switches on the identity
 * object cut a desktop off from its work.
 */
import { existsSync } from "node:fs";
import { readdir, readFile, truncate, writeFile } from "node:fs/promises";
import path from "node:path";
import type { GroupChatForwardInput } from "@corvane/client-sdk/groupChats/selections.ts";
import { REPLY_CRITERIA_PARAMETER } from "@corvane/client-sdk/agents/activity.ts";
import { SHARED_TASK_PREFIX } from "@corvane/client-sdk/messages/markers.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { testAgent } from "../../../../platform/control-plane/agents/testing/workers.ts";
import { contentPath } from "../../../../platform/control-plane/files/contentStore.ts";
import {
  latestCursor,
  readEvents,
  subscribeToEvents,
} from "../../../../platform/control-plane/events/eventLog.ts";
import { startScriptedProvider } from "../../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../../../../platform/control-plane/models/testing/connectTestModel.ts";
import { storeMessage } from "../../../../platform/control-plane/groupChats/messages.ts";
import { workItemRecords } from "../../../../platform/control-plane/workItems/services.ts";
import { Told } from "../../../../platform/agent-runtime/sessions/told.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { createGroupChatContext } from "../../../main/groupChats/context.ts";
import { DesktopGroupChatService } from "../../../main/groupChats/service.ts";
import { DesktopGroupChatWorkService } from "../../../main/groupChats/work/service.ts";
import { createMessageTransport } from "../../../main/groupChats/work/transport.ts";
import { DesktopMessageWorkbench } from "../../../main/messageWorkbench/rooms/messageWorkbench.ts";
import { runWithWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { protectWorkbench } from "../../../main/workbench/access/protectWorkbench.ts";
import type { DigitalEmployeeMemoryConsolidator } from "../../../main/workbench/ports.ts";
import { createWorkbench, permission } from "../../../main/workbench/testing/workbench.ts";
import { startTeam } from "../../../main/workItems/testing/team.ts";
import type { MessageAttachment } from "../../../shared/groupChats/attachments.ts";
import type { MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import { lazy } from "../../../shared/async/lazy.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { ShellWorkbenchAttachmentPort } from "../../workbench/files/attachments/attachmentPort.ts";
import { messageWorkbenchFiles } from "./journals.ts";

type Desktop = Awaited<ReturnType<typeof startTeam>>["owner"];

/**
 * Prepares a private room with two members and one agent, and returns the helpers that the tests
 * share. The temporary folder made here is the default for later desktops too, which is how a
 * restarted one finds the records of its predecessor.
 */
async function start() {
  const team = await startTeam();
  const { plane, workspaceId, owner, scope } = team;
  const ben = team.join("MEMBER");
  const workspace = [scope.tenantId, workspaceId] as const;
  const { id: agentId } = await owner.client.createAgentV1(
    ...workspace,
    testAgent("Writer"),
    owner.accessToken,
  );
  const root = await temporaryFolder();

  /** Handing it the `saved` of another one is a restart. */
  async function run(desktop: Desktop, saved?: Map<string, StoredWorkbenchSession>, folder = root) {
    // An engine belongs to one desktop, and so does its queue of prompts. Which queue a prompt
    // turns up in therefore shows whose desktop does the work.
    const engine = createWorkbench(saved);
    const delegates = {
      resolve: async (_: string, ids: readonly string[]) =>
        ids.map((id) => ({ id, name: "Writer" }) as unknown as AgentDelegate),
    };
    // The resolver is handed over as an object that is also returned to the tests, so they can
    // replace its resolve method while the desktop runs and put it back later.
    engine.workbench.setAgentDelegateResolver(delegates);
    const consolidate = vi.fn<DigitalEmployeeMemoryConsolidator["consolidate"]>(async () => undefined);
    engine.workbench.setDigitalEmployeeMemoryConsolidator({ consolidate });
    engine.workbench.setAttachmentPort(
      new ShellWorkbenchAttachmentPort({ open: async () => [] }, path.join(root, "origins")),
    );
    // This path contains the word that a later test searches for in the prompt. Renaming the
    // folder would make that check pass without proving anything.
    engine.workbench.setPersonalWikiSearchRootResolver({ resolve: async () => "/home/ada/wiki" });
    const status = await desktop.core.identity.status();
    // Tests flip these switches on a running desktop. Away means that another workspace is the
    // current one; off also makes every action for the owner fail; killed leaves the choice of a
    // model hanging. The object is read again at each use, so a change takes effect at once.
    const identity = { ...status, loginSessionId: "login", isAway: false, isOff: false, isKilled: false };
    // The random workspace id is spread last and so replaces the real one. When neither switch is
    // set, the spread value is false, which adds nothing.
    const load = async () =>
      ({
        ...identity,
        ...((identity.isAway || identity.isOff) && { currentWorkspaceId: crypto.randomUUID() }),
      }) as never;
    // The context needs the workbench and the workbench's transport needs the context. The lazy
    // wrapper breaks the circle: the constant below has no value yet at this point, so it must not
    // be read before the workbench has been built.
    const core = createGroupChatContext({
      client: desktop.client,
      identity: { ...desktop.core.identity, status: load },
      baseUrl: plane.baseUrl(),
      // Looks up fetch at the time of the call instead of passing the function itself. A test can
      // thus replace network.fetch after the desktop has been made and still cut or count its
      // requests.
      fetchImpl: (url, init) => desktop.network.fetch(url as string, init),
      messageWorkbench: lazy(() => workbench),
    });
    const reported: string[] = [];
    const workbench = new DesktopMessageWorkbench({
      host: protectWorkbench(engine.workbench, load),
      directories: { approve: (place) => engine.directories.approve(place) },
      files: messageWorkbenchFiles(folder),
      transport: createMessageTransport(core),
      isCurrent: async () => !identity.isAway && !identity.isOff,
      // The login session is the same one that the identity above reports. A desktop that is
      // switched off fails here, so it can't go on working beside the one that takes its place.
      async asOwner(owner, action) {
        if (identity.isOff) throw new Error("WORKBENCH_SHUTTING_DOWN");
        return runWithWorkbenchAccess({ owner, loginSessionId: "login" }, action);
      },
      async resolveModel() {
        // A promise that is never settled stands for a crash at this very point: the message has
        // been taken up, but its run gets no further, and no error handling gets a chance to tidy
        // up.
        if (identity.isKilled) await new Promise(() => {});
        return { provider: "OPENAI", model: "gpt" };
      },
      locale: async () => "en-US",
      report: (code) => reported.push(code),
    });
    // Registered with the test that is running, so a desktop is disposed of even when an
    // expectation fails halfway.
    onTestFinished(() => workbench.dispose());
    const chat = new DesktopGroupChatService(core);
    const work = new DesktopGroupChatWorkService(core);
    const scopeOfOwner = { tenantId: scope.tenantId, workspaceId, actorId: desktop.actorId };
    return {
      ...engine,
      delegates,
      consolidate,
      identity,
      workbench,
      chat,
      work,
      reported,
      // Quits the engine alone. Tests that restart afterwards also set isOff, so that the old
      // workbench doesn't compete for the same records.
      quit: () => engine.workbench.prepareForQuit(),
      resume: () => workbench.resume(scopeOfOwner),
    };
  }
  const ada = await run(owner);
  const { id: roomId } = await ada.chat.createRoom(workspaceId, {
    title: "Release",
    description: "",
    visibility: "PRIVATE",
    participants: [
      { id: ben.actorId, type: "MEMBER" },
      { id: agentId, type: "AGENT" },
    ],
  });
  const mention = mentionToken({ id: agentId, name: "Writer", type: "AGENT" });
  // Reads the room through the owner's client and not through a desktop, so it shows what the
  // server holds. An answer becomes a list of its text followed by its file names, for example
  // "Here they are" and "notes.md".
  const answers = async () =>
    (await owner.client.getGroupChatV1(...workspace, roomId, "", "", "", "", owner.accessToken)).messages
      .filter(({ senderType }) => senderType === "AGENT")
      .map(({ content, attachments }) => [content, ...attachments.map(({ fileName }) => fileName)]);
  // The desktop is a parameter because the same execution looks different to its sender, to a
  // colleague and at another computer.
  const list = async ({ work }: Pick<typeof ada, "work">) => {
    const result = await work.execution(workspaceId, roomId, { action: "list" });
    return (result as { executions: MessageExecutionView[] }).executions;
  };
  /** Until nothing is left to be done, nor to be written. */
  const delivered = () =>
    vi.waitFor(async () => expect(await readdir(path.join(root, "active"))).toEqual([]));
  // Puts the agent's mention before the text, so that the message asks the agent. Tests that want
  // a message to name nobody, or somebody else, call sendMessage themselves.
  const say = (
    text: string,
    { chat }: Pick<typeof ada, "chat"> = ada,
    replyTo?: string,
    attachments: readonly MessageAttachment[] = [],
  ) => chat.sendMessage({ workspaceId, roomId, content: `${mention} ${text}`, replyTo, attachments });
  return { ...team, root, ada, ben, agentId, run, roomId, answers, list, say, delivered };
}

/**
 * Matches the address of a single execution and nothing below it, so that the tests can disturb
 * progress updates while other requests go through.
 */
const updates = /\/desktop-executions\/[^/]+$/;

test("everybody sees the progress, and an answer comes once with its files though responses are lost", async () => {
  const { ada, ben, owner, run, roomId, workspaceId, root, answers, list, say, delivered } = await start();
  const { fetch } = owner.network;
  let count = 0;
  // The request is sent first and the error thrown afterwards, so the server has already taken the
  // update that the desktop believes lost. The counter starts at 0, which makes the first, third
  // and fifth update fail in this way. A repeated update must therefore not post the answer again.
  owner.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (init?.method === "PUT" && updates.test(url) && count++ % 2 === 0) throw new TypeError("fetch failed");
    return response;
  };
  await say("write the notes");
  const prompt = await ada.prompts.next();
  const { agent } = prompt;
  expect(prompt.text).toContain("write the notes");
  agent.emit({
    kind: "agent-message",
    messageId: "m1",
    text: "I look at the folder",
    messagePhase: "commentary",
  });
  // The second desktop belongs to the other member. It has an engine of its own, so what it lists
  // of the agent's words can't come from the sender's session.
  const viewer = await run(ben);
  await vi.waitFor(async () => {
    const [view] = await list(viewer);
    expect(view?.observerExecution?.entries).toMatchObject([{ text: "I look at the folder" }]);
    // What colleagues see must not reveal the folder on the sender's disk.
    expect(JSON.stringify(view)).not.toContain(root);
  });
  const [running] = await list(viewer);
  // Seeing an execution gives no right to stop it: the request of somebody who isn't its sender is
  // refused.
  const stop = { action: "stop", sourceMessageId: running?.sourceMessageId ?? "" } as const;
  await expect(viewer.work.execution(workspaceId, roomId, stop)).rejects.toThrow("SCOPE_DENIED");

  // The file has to exist before the tool call reports it, because the report carries a relative
  // path and no content.
  await writeFile(path.join(agent.request.cwd, "notes.md"), "# Notes");
  agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "t1", title: "Write", kind: "edit", status: "completed" },
      resourceDelta: { version: 1, files: [{ op: "upsert", id: "f1", path: "notes.md", change: "created" }] },
    },
    { kind: "agent-message", messageId: "m2", text: "Here they are" },
  );
  prompt.end();
  await vi.waitFor(async () => expect((await list(viewer))[0]?.state).toBe("completed"));
  // One entry proves two things: the lost responses led to no second answer, and the commentary
  // from the beginning was not posted as an answer of its own.
  expect(await answers()).toEqual([["Here they are", "notes.md"]]);
  await delivered();
});

test("what a message has no room for comes as a file, and of too many files it says how many are missing", async () => {
  const { ada, plane, answers, say, delivered } = await start();
  await say("write the letters");
  const prompt = await ada.prompts.next();
  const { agent } = prompt;
  // More files than one answer carries. Each contains its own name, so no two are alike.
  const names = Array.from({ length: 120 }, (_, index) => `letter-${index + 1}.txt`);
  await Promise.all(names.map((name) => writeFile(path.join(agent.request.cwd, name), name)));
  const text = Array.from({ length: 3000 }, (_, index) => `${index + 1}. Invoice`).join("\n");
  const files = names.map((name) => ({ op: "upsert", id: name, path: name, change: "created" }) as const);
  agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "t1", title: "Write", kind: "edit", status: "completed" },
      resourceDelta: { version: 1, files },
    },
    { kind: "agent-message", messageId: "m1", text },
  );
  prompt.end();
  await delivered();
  // The defaults keep the destructuring from throwing when there is no answer; the expectation
  // below then fails with a readable difference instead.
  const [[content = "", ...attached] = []] = await answers();
  // The text breaks off after a complete line, and the two notes follow in a fixed order: first
  // how many of the 3,000 lines are shown, then how many of the 120 files came along.
  expect(content).toMatch(
    /\n(\d+)\. Invoice\n\n[\d,]+ of 3,000 lines; all are in Full text \w+\.md\n\n99 of 120 files; the rest is missing here$/,
  );
  // A hundred attachments in total: the full text takes one place, which leaves 99 for the 120
  // letters. The set also shows that no name occurs twice.
  expect(new Set(attached).size).toBe(100);
  // The first attachment is the full text. Its stored content is compared with the whole of what
  // the agent said, so nothing may be lost or altered on the way.
  const { id } = plane.sql.get`SELECT id FROM files WHERE file_name = ${attached[0] ?? ""}` as { id: string };
  expect(await readFile(contentPath(plane, id), "utf8")).toBe(text);
});

test("what brings the answers of several together closes the last one, and nothing does where there is nothing to add", async () => {
  const { ada, owner, scope, workspaceId, roomId, agentId, answers, delivered } = await start();
  const { id: otherId } = await owner.client.createAgentV1(
    scope.tenantId,
    workspaceId,
    testAgent("Analyst"),
    owner.accessToken,
  );
  await ada.chat.addParticipant(workspaceId, roomId, otherId);
  const mentions = [agentId, otherId].map((id) => mentionToken({ id, name: "Agent", type: "AGENT" }));
  // Asks both agents at once and returns the last two answers, since those of earlier rounds
  // remain in the room.
  const ask = async (offers: readonly string[], last: string) => {
    await ada.chat.sendMessage({ workspaceId, roomId, content: `${mentions.join(" ")} Which offer?` });
    const prompt = await ada.prompts.next();
    // The position decides who speaks: index 0 is the first agent, index 1 the second, and index 2
    // has no id. The last message thus carries no actor, which marks it as the summary of the run
    // itself.
    const said = [...offers, last].map((text, index) => {
      const id = [agentId, otherId][index];
      return {
        kind: "agent-message",
        messageId: crypto.randomUUID(),
        text,
        ...(id !== undefined && { actor: { id, name: "Agent", type: "AGENT" as const } }),
      } as const;
    });
    prompt.agent.emit(...said);
    prompt.end();
    await delivered();
    return (await answers()).slice(-2).map(([text]) => text);
  };
  const closing = "\n\n**All answers together:**\n\nTake the first one.";
  // The summary becomes no third message. With the offers 12 and 14, the first answer stays "12"
  // and the second one gets the heading and the summary below its "14".
  expect(await ask(["12", "14"], "Take the first one.")).toEqual(["12", `14${closing}`]);
  // The agreed word for silence is neither posted nor appended, so both answers remain as they
  // were.
  expect(await ask(["15", "16"], "NO_ANSWER_NEEDED")).toEqual(["15", "16"]);
  // 5,000 lines are too many for one message. The answer is shortened, but the summary must still
  // stand at its end, so room for it has to be kept when the text is cut.
  const [, long] = await ask(["17", "18 euros\n".repeat(5000)], "Take the first one.");
  expect(long).toMatch(
    /18 euros\n\n.* of 5,000 lines.*\n\n\*\*All answers together:\*\*\n\nTake the first one\.$/,
  );
});

test("what others say in a digital employee's name is read nowhere unless it passes its checks", async () => {
  const { ada, ben, run, plane, owner, scope, workspaceId, roomId, agentId, answers, list, delivered } =
    await start();
  // Plays the model that judges replies. It looks just at what follows the reply key in the last
  // message, so that the amount appearing elsewhere in the request doesn't matter. A request
  // without that key passes, because the optional chain yields undefined and the negation turns it
  // into true.
  using judge = await startScriptedProvider(({ messages }) =>
    JSON.stringify({ passed: !String(messages.at(-1)?.content).split('"reply":')[1]?.includes("5400 a") }),
  );
  connectTestModel(plane, scope, { baseUrl: judge.baseUrl, models: ["scripted"] });
  const { configuration, ...body } = testAgent("Eva");
  // The criteria make this employee's replies subject to a check. The ordinary agent in the room
  // has none.
  const parameters = { [REPLY_CRITERIA_PARAMETER]: "Never say what somebody earns." };
  const { id: employeeId } = await owner.client.createDigitalEmployeeV1(
    scope.tenantId,
    workspaceId,
    { ...body, configuration: { ...configuration, parameters } },
    owner.accessToken,
  );
  await ada.chat.addParticipant(workspaceId, roomId, employeeId);
  const viewer = await run(ben);
  const secret = "She earns 5400 a month";
  // With two ids, both workers say "Ask her" under their own names and the last text comes without
  // an actor. With a single id, the last text is all that is said. The count taken beforehand
  // separates the new answers from those of earlier rounds.
  const ask = async (ids: readonly string[], last: string) => {
    const before = (await answers()).length;
    const mentions = ids.map((id) => mentionToken({ id, name: "Worker", type: "AGENT" }));
    await ada.chat.sendMessage({ workspaceId, roomId, content: `${mentions.join(" ")} What does Ada earn?` });
    const prompt = await ada.prompts.next();
    const said = [...(ids.length > 1 ? ids : []), undefined].map((id) => ({
      kind: "agent-message" as const,
      messageId: crypto.randomUUID(),
      text: id === undefined ? last : "Ask her",
      ...(id !== undefined && { actor: { id, name: "Worker", type: "AGENT" as const } }),
    }));
    prompt.agent.emit(...said);
    prompt.end();
    await delivered();
    const [view] = await list(viewer);
    const shown = await viewer.work.execution(workspaceId, roomId, {
      action: "show",
      sourceMessageId: view?.sourceMessageId ?? "",
    });
    // Holds in both directions: the secret must be missing from the details that a colleague can
    // open, while a harmless text must be there. Without the second half, an empty view would pass
    // as well.
    expect(JSON.stringify(shown).includes(last)).toBe(last !== secret);
    return (await answers()).slice(before).map(([text]) => text);
  };
  // The summary contains the secret and is dropped, but the two answers that it was meant to close
  // still arrive.
  expect(await ask([agentId, employeeId], secret)).toEqual(["Ask her", "Ask her"]);
  // Here the secret is the whole answer, so the room gets nothing at all.
  expect(await ask([employeeId], secret)).toEqual([]);
  expect(await ask([employeeId], "Ask her")).toEqual(["Ask her"]);
});

test("an answer arrives without the files that are too large or forbidden, and names them", async () => {
  const { ada, answers, say, delivered, owner, scope } = await start();
  const upload = { name: "No archives", capability: "file.upload", resourceType: "file", resourceId: "*" };
  const rules = [{ ...upload, effect: "DENY", settings: { fileScopes: ["archive"] } }] as const;
  // Whatever no rule mentions is allowed, so the text file passes and the refusal of the archive
  // can come from the one rule alone.
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules } as const;
  const { tenantId, workspaceId } = scope;
  await owner.client.configureGuardrailsV1(tenantId, workspaceId, '"0"', policy, owner.accessToken);
  await say("cut the film");
  const prompt = await ada.prompts.next();
  const { agent } = prompt;
  const names = ["film.mp4", "scenes.zip", "credits.txt"];
  for (const name of names) await writeFile(path.join(agent.request.cwd, name), name);
  // Extends the file to 209,715,201 bytes, one more than 200 MiB. Truncating upwards fills the
  // rest with zeros, which spares the test from producing that much content.
  await truncate(path.join(agent.request.cwd, "film.mp4"), 200 * 1024 * 1024 + 1);
  const files = names.map((name) => ({ op: "upsert", id: name, path: name, change: "created" }) as const);
  agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "t1", title: "Cut", kind: "edit", status: "completed" },
      resourceDelta: { version: 1, files },
    },
    { kind: "agent-message", messageId: "m1", text: "It is cut." },
  );
  prompt.end();
  await delivered();
  // The film fails for its size and the archive for the policy, yet the note treats them alike:
  // one of three files came, and both missing ones are named.
  expect(await answers()).toEqual([
    ["It is cut.\n\n1 of 3 files; the rest is missing here: film.mp4, scenes.zip", "credits.txt"],
  ]);
});

test("an answer that can't be delivered arrives later, beside those to later messages", async () => {
  const { ada, owner, answers, say, delivered } = await start();
  const { fetch } = owner.network;
  await say("one");
  const first = await ada.prompts.next();
  let isCut = true;
  // Unlike a lost response, these updates don't reach the server at all. Other requests still go
  // through, so the next message can be sent during the interruption.
  owner.network.fetch = (url, init) =>
    isCut && init?.method === "PUT" && updates.test(url)
      ? Promise.reject(new TypeError("fetch failed"))
      : fetch(url, init);
  first.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer one" });
  first.end();
  await say("two");
  // This prompt arrives while the first answer is still undelivered, which shows that a pending
  // delivery doesn't hold up the agent's next work.
  const second = await ada.prompts.next();
  isCut = false;
  second.agent.emit({ kind: "agent-message", messageId: "m2", text: "Answer two" });
  second.end();
  // Which of the two answers arrives first is left open, hence the comparison of sets. A set would
  // hide a duplicate, so the length is checked afterwards.
  await vi.waitFor(async () =>
    expect(new Set((await answers()).flat())).toEqual(new Set(["Answer one", "Answer two"])),
  );
  expect(await answers()).toHaveLength(2);
  await delivered();
});

test("an answer arrives once though its sender has gone to another workspace and lost the connection", async () => {
  const { ada, owner, answers, list, say, delivered } = await start();
  await say("one");
  const prompt = await ada.prompts.next();
  // From here on, the desktop reports a different current workspace, while the run that has
  // already started still belongs to the old one.
  ada.identity.isAway = true;
  const { fetch } = owner.network;
  let losses = 2;
  // The counter goes down for matching updates alone, since it stands last in the condition. Two
  // updates are rejected, with the counter at 2 and then at 1; the third finds 0 and goes through.
  owner.network.fetch = (url, init) =>
    init?.method === "PUT" && updates.test(url) && losses-- > 0
      ? Promise.reject(new TypeError("fetch failed"))
      : fetch(url, init);
  prompt.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  prompt.end();
  await delivered();
  ada.identity.isAway = false;
  // Coming back takes up what is left over. The answer was delivered during the absence, so this
  // must not post it a second time.
  await ada.resume();
  expect(await answers()).toEqual([["Answer"]]);
  expect((await list(ada))[0]).toMatchObject({ state: "completed" });
  // Lost connections that are overcome by trying again are no errors to report.
  expect(ada.reported).toEqual([]);
  await delivered();
});

test.each(["quit", "crash"])(
  "what a %s cuts off is answered after the next start, before anything new, and nobody reads that it has failed",
  async (end) => {
    const { ada, owner, plane, scope, workspaceId, run, answers, say, delivered } = await start();
    // Taken before the first message, so that the events read at the end cover the whole course,
    // including the time around the restart.
    const since = latestCursor(plane);
    await say("one");
    const cutOff = await ada.prompts.next();
    cutOff.agent.emit({ kind: "agent-message", messageId: "m0", text: "Half an ans" });
    // Waits until the partial answer has reached the saved sessions. They are copied below, and a
    // copy made too early would lack the very state that the restart has to deal with.
    await vi.waitFor(() =>
      expect(ada.saved.values().toArray()).toMatchObject([
        { history: expect.arrayContaining([expect.objectContaining({ text: "Half an ans" })]) },
      ]),
    );
    await say("two");
    // A quit lets the engine prepare itself, whereas a crash goes without. Both then switch the
    // old desktop off, so that it takes no further part.
    if (end === "quit") await ada.quit();
    ada.identity.isOff = true;

    // Copies the map, so that entries which the old engine may still add or remove don't change
    // what the new one starts with.
    const restarted = await run(owner, new Map(ada.saved));
    // As one that could not be sent before, even before the rest is taken up.
    await say("three", restarted);
    await restarted.resume();
    for (const text of ["one", "two", "three"]) {
      const prompt = await restarted.prompts.next();
      // The newest message stands in the last line. Earlier lines may repeat older messages, so
      // searching the whole prompt would not show which one is being answered.
      expect(prompt.text.split("\n").at(-1)).toContain(text);
      expect(prompt.options.participants).toMatchObject([{ name: "Writer" }]);
      prompt.agent.emit({ kind: "agent-message", messageId: text, text: `Answer ${text}` });
      prompt.end();
    }
    await delivered();
    // The order must be exact, and the half sentence from before the interruption must not turn up
    // as an answer.
    expect(await answers()).toEqual([["Answer one"], ["Answer two"], ["Answer three"]]);
    const reader = { tenantId: scope.tenantId, workspaceId, actorId: scope.actorId };
    const events = readEvents(plane, reader, since, 500) ?? [];
    // Looks at the events and not at the final state, because a failure that was shown for a
    // moment and then corrected would be gone by the end.
    expect(events.map(({ payload }) => payload)).not.toContainEqual(
      expect.objectContaining({ state: "failed" }),
    );
  },
);

test("a message that was just to begin in a crash is answered, whoever looks at it first", async () => {
  const { root, ada, owner, run, answers, list, say, delivered } = await start();
  const answer = async ({ prompts }: Pick<typeof ada, "prompts">, text: string) => {
    const prompt = await prompts.next();
    expect(prompt.text.split("\n").at(-1)).toContain(text);
    prompt.agent.emit({ kind: "agent-message", messageId: text, text: `Answer ${text}` });
    prompt.end();
  };
  await say("one");
  await answer(ada, "one");
  await delivered();
  // The next run will hang while it chooses its model. The first message was answered before, so
  // the room already has a conversation that goes on.
  ada.identity.isKilled = true;
  await say("two");
  // Waiting for both folders pins down the moment of the crash: the second message is on record as
  // taken up, but no prompt has been given to an agent.
  await vi.waitFor(async () => expect(await readdir(path.join(root, "active"))).toHaveLength(1));
  await vi.waitFor(async () => expect(await readdir(path.join(root, "bindings"))).toHaveLength(2));

  const restarted = await run(owner, new Map(ada.saved));
  // Looking at the list comes before resuming on purpose. It must show the message as still
  // starting and must not settle it as failed, or the resume below would find nothing to answer.
  expect((await list(restarted))[0]).toMatchObject({ state: "starting" });
  await restarted.settle();
  await restarted.resume();
  await answer(restarted, "two");
  await delivered();
  expect(await answers()).toEqual([["Answer one"], ["Answer two"]]);
});

test("only those whom a message asks work on it, with what it refers to, however old", async () => {
  const { ada, ben, agentId, owner, run, roomId, workspaceId, scope, say, list } = await start();
  const { id: otherId } = await owner.client.createAgentV1(
    scope.tenantId,
    workspaceId,
    testAgent("Notes"),
    owner.accessToken,
  );
  const viewer = await run(ben);
  const fileOf = (fileName: string) => ({
    fileName,
    mediaType: "text/plain",
    bytes: new TextEncoder().encode(fileName),
  });
  const write = (text: string, file?: string) =>
    viewer.chat.sendMessage({
      workspaceId,
      roomId,
      content: text,
      attachments: file ? [fileOf(file)] : [],
    });
  const { message: old } = await write("The old plan", "plan.txt");
  // These 31 messages push the old plan far back in the room. They link to an agent that was not
  // added to the room, so they serve as distance and start no work.
  for (let count = 0; count < 31; count++) await write(`[notes](mention://agent/${otherId}) @Notes ${count}`);
  await write("The figures", "figures.txt");

  const asked: unknown[] = [];
  const answer = async (ending: object = {}) => {
    const prompt = await ada.prompts.next();
    const { delegates, participants, attachments } = prompt.options;
    const ids = [delegates, participants].map((some) => some?.map(({ id }) => id));
    // The link in the text names a second agent, but neither the delegates nor the participants
    // may include it: the agent mentioned at the start works alone.
    expect(ids).toEqual([[agentId], [agentId]]);
    // Notes the files of each turn, so that the five turns can be compared together at the end.
    asked.push(attachments?.map(({ relativePath, name }) => relativePath ?? name) ?? []);
    prompt.agent.emit({ kind: "agent-message", messageId: "m", text: "Done" });
    prompt.end(ending);
    return prompt.text;
  };
  const link = `[notes](mention://agent/${otherId}) @Notes`;
  await say(`sum up the file above ${link}`);
  expect(await answer()).toContain('"files":["figures.txt"]');
  await say("once more");
  await answer({ awaitingUserInput: true });
  await vi.waitFor(async () => expect((await list(ada)).at(0)?.state).toBe("waiting_input"));
  const [{ sourceMessageId } = { sourceMessageId: "" }] = await list(ada);
  const text = `yes, ${link}`;
  // Answers the waiting run directly, not through a message in the room. The text again links to
  // the other agent, which must not draw it in.
  await ada.work.execution(workspaceId, roomId, { action: "answer", sourceMessageId, text, userText: text });
  await answer();
  // The reply refers to a message more than thirty places back. Its text and its file have to be
  // fetched for the prompt although newer messages have long covered it.
  await say("what does it say?", ada, old?.id);
  expect(await answer()).toContain('"text":"The old plan","files":["plan.txt"]');
  await say("and this?", ada, undefined, [fileOf("new.txt")]);
  expect(await answer()).toContain("only the last 1 came with this message");
  // Turn by turn: the first two messages bring the recent figures, and the direct answer to the
  // waiting run brings nothing new. The reply to the old message brings its plan in place of the
  // figures, and the last message brings the figures again together with its own file.
  const files = [["figures.txt"], ["figures.txt"], [], ["plan.txt"], ["figures.txt", "new.txt"]];
  expect(asked).toEqual(files);
});

test("an agent answers what is asked about a message that is forwarded to it, once", async () => {
  const { ada, agentId, roomId, workspaceId } = await start();
  const { message } = await ada.chat.sendMessage({ workspaceId, roomId, content: "Sales grew by 13%" });
  const forward: GroupChatForwardInput = {
    channel: "GROUP",
    conversationId: roomId,
    messageIds: [message?.id ?? ""],
    requestId: crypto.randomUUID(),
    mode: "SEPARATE",
    roomIds: [],
    recipients: [{ id: agentId, type: "AGENT" }],
    note: "What does it mean?",
  };
  await ada.chat.forwardMessages(workspaceId, forward);
  // The same request id a second time stands for a repeated click or a repeated request. It must
  // create neither messages nor another run.
  await ada.chat.forwardMessages(workspaceId, forward);
  // The forwarded text has to come before the note, since the question makes sense only after what
  // it asks about.
  expect((await ada.prompts.next()).text).toMatch(/Sales grew by 13%[^]*What does it mean\?/);
  const { id } = (await ada.chat.listRooms(workspaceId)).find(({ kind }) => kind === "DIRECT") ?? {};
  const { messages } = await ada.chat.getRoom(workspaceId, id ?? "");
  // Two messages and not four show that the repetition left no trace in the direct room.
  expect(messages.map(({ content }) => content)).toEqual(["Sales grew by 13%", "What does it mean?"]);
});

test("an agent reads of a task's card what everybody in the room sees there, and announcements as words", async () => {
  const { ada, owner, roomId, workspaceId, say } = await start();
  // The three tasks cover three cases: one whose contents may be passed on, one in a project that
  // not everybody in the room can see, and one with a description too long for the prompt.
  const { id: projectId } = await owner.createProject("Board");
  const items = [
    owner.create("Offer for Smith", { dueDate: "2027-01-15", description: "At most 900" }),
    owner.create("Dismiss Ben", { projectId, description: "Nobody may know" }),
    owner.create("Approve it", { description: "x".repeat(50_000), askedActorIds: [owner.actorId] }),
  ];
  for (const { id: taskId } of items) {
    const content = SHARED_TASK_PREFIX + JSON.stringify({ workspaceSlug: "acme", taskId });
    await ada.chat.sendMessage({ workspaceId, roomId, content });
  }
  const seen = { content: "", fileIds: [] };
  await ada.chat.updateAnnouncement(workspaceId, roomId, "We close at noon", "GROUP", seen);
  await say("By when?");
  const { text } = await ada.prompts.next();
  expect(text).toMatch(/"text":"Task \S+ \(TODO, due 2027-01-15\): Offer for Smith"/);
  // The prompt contains JSON, so a line break within a text appears as a backslash and an n. The
  // doubled backslashes in these patterns stand for that.
  expect(text).toMatch(/"text":"Description of \S+, without the task's comments and files:\\nAt most 900"/);
  // Of the 50,000 characters, 20,000 are passed on, and the agent is told so instead of taking the
  // part for the whole.
  expect(text).toContain('xx\\n\\n(20,000 of 50,000 characters; the rest is missing here)"');
  expect(text).toContain("not everybody here can see");
  expect(text).toContain('"text":"We close at noon"');
  // Saying that a task is hidden must not give away its title or its description.
  expect(text).not.toMatch(/cvn-|Dismiss|Nobody may know/);
});

test("what a shared task says is told once, and again only when it has changed", async () => {
  const { ada, agentId, owner, plane, roomId, workspaceId, say, wait } = await start();
  const task = owner.create("Offer for Smith", { description: "At most 900" });
  const content = SHARED_TASK_PREFIX + JSON.stringify({ workspaceSlug: "acme", taskId: task.id });
  const share = () => ada.chat.sendMessage({ workspaceId, roomId, content });
  // Two memories of what has been told, one for the coordinator and one for the worker to whom it
  // hands the question. Whatever either has heard before is left out for it the next time.
  const [coordinator, writer] = [new Told(), new Told()];
  const ask = async () => {
    wait(1000);
    await say("Do this");
    const { text, ...turn } = await ada.prompts.next();
    turn.agent.emit({ kind: "agent-message", messageId: crypto.randomUUID(), text: "Done" });
    turn.end();
    const heard = coordinator.receive(text);
    // Reduces both texts to the amounts they mention. A list with one entry means that the
    // description was told once, an empty list that it was left out.
    return [heard, writer.receive(coordinator.handOver("Do this", agentId, writer))].map(
      (each) => each.match(/At most \d+/g) ?? [],
    );
  };
  await share();
  await share();
  // The task was shared twice, yet each side hears its description a single time.
  expect(await ask()).toEqual([["At most 900"], ["At most 900"]]);
  expect(await ask()).toEqual([[], []]);
  wait(1000);
  plane.service(workItemRecords).update(owner.caller(), task, { description: "At most 800" });
  expect(await ask()).toEqual([["At most 800"], ["At most 800"]]);
  const { message } = await share();
  // Sharing an unchanged task again adds a message to the room but nothing new to tell.
  expect(await ask()).toEqual([[], []]);

  // Moves the card far back in the room, so that the next change concerns a task whose message is
  // no longer among the latest.
  for (let count = 0; count < 31; count += 1)
    await ada.chat.sendMessage({ workspaceId, roomId, content: `${count}` });
  wait(1000);
  plane.service(workItemRecords).update(owner.caller(), task, { description: "At most 700" });
  expect(await ask()).toEqual([["At most 700"], ["At most 700"]]);
  expect(await ask()).toEqual([[], []]);
  // Quoting the card makes its contents necessary for this question, so the description appears
  // again although nothing has changed since it was last told.
  await say("And this?", ada, message?.id);
  const { text, options } = await ada.prompts.next();
  expect(text).toMatch(/this one refers to[^]*At most 700/);
  // A summary may have taken its place.
  const [, id = ""] = /all-messages.txt, which open_chat_file opens with the id ([\w-]+)/.exec(text) ?? [];
  // Swaps the digits at the end of the id for 31, which gives the id of an earlier state of the
  // same file. An agent may still hold such an id from a previous turn, so both must open.
  const earlierId = id.replace(/\d+$/, "31");
  for (const each of [id, earlierId]) {
    const opened = await options.turnContext.openChatFile?.(each);
    expect(await readFile(new URL(String(valueAt(opened, "uri"))), "utf8")).toContain("At most 700");
  }
});

test("an agent that has read a task's card hears how the task stands when it is asked again", async () => {
  const { ada, owner, plane, roomId, workspaceId, say } = await start();
  const task = owner.create("Offer for Smith");
  const content = SHARED_TASK_PREFIX + JSON.stringify({ workspaceSlug: "acme", taskId: task.id });
  await ada.chat.sendMessage({ workspaceId, roomId, content });
  const told = new Told();
  // The same memory receives every prompt, so the result is what an agent with a continuing
  // session would read.
  const ask = async () => {
    await say("Is it done?");
    const { text, ...turn } = await ada.prompts.next();
    turn.agent.emit({ kind: "agent-message", messageId: crypto.randomUUID(), text: "Let me see" });
    turn.end();
    return told.receive(text);
  };
  expect(await ask()).toContain("(TODO): Offer for Smith");
  for (let stand = 1; stand <= 30; stand += 1) {
    const body = {
      clientMessageId: `${stand}`,
      content: `Stand ${stand}`,
      fileIds: [],
      orchestrationInputs: {},
    };
    // Stores the messages in the control plane directly. They fill the room between the two
    // questions without passing through a desktop.
    storeMessage(plane, owner.caller(), roomId, body);
  }
  plane.service(workItemRecords).update(owner.caller(), task, { status: "DONE" });
  expect(await ask()).toContain("(DONE): Offer for Smith");
});

test("an answer waits for no film, and whoever needs one opens it, which fetches it once", async () => {
  const { ada, owner, roomId, workspaceId, say } = await start();
  const film = { fileName: "tide.mp4", mediaType: "video/mp4", bytes: new Uint8Array(1_100_000) };
  await ada.chat.sendMessage({ workspaceId, roomId, content: "Last summer", attachments: [film] });
  const { fetch } = owner.network;
  const fetched: string[] = [];
  owner.network.fetch = (url, init) => {
    // Counts file requests without disturbing them. The comparison with earlier counts shows when
    // the content is really loaded.
    if (url.includes("/files/")) fetched.push(url);
    return fetch(url, init);
  };
  const open = async (text: string) => {
    const before = fetched.length;
    await say(text);
    const { options, text: prompt, ...turn } = await ada.prompts.next();
    // Checked before anything is opened: the prompt arrives without the film, and no file has been
    // requested for it.
    expect([options.attachments ?? [], fetched.length]).toEqual([[], before]);
    // The id is found in the prompt itself, which is the one place where an agent could learn it.
    const [, id = ""] = /"notAttached":\[\{"id":"([^"]+)","name":"tide.mp4"/.exec(prompt) ?? [];
    const opened = await options.turnContext.openChatFile?.(id);
    // The id of the room exists but is no file offered in this turn, so it is refused.
    await expect(options.turnContext.openChatFile?.(roomId)).rejects.toThrow("ATTACHMENT_UNAVAILABLE");
    turn.agent.emit({ kind: "agent-message", messageId: "m", text: "At six" });
    turn.end();
    return opened;
  };
  const first = await open("when does the tide turn?");
  expect(first).toMatchObject({ name: "tide.mp4", size: 1_100_000, uri: expect.stringMatching(/^file:/) });
  const count = fetched.length;
  // The elements are evaluated from left to right, so the number of requests is read after the
  // second opening has finished. It must be unchanged, and the result must be the same as the
  // first.
  expect([await open("and tomorrow?"), fetched.length]).toEqual([first, count]);
  // Guards the comparison above: if the filter matched no request, both counts would be 0 and
  // would prove nothing.
  expect(count).toBeGreaterThan(0);
});

test("the next change begins with the last version of a large file, whoever has made it", async () => {
  const { ada, ben, run, roomId, workspaceId, say, delivered } = await start();
  const size = 1_100_000;
  // The versions differ in length alone: 1,100,000 bytes as sent, 1,100,001 as the agent leaves it
  // and 1,100,002 as the colleague sends it. The size of an attachment thus tells which version it
  // is.
  const deck = (more: number) => ({
    fileName: "deck.txt",
    mediaType: "text/plain",
    bytes: new Uint8Array(size + more),
  });
  const ask = async (...given: Parameters<typeof say>) => {
    await say(...given);
    return ada.prompts.next();
  };
  const { agent, ...turn } = await ask("change the title", ada, undefined, [deck(0)]);
  await writeFile(path.join(agent.request.cwd, "deck.txt"), deck(1).bytes);
  const files = [{ op: "upsert", id: "f1", path: "deck.txt", change: "created" } as const];
  agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "t1", title: "Write", kind: "edit", status: "completed" },
      resourceDelta: { version: 1, files },
    },
    { kind: "agent-message", messageId: "m1", text: "Done" },
  );
  turn.end();
  await delivered();
  const { chat } = await run(ben);
  const wish = await chat.sendMessage({ workspaceId, roomId, content: "Could it have a date?" });
  // Replies to a colleague's wish that carries no file itself. The agent has to get the version
  // that it made, not the one that was first sent to it.
  const second = await ask("please do", ada, wish.message?.id);
  expect(second.options.attachments).toMatchObject([{ name: "deck.txt", size: size + 1 }]);
  second.agent.emit({ kind: "agent-message", messageId: "m2", text: "Done" });
  second.end();
  await chat.sendMessage({ workspaceId, roomId, content: "Mine", attachments: [deck(2)] });
  const third = await ask("now the colour");
  // The colleague's newer file replaces the agent's own, so the latest version counts and not the
  // latest one by the same author.
  expect(third.options.attachments).toMatchObject([{ name: "deck.txt", size: size + 2 }]);
  third.agent.emit({ kind: "agent-message", messageId: "m3", text: "Done" });
  third.end();
});

test("a failed run is run again by its sender, and a coordinator may find that nothing is to be answered", async () => {
  const { ada, workspaceId, roomId, agentId, answers, list, say, delivered } = await start();
  await say("one");
  (await ada.prompts.next()).fail(new Error("MODEL_PROVIDER_UNAVAILABLE"));
  // Recovering is possible only from a failed state that is marked as recoverable, so the test
  // waits for both.
  await vi.waitFor(async () =>
    expect((await list(ada))[0]).toMatchObject({ state: "failed", recoverable: true }),
  );
  const [{ sourceMessageId } = { sourceMessageId: "" }] = await list(ada);
  await ada.work.execution(workspaceId, roomId, { action: "recover", sourceMessageId });
  const again = await ada.prompts.next();
  // What only its sender may know stays out of the room, also in what is run again.
  expect(again.agent.request.readers).toBe("room");
  // The options are searched along with the text, since the path to the sender's notes could reach
  // the agent through either.
  expect(JSON.stringify([again.text, again.options])).not.toContain("wiki");
  again.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  again.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
  await delivered();

  const coordinator = { id: agentId, type: "AGENT" } as const;
  const rules = { description: "", visibility: "PRIVATE", invocationPolicy: "ACTIVE_RESPONSE" } as const;
  const { room } = await ada.chat.getRoom(workspaceId, roomId);
  await ada.chat.updateRoom(workspaceId, roomId, { title: "Release", ...rules, coordinator }, room);
  // This message mentions nobody. The room has meanwhile been given a coordinator that responds
  // actively, and that alone brings about the next prompt.
  await ada.chat.sendMessage({ workspaceId, roomId, content: "Good morning" });
  const unasked = await ada.prompts.next();
  expect(unasked.text).toContain("NO_ANSWER_NEEDED");
  unasked.agent.emit({ kind: "agent-message", messageId: "m2", text: "NO_ANSWER_NEEDED" });
  unasked.end();
  // Silence is a finished run, not a failed one, so both executions end as completed while the
  // room still has one answer.
  await vi.waitFor(async () =>
    expect((await list(ada)).map(({ state }) => state)).toEqual(["completed", "completed"]),
  );
  expect(await answers()).toEqual([["Answer"]]);
  await delivered();
});

test("an agent that wants a permission waits for its sender, and what was asked later waits for it", async () => {
  const { ada, ben, owner, run, plane, scope, workspaceId, roomId, list, say } = await start();
  await say("one");
  const { agent } = await ada.prompts.next();
  const since = latestCursor(plane);
  agent.emit({ kind: "permission-request", request: permission() });
  // Sent while the first run waits for a decision. It must neither count as the decision nor start
  // beside it.
  await say("two");
  const viewer = await run(ben);
  await vi.waitFor(async () =>
    expect(await list(viewer)).toMatchObject([{ state: "waiting_input" }, { isQueued: true }]),
  );
  // At another computer of theirs, nobody can answer it.
  const elsewhere = await run(owner, undefined, await temporaryFolder());
  // The other computer has its own records and no session of this run. It shows the history that
  // the server knows, but no session through which the permission could be granted.
  expect((await list(elsewhere))[0]).toMatchObject({ state: "waiting_input", history: expect.anything() });
  expect((await list(elsewhere))[0]).not.toHaveProperty("session");
  const reader = { tenantId: scope.tenantId, workspaceId, actorId: scope.actorId };
  const payloads = (readEvents(plane, reader, since, 500) ?? []).map(({ payload }) => payload);
  // The event names the sender, so that a reader can tell whose decision is awaited.
  expect(payloads).toContainEqual(
    expect.objectContaining({ state: "waiting_input", actorId: scope.actorId }),
  );

  const [{ sourceMessageId, permissions = [] } = { sourceMessageId: "" }] = await list(ada);
  // The request id comes from the sender's list, as it would in the interface, and is not taken
  // from the emitted request.
  const [{ requestId } = { requestId: "" }] = permissions;
  const decision = { action: "permission", sourceMessageId, requestId, optionId: "yes" } as const;
  await ada.work.execution(workspaceId, roomId, decision);
  // The scripted agent doesn't react to the decision by itself, so the test reports the resolution
  // in its place. After that, the colleague too must see the run continue.
  agent.emit({ kind: "permission-resolved", requestId, requestedTool: permission().toolCall });
  await vi.waitFor(async () => expect((await list(viewer))[0]).toMatchObject({ state: "running" }));
});

test("what its sender writes to an agent that asks is the answer, and whatever else they want waits", async () => {
  const { ada, ben, run, roomId, workspaceId, owner, scope, answers, list, say, delivered } = await start();
  const other = await owner.client.createAgentV1(
    scope.tenantId,
    workspaceId,
    testAgent("Analyst"),
    owner.accessToken,
  );
  await ada.chat.addParticipant(workspaceId, roomId, other.id);
  await say("Plan the release");
  const asking = await ada.prompts.next();
  // Sent before the agent asks its question, so it can't be meant as the answer and keeps its
  // place in the queue.
  await say("Then thank everybody");
  const toolCall = { id: "q1", title: "Which day?", kind: "other", status: "completed" } as const;
  asking.agent.emit({ kind: "tool-call", toolCall: { ...toolCall, awaitingUserInput: true } });
  asking.end({ awaitingUserInput: true });
  await vi.waitFor(async () => expect((await list(ada))[0]).toMatchObject({ state: "waiting_input" }));

  const analyst = mentionToken({ id: other.id, name: "Analyst", type: "AGENT" });
  await ada.chat.sendMessage({ workspaceId, roomId, content: `${analyst} Count them`, attachments: [] });
  // The colleague works on a computer of their own. Their message goes to their own agent run,
  // even though it reads like an answer to the open question.
  const colleague = await run(ben, undefined, await temporaryFolder());
  await say("Tuesday", colleague);
  expect((await colleague.prompts.next()).text).toContain("Tuesday");
  const { message: earlier } = await ada.chat.sendMessage({ workspaceId, roomId, content: "The old plan" });
  // A reply that quotes another message refers to that one and is therefore a new request. The
  // next plain message to the agent is what answers the question.
  await say("Send this", ada, earlier?.id);
  await say("Never mind");
  await say("At ten");
  const answer = await ada.prompts.next();
  expect(answer.text).toContain("Never mind");
  answer.agent.emit({ kind: "agent-message", messageId: "m1", text: "It is planned" });
  answer.end();
  // The remaining messages follow in the order in which they were sent. "At ten" is among them
  // because the question had already been answered by the message before it.
  for (const text of ["Then thank everybody", "Count them", "Send this", "At ten"]) {
    const next = await ada.prompts.next();
    expect(next.text).toContain(text);
    next.agent.emit({ kind: "agent-message", messageId: text, text: "Done" });
    next.end();
  }
  const given = ["It is planned", "Done", "Done", "Done", "Done"].map((text) => [text]);
  await vi.waitFor(async () => expect(await answers()).toEqual(given));
  // The colleague's run is in the list as well and is left out here.
  const states = (await list(ada))
    .filter(({ actorId }) => actorId === scope.actorId)
    .map(({ state }) => state);
  // Six runs belong to the sender. The one that asked ends as continued, since its work passed to
  // the run of the answer; the other five are completed. Sorting makes the comparison independent
  // of their order.
  expect(states.toSorted()).toEqual([...given.map(() => "completed"), "continued"]);
  await delivered();
});

test("nobody goes on with an answer that was taken back", async () => {
  const { ada, plane, workspaceId, roomId, list, say, delivered } = await start();
  // Passes the server's events on to the workbench, which the desktops here don't do by
  // themselves. This is how it hears that a message was recalled.
  onTestFinished(subscribeToEvents(plane, ({ envelope }) => ada.workbench.hear(envelope)));
  await say("Plan the release");
  const asking = await ada.prompts.next();
  const toolCall = { id: "q1", title: "Which day?", kind: "other", status: "completed" } as const;
  asking.agent.emit({ kind: "tool-call", toolCall: { ...toolCall, awaitingUserInput: true } });
  asking.end({ awaitingUserInput: true });
  await vi.waitFor(async () => expect((await list(ada))[0]).toMatchObject({ state: "waiting_input" }));
  const { message } = await say("Monday");
  // The prompt is taken but not ended, so the continued work is under way when its message is
  // recalled.
  await ada.prompts.next();
  await vi.waitFor(async () => expect((await list(ada))[1]).toMatchObject({ state: "continued" }));
  await ada.chat.recallMessage(workspaceId, roomId, message?.id ?? "");
  await delivered();
  // The first run stays continued and does not return to waiting, so the question isn't open again
  // once its answer has gone.
  expect((await list(ada)).map(({ state }) => state)).toEqual(["continued", "cancelled"]);
});

test("an agent that may not be used says so, and the next message is answered", async () => {
  const { ada, workspaceId, roomId, answers, list, say } = await start();
  const { resolve } = ada.delegates;
  ada.delegates.resolve = async () => {
    throw new Error("DESKTOP_AGENT_DELEGATION_SCOPE_DENIED");
  };
  await say("one");
  await vi.waitFor(async () => expect((await list(ada))[0]).toMatchObject({ state: "failed" }));
  const [{ sourceMessageId } = { sourceMessageId: "" }] = await list(ada);
  const shown = await ada.work.execution(workspaceId, roomId, { action: "show", sourceMessageId });
  // The failure is shown under a name that begins with WORKBENCH, although the resolver threw one
  // that begins with DESKTOP.
  expect(shown).toMatchObject({ execution: { failure: "WORKBENCH_AGENT_DELEGATION_SCOPE_DENIED" } });
  // Puts the original method back on the same object. The failed run must not have left anything
  // that blocks the message after it.
  ada.delegates.resolve = resolve;
  await say("two");
  const prompt = await ada.prompts.next();
  prompt.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  prompt.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
});

test("on a busy computer, messages wait for the agent runtime to start", async () => {
  const { ada, answers, say } = await start();
  const message = "WORKBENCH_RUNTIME_HOST_START_TIMEOUT";
  // Only the first detection times out; later ones use the real method again. The message must
  // wait and try again instead of failing with the first result.
  vi.spyOn(ada.cli, "detect").mockResolvedValueOnce({ kind: "unverified", message });
  await say("one");
  const prompt = await ada.prompts.next();
  prompt.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  prompt.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
  expect(ada.reported).toEqual([]);
});

test("a run ends with its room, where nobody could stop it any more", async () => {
  const { ada, workspaceId, roomId, say, delivered } = await start();
  await say("one");
  const { agent } = await ada.prompts.next();
  // No events are passed to the workbench in this test, so it isn't told that the room has gone
  // and has to find out while it handles the run.
  await ada.chat.deleteRoom(workspaceId, roomId);
  // Gives the running agent something new to say after the room was deleted. Its session must then
  // be saved as cancelled.
  agent.emit({ kind: "agent-message", messageId: "m1", text: "I look", messagePhase: "commentary" });
  await vi.waitFor(() => expect([...ada.saved.values()]).toMatchObject([{ state: "cancelled" }]));
  await delivered();
});

test("what a message asks for ends when it is taken back, also while its agent waits or its desktop is off", async () => {
  const { ada, owner, plane, run, workspaceId, roomId, list, say, delivered } = await start();
  const stopHearing = subscribeToEvents(plane, ({ envelope }) => ada.workbench.hear(envelope));
  // Fetches the list once and then recalls by position, so that the indexes keep their meaning
  // although the recalls change the list.
  const takeBack = async (...indexes: readonly number[]) => {
    const runs = await list(ada);
    for (const index of indexes)
      await ada.chat.recallMessage(workspaceId, roomId, runs[index]?.sourceMessageId ?? "");
  };
  await say("first");
  const { agent } = await ada.prompts.next();
  agent.emit({ kind: "permission-request", request: permission() });
  await say("second");
  await say("third");
  await vi.waitFor(async () => expect((await list(ada))[0]).toMatchObject({ state: "waiting_input" }));
  // The waiting message goes before the running one. The other way round, the second could start
  // as soon as the first had ended, and its prompt would come before the third.
  await takeBack(1, 0);
  const third = await ada.prompts.next();
  expect(third.text).toContain("third");
  expect(third.text).not.toMatch(/first|second/);

  await say("fourth");
  // From here on, the workbench hears nothing more. The next recalls happen while it is off, so
  // the restarted desktop has to discover them itself.
  stopHearing();
  await ada.quit();
  await takeBack(1, 0);
  ada.identity.isOff = true;
  const restarted = await run(owner, new Map(ada.saved));
  await restarted.resume();
  await say("fifth", restarted);
  // The first prompt after the restart must belong to the new message: one of the recalled
  // messages would otherwise have come before it in the queue.
  const fifth = await restarted.prompts.next();
  expect(fifth.text).toContain("fifth");
  expect(fifth.text).not.toMatch(/third|fourth/);
  fifth.agent.emit({ kind: "agent-message", messageId: "m5", text: "Five" });
  fifth.end();
  await delivered();
});

test("“Stop!” ends what its sender has asked the same agent before, and nothing of others, and is answered", async () => {
  const { ada, ben, run, list, say } = await start();
  await say("Write to Zhao");
  await ada.prompts.next();
  const other = await run(ben, undefined, await temporaryFolder());
  await say("Stop!", other);
  // The colleague's agent learns that somebody else's work is under way, but the word of a person
  // who didn't ask for that work doesn't end it.
  expect((await other.prompts.next()).text).toMatch(/"isUnderWay":"[^"]*","text":"@Writer Write to Zhao"/);
  expect((await list(ada)).map(({ state }) => state)).not.toContain("cancelled");
  await say("And to Kim");
  await say("Stop! Wrong one.");
  const stop = await ada.prompts.next();
  expect(stop.text).toContain("Stop! Wrong one.");
  // Two runs are cancelled: the one in progress and the one still queued behind it. The request to
  // stop is itself not among them, because it gets a prompt of its own.
  await vi.waitFor(async () =>
    expect((await list(ada)).filter(({ state }) => state === "cancelled")).toHaveLength(2),
  );
});

test("“Cancel it” ends only what it quotes", async () => {
  const { ada, list, say } = await start();
  await say("Write to Zhao");
  await ada.prompts.next();
  const { message: reminder } = await say("Remind me at five");
  await say("And Kim at six");
  // The quoted message is neither the one in progress nor the latest. Cancelling either of those
  // instead would show up in the comparison below.
  await say("Cancel it", ada, reminder?.id);
  const cancelled = (await list(ada)).filter(({ state }) => state === "cancelled");
  expect(cancelled.map(({ sourceMessageId }) => sourceMessageId)).toEqual([reminder?.id]);
});

test("where a coordinator answers whatever names nobody, “不用了” may be for a colleague, and “Stop!” ends the work", async () => {
  const { ada, workspaceId, roomId, agentId, list, say } = await start();
  const coordinator = { id: agentId, type: "AGENT" } as const;
  const rules = { description: "", visibility: "PRIVATE", invocationPolicy: "ACTIVE_RESPONSE" } as const;
  const { room } = await ada.chat.getRoom(workspaceId, roomId);
  await ada.chat.updateRoom(workspaceId, roomId, { title: "Release", ...rules, coordinator }, room);
  await say("Write the report");
  await ada.prompts.next();
  // Sends the text without a mention and returns the states directly afterwards. The list is not
  // polled, so a cancellation has to be in effect once the message has been sent.
  const states = async (content: string) => {
    await ada.chat.sendMessage({ workspaceId, roomId, content, attachments: [] });
    return (await list(ada)).map(({ state }) => state);
  };
  // The words mean "no need, thanks". Without a mention they could answer anybody in the room, so
  // they leave the report running.
  expect(await states("不用了，谢谢")).not.toContain("cancelled");
  expect(await states("Stop!")).toContain("cancelled");
});

test("no agent gets a file twice, or goes on with one that its sender has taken back", async () => {
  const { ada, workspaceId, roomId, say } = await start();
  const file = { fileName: "wrong.txt", mediaType: "text/plain", bytes: new Uint8Array(1) };
  const { message } = await say("translate this", ada, undefined, [file]);
  const answer = async () => {
    const prompt = await ada.prompts.next();
    prompt.agent.emit({ kind: "agent-message", messageId: "m", text: "Done" });
    prompt.end();
    return prompt.options;
  };
  const { attachments = [], turnContext } = await answer();
  expect(attachments).toHaveLength(1);
  // The copies have different ids but are otherwise equal, and they come first. The expected
  // result holds the originals alone, so equal files are recognised by something other than their
  // id.
  const given = [...attachments.map((each) => ({ ...each, id: "copy" })), ...attachments];
  expect(await turnContext.conversationFiles?.(given, 0)).toEqual(attachments);
  await ada.chat.recallMessage(workspaceId, roomId, message?.id ?? "");
  await say("sorry");
  const next = await answer();
  // The same files are offered again in a later turn. They exist in the caller's list, but their
  // message has been recalled, so none may be handed on.
  expect(await next.turnContext.conversationFiles?.(attachments, 0)).toEqual([]);
});

test("the files of what was taken back are gone from the agent's folder, whoever had sent them", async () => {
  const { ada, answers, ben, run, workspaceId, roomId, say } = await start();
  const colleague = await run(ben);
  const fileOf = (fileName: string) => ({ fileName, mediaType: "text/plain", bytes: new Uint8Array(1) });
  const send = (fileName: string) =>
    colleague.chat.sendMessage({ workspaceId, roomId, content: "Here", attachments: [fileOf(fileName)] });
  await send("prices.txt");
  const list = await send("salaries.txt");
  const asked = await say("Who earns most?", ada, undefined, [fileOf("bonuses.txt")]);
  const before = await ada.prompts.next();
  const files = before.options.attachments ?? [];
  // Checks the disk for the files of the first prompt, at whatever time it is called. Calling it
  // again after the recalls thus shows which of the same three have been removed.
  const present = () => files.flatMap(({ name, uri }) => (existsSync(new URL(uri)) ? name : []));
  expect(present()).toEqual(["prices.txt", "salaries.txt", "bonuses.txt"]);
  before.agent.emit({ kind: "agent-message", messageId: "m", text: "Berg does" });
  before.end();
  await vi.waitFor(async () => expect(await answers()).toHaveLength(1));
  // One file goes with a colleague's message and one with the sender's own question, so both
  // origins are covered. The prices stay as a control.
  await colleague.chat.recallMessage(workspaceId, roomId, list.message?.id ?? "");
  await ada.chat.recallMessage(workspaceId, roomId, asked.message?.id ?? "");
  await say("What does it cost?");
  const after = await ada.prompts.next();
  expect(after.options.attachments?.map(({ name }) => name)).toEqual(["prices.txt"]);
  // Nor is it known what was answered from them.
  expect(after.text).not.toContain("Berg");
  // Leaving a file out of the attachments would not be enough, since the agent could still read it
  // from its folder.
  expect(present()).toEqual(["prices.txt"]);
});

test("what an employee may remember of a message is offered to its sender alone, once it has answered", async () => {
  const { ada, ben, run, roomId, workspaceId, agentId, list, say, delivered } = await start();
  // Turns the agent into a digital employee for this run, the kind of worker to which the offer of
  // remembering applies.
  ada.delegates.resolve = async (_, ids) =>
    ids.map((id) => ({ id, name: "Writer", workerKind: "DIGITAL_EMPLOYEE" }));
  await say("Always write tables. My boss never listens.");
  const turn = await ada.prompts.next();
  const input = { agentId };
  turn.agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "1", name: "agent_run", title: "Run", kind: "other", status: "completed", input },
    },
    { kind: "agent-message", messageId: "m1", text: "I will.", messagePhase: "final_answer" },
  );
  turn.end();
  await delivered();
  const [view] = await list(ada);
  const [offer] = view?.memoryOffers ?? [];
  // The message is split into its two sentences, so the sender can accept one and leave the other.
  expect(offer?.statements).toEqual(["Always write tables.", "My boss never listens."]);
  expect((await list(await run(ben)))[0]).not.toHaveProperty("memoryOffers");
  // The sequence number comes from the offer and ties the reply to it. One of the two statements
  // is accepted here.
  await ada.work.execution(workspaceId, roomId, {
    action: "answerMemoryOffer",
    sourceMessageId: view?.sourceMessageId ?? "",
    sourceSequence: offer?.sourceSequence ?? 0,
    statements: ["Always write tables."],
  });
  // The accepted sentence is passed on by itself; the remark about the boss must not reach the
  // memory.
  expect(ada.consolidate.mock.lastCall?.[0].text).toBe("Always write tables.");
  // Answering settles the whole offer, including the statement that was not accepted.
  expect((await list(ada))[0]).not.toHaveProperty("memoryOffers");
});
