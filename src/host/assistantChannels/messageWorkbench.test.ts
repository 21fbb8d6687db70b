/*
 * Drives the channel workbench from the phone's side to the agent's and back, with a scripted
 * agent and messengers that merely note what they were told to send. A test sends messages through
 * a channel, takes the agent's next turn from prompts, emits updates, ends the turn and then
 * compares said. All channels share one session, so their messages queue for the same agent. The
 * switches in desktop bring about lost connections, refused uploads and kills. settled waits until
 * no journal is active, which is how a test knows that no message is still open.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { unfitFile } from "@corvane/assistant-runtime/channels/bot.ts";
import type { ChannelMessage } from "@corvane/assistant-runtime/channels/contract.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SessionUpdate } from "../../main/agentRuntime/sessionUpdate.ts";
import {
  configureDesensitizationPreparation,
  currentDesensitizationContext,
} from "../../main/desensitization/gateway.ts";
import { ChannelWorkbench } from "../../main/messageWorkbench/channels/channelWorkbench.ts";
import { INTERRUPTED } from "../../main/workbench/records/history.ts";
import { protectWorkbench } from "../../main/workbench/access/protectWorkbench.ts";
import { asOwner, createWorkbench, owner, permission } from "../../main/workbench/testing/workbench.ts";
import { messageWorkbenchFiles } from "../groupChats/work/journals.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { ShellWorkbenchAttachmentPort } from "../workbench/files/attachments/attachmentPort.ts";

/**
 * The one id serves as the tool call's and the question's. A turn that emits this must also end
 * with awaitingUserInput for the session to wait.
 */
const question = (id: string, text: string, options: readonly string[] = []) => ({
  kind: "tool-call" as const,
  toolCall: {
    id,
    name: "request_user_input",
    title: "Ask",
    kind: "other" as const,
    status: "completed" as const,
    awaitingUserInput: true as const,
    input: { questions: [{ id, question: text, options: options.map((label) => ({ label })) }] },
  },
});
/**
 * Reports a file as created but doesn't create it. A test that expects the file on the phone
 * writes it to the folder first, since its bytes are read from there.
 */
const wrote = (file: string): SessionUpdate => ({
  kind: "tool-call",
  toolCall: { id: "t1", title: "Write", kind: "edit", status: "completed" },
  resourceDelta: { version: 1, files: [{ op: "upsert", id: "f1", path: file, change: "created" }] },
});
const SESSION = "e884a8a6-71a4-4c54-969e-7636e33fcd89";
/**
 * The same id means the same message delivered again; a new id makes it a new message, even with
 * the same text. Tests override the room where it matters that two chats differ.
 */
const message = (id: string, text: string, files: readonly string[] = []): ChannelMessage => ({
  sourceMessageId: id,
  roomId: "room",
  text,
  files,
  replyContext: `context-${id}`,
});

/** Handing it the root and the `saved` of another one is a restart. */
async function start(root?: string, saved?: Map<string, StoredWorkbenchSession>) {
  const folder = root ?? (await temporaryFolder());
  const engine = createWorkbench(saved);
  // Read on each call and not copied, so a test can flip a switch in the middle of a turn.
  const desktop = {
    isAway: false,
    isOffline: false,
    hasModel: true,
    isKilled: false,
    refusal: undefined as Error | undefined,
    uploading: Promise.resolve(),
    confirming: Promise.resolve(),
  };
  // Being away shows as another current workspace, so the owner no longer matches the one the
  // messages belong to.
  const identity = async () =>
    ({
      authenticated: true,
      ...owner,
      currentWorkspaceId: desktop.isAway ? "elsewhere" : owner.workspaceId,
      workspaces: [{ id: owner.workspaceId, tenantId: owner.tenantId }],
      loginSessionId: "login",
    }) as never;
  const workbench = new ChannelWorkbench({
    host: protectWorkbench(engine.workbench, identity),
    directories: { approve: (place) => engine.directories.approve(place) },
    files: messageWorkbenchFiles(path.join(folder, "journals")),
    isCurrent: async () => !desktop.isAway,
    async resolveModel() {
      // The promise never settles, which holds a message at the point just before its turn, as if
      // the process had ended there.
      if (desktop.isKilled) await new Promise(() => {});
      if (!desktop.hasModel) throw new Error("WORKBENCH_MODEL_CONFIGURATION_REQUIRED");
      return { provider: "OPENAI", model: "gpt" };
    },
    report: (code, failure) => reported.push(`${code} ${String(failure)}`),
    // The same session for all providers is what makes their messages wait for one another. The
    // folder is also where the agent's files are looked up.
    conversation: async () => ({ sessionId: SESSION, directory: { path: folder, bookmark: "zado" } }),
    locale: async () => "en-US",
    collectWindowMs: { text: 150, attachment: 150 },
  });
  onTestFinished(() => workbench.dispose());
  const reported: string[] = [];
  const said: string[] = [];
  const channel = (provider: AssistantChannelProvider) => {
    const port = workbench.channel(provider);
    port.connect({
      download: async (_owner, file) => ({
        fileName: file,
        mediaType: "text/plain",
        bytes: new TextEncoder().encode("notes"),
      }),
      // The file id contains the name and the content, so said shows which bytes were sent:
      // "notes.md=# Notes".
      async upload(_owner, _target, { fileName, bytes }) {
        await desktop.uploading;
        if (desktop.refusal) throw desktop.refusal;
        return `${fileName}=${new TextDecoder().decode(bytes)}`;
      },
      async update(_owner, { sourceMessageId }, replies, progress) {
        // Fails before anything is noted, so an offline attempt leaves no trace in said and can be
        // repeated whole.
        if (desktop.isOffline) throw new Error("fetch failed");
        for (const { id, content, fileIds } of replies) {
          // A reply is noted only if its progress key is new. For the id "r" that key is "r:0", so
          // a repeated attempt doesn't add the same line twice.
          if (!progress.has(`${id}:0`)) said.push([provider, sourceMessageId, content, ...fileIds].join(" "));
          await progress.add(`${id}:0`);
        }
        // Waits after noting the text: the phone can read it by now, while its service hasn't
        // confirmed it.
        await desktop.confirming;
      },
    });
    return {
      start: (given: ChannelMessage) => port.start(owner, given),
      keep: (given: ChannelMessage) => port.keep(owner, given),
      resume: (returnedAt?: number) => port.resume(owner, returnedAt),
    };
  };
  // A journal leaves the active folder when its message is done with, so an empty folder means
  // that nothing is left to send or to answer.
  const settled = () =>
    vi.waitFor(async () => expect(await readdir(path.join(folder, "journals/active"))).toEqual([]));
  return {
    ...engine,
    folder,
    desktop,
    said,
    reported,
    settled,
    wecom: channel("WECOM"),
    weixin: channel("WEIXIN"),
    feishu: channel("FEISHU"),
  };
}

test("each channel gets the answers to its own messages, in turn, with what was made for them", async () => {
  const { wecom, feishu, prompts, said, folder, desktop, settled, reported } = await start();
  // Both arrive within the 150 ms collecting window, so they make up one prompt, joined by a line
  // break. The answer goes to m1, and m2 is told that it is answered along with it.
  await Promise.all([
    wecom.start(message("m1", "Write the notes")),
    wecom.start(message("m2", "also add a title")),
  ]);
  await feishu.start(message("m3", "What is the time?"));
  const first = await prompts.next();
  expect(first.text).toContain("Write the notes\nalso add a title");
  await writeFile(path.join(folder, "notes.md"), "# Notes");
  // The first answer can't be delivered now. It has to survive the next turn and go out once the
  // connection is back.
  desktop.isOffline = true;
  first.agent.emit(wrote("notes.md"), {
    kind: "agent-message",
    messageId: "a1",
    text: "Here they are\n\n- [notes.md](attachment://a)",
  });
  first.end();
  const second = await prompts.next();
  expect(second.text).toContain("What is the time?");
  desktop.isOffline = false;
  second.agent.emit({ kind: "agent-message", messageId: "a2", text: "Noon" });
  second.end();
  await settled();
  // Sorted, because the delayed answer and the later one may arrive in either order. The link to
  // the attachment is gone from the text, and the file itself is sent instead.
  expect(said.toSorted()).toEqual([
    "FEISHU m3 Noon",
    "WECOM m1 Here they are notes.md=# Notes",
    "WECOM m2 I'll answer this together with your previous message.",
  ]);

  // Delivered again, it isn't answered again.
  await wecom.start(message("m1", "Write the notes"));
  await settled();
  expect(said).toHaveLength(3);
  expect(reported).toEqual([]);
});

test("an agent knows when pictures that were sent at once come to it in two turns", async () => {
  const { wecom, prompts, settled, workbench, folder } = await start();
  const origins = path.join(folder, "origins");
  workbench.setAttachmentPort(new ShellWorkbenchAttachmentPort({ open: async () => [] }, origins));
  // Six pictures without text, each a message of its own. With the request before them, they fall
  // into one collecting window and are split by attachments: four in the first turn, two in the
  // second.
  const pictures = Array.from({ length: 6 }, (_, index) => message(`p${index}`, "", [`${index}.jpg`]));
  await Promise.all([message("m1", "Add these up"), ...pictures].map(wecom.start));
  // The first note tells the agent that the rest will follow; the second, that the sender hasn't
  // seen its previous answer yet. So the first turn must carry only the one and the second turn
  // only the other.
  const notes = ["其余随后处理", "还没有看到你的上一条回答"];
  for (const [count, told] of [
    [4, [true, false]],
    [2, [false, true]],
  ] as const) {
    const turn = await prompts.next();
    expect(turn.options.attachments).toHaveLength(count);
    expect(notes.map((note) => turn.text.includes(note))).toEqual(told);
    turn.agent.emit({ kind: "agent-message", messageId: `a${count}`, text: "12.50" });
    turn.end();
  }
  await settled();
  await wecom.start(message("m2", "Thank you"));
  const last = await prompts.next();
  // Once the split batch is over, an ordinary message carries neither note.
  expect(notes.filter((note) => last.text.includes(note))).toEqual([]);
  last.end();
  await settled();
});

test("where files leave only redacted, those from the phone do, too, or don't leave", async () => {
  const desktop = await start();
  const { wecom, prompts, said, settled, workbench, folder } = desktop;
  const origins = path.join(folder, "origins");
  workbench.setAttachmentPort(new ShellWorkbenchAttachmentPort({ open: async () => [] }, origins));
  let isReady = true;
  // Tells by the current context whether a file is prepared for this session with redaction on.
  // Outside of it, prepare hands the file back unchanged.
  const isRedacted = () => currentDesensitizationContext() === `session:${SESSION}`;
  configureDesensitizationPreparation({
    requiresOriginals: async () => isRedacted(),
    async prepare(_workspaceId, file) {
      if (!isRedacted()) return file;
      if (!isReady) throw new Error("DESENSITIZATION_NOT_READY");
      return { ...file, fileName: "redacted.txt" };
    },
  });
  // The preparation is set for the whole module, so it is taken back for the tests that follow.
  onTestFinished(() => configureDesensitizationPreparation(undefined as never));
  const names = async () => {
    const turn = await prompts.next();
    turn.agent.emit({ kind: "agent-message", messageId: turn.text, text: "Read" });
    turn.end();
    await settled();
    return turn.options.attachments?.map(({ name }) => name);
  };
  await wecom.start(message("m1", "Read it", ["a.txt"]));
  expect(await names()).toEqual(["a.txt"]);
  // The session has to be at rest before its setting changes, so that the first file belongs
  // clearly to the time without redaction.
  await desktop.until("completed", SESSION);
  await asOwner(() => workbench.updateDesensitizationEnabled(SESSION, true));
  await wecom.start(message("m2", "Read this", ["b.txt"]));
  expect(await names()).toEqual(["redacted.txt"]);
  // Preparation now fails. No prompt is taken for m3, and still everything settles: the message
  // ends with a reply to the phone, and the agent never gets the file.
  isReady = false;
  await wecom.start(message("m3", "And this", ["c.txt"]));
  await settled();
  expect(said.at(-1)).toMatch(/^WECOM m3 .*redacted/);
});

test("asked for receipts, the phone answers with all pictures that are sent at once", async () => {
  const desktop = await start();
  const { weixin, prompts, said, settled, workbench, folder } = desktop;
  const origins = path.join(folder, "origins");
  workbench.setAttachmentPort(new ShellWorkbenchAttachmentPort({ open: async () => [] }, origins));
  await weixin.start(message("m1", "Add up my receipts"));
  const first = await prompts.next();
  first.agent.emit(question("q1", "Which ones?"));
  first.end({ awaitingUserInput: true });
  await desktop.until("waiting_input", SESSION);
  await vi.waitFor(() => expect(said).toEqual(["WEIXIN m1 1. Which ones?"]));
  // Three messages, but one answer: they are collected before they are handed to the waiting
  // question, so the agent sees all three pictures in a single turn.
  await Promise.all(["a", "b", "c"].map((id) => weixin.start(message(id, "", [`${id}.jpg`]))));
  const answer = await prompts.next();
  expect(answer.options.attachments).toHaveLength(3);
  answer.end();
  await settled();
});

test("an answer reaches the phone, whether its service refuses a file for good or for now", async () => {
  const { feishu, prompts, said, folder, desktop, settled } = await start();
  // A status of 400 stands for a refusal for good, the other error for one that may pass. In both
  // cases the text must arrive without waiting for the file.
  for (const [id, refusal] of [
    ["m1", Object.assign(new Error("Bad request"), { status: 400 })],
    ["m2", new Error("ASSISTANT_MESSENGER_REQUEST_FAILED:-2")],
  ] as const) {
    desktop.refusal = refusal;
    await feishu.start(message(id, `Write ${id}`));
    const prompt = await prompts.next();
    await writeFile(path.join(folder, `${id}.md`), "# Notes");
    prompt.agent.emit(wrote(`${id}.md`), { kind: "agent-message", messageId: id, text: "It is written" });
    prompt.end();
    await vi.waitFor(() => expect(said).toContain(`FEISHU ${id} It is written`));
  }
  // Nor does it keep quiet about one that it refuses only then.
  desktop.refusal = unfitFile();
  await settled();
  const missing = [/^FEISHU m1 .*m1\.md$/, /^FEISHU m2 .*m2\.md$/].map((text) => expect.stringMatching(text));
  // The order shows the difference. The note on m1.md comes before the second answer, as its
  // refusal was final; the one on m2.md comes last, after the refusal has become final, too.
  expect(said).toEqual(["FEISHU m1 It is written", missing[0], "FEISHU m2 It is written", missing[1]]);
});

test("no answer overtakes an earlier one, whose file takes long or which waits for the connection", async () => {
  const { feishu, prompts, said, folder, desktop, settled } = await start();
  // Holds the upload of notes.md open until the test resolves it. m1 is stuck on it, and m2 is
  // ready but has to stay behind m1.
  const uploading = Promise.withResolvers<void>();
  desktop.uploading = uploading.promise;
  const answer = async (id: string, ...updates: SessionUpdate[]) => {
    await feishu.start(message(id, `Write ${id}`));
    const prompt = await prompts.next();
    prompt.agent.emit(...updates, { kind: "agent-message", messageId: id, text: `Answer ${id}` });
    prompt.end();
  };
  await writeFile(path.join(folder, "notes.md"), "# Notes");
  await answer("m1", wrote("notes.md"));
  await answer("m2");
  // This one can't wait: nobody could go on.
  const confirming = Promise.withResolvers<void>();
  desktop.confirming = confirming.promise;
  await feishu.start(message("m3", "Write m3"));
  const last = await prompts.next();
  last.agent.emit(question("q1", "For whom?"));
  last.end({ awaitingUserInput: true });
  // The question is the only thing said so far: it passes both waiting answers, since the agent
  // would otherwise wait for a reply to something nobody has read.
  await vi.waitFor(() => expect(said).toEqual(["FEISHU m3 1. For whom?"]));
  // Set before the upload is released, so that m1 moves on from waiting for its file to waiting
  // for the connection, without a gap in which it could be sent.
  desktop.isOffline = true;
  uploading.resolve();
  // It is answered as soon as it can be read, though its service hasn't confirmed it.
  await answer("m4");
  confirming.resolve();
  // Three journals remain, for m1, m2 and m4. The one for m3 goes once its delivery is confirmed,
  // although the others are still held up.
  await vi.waitFor(async () => expect((await readdir(path.join(folder, "journals/active"))).length).toBe(3));
  desktop.isOffline = false;
  await settled();
  expect(said.slice(1)).toEqual([
    "FEISHU m1 Answer m1 notes.md=# Notes",
    "FEISHU m2 Answer m2",
    "FEISHU m4 Answer m4",
  ]);
});

test("a message outlives a kill, before its turn as in the middle of it, and is answered once", async () => {
  const killed = await start();
  await killed.wecom.start(message("m1", "one"));
  // The turn is taken but never ended, so m1 is cut off in the middle of it, while m2 still waits
  // for its own.
  await killed.prompts.next();
  await vi.waitFor(() => expect(killed.saved.get(SESSION)?.history.length).toBeGreaterThan(1));
  await killed.wecom.start(message("m2", "two"));
  // From here on the first workbench no longer counts as current, so it doesn't compete with the
  // second one for the same journals.
  killed.desktop.isAway = true;
  // Killed before it was known who hosts the channel.
  await killed.wecom.keep(message("m3", "three"));
  // A copy, so that late writes of the killed workbench don't reach the one that is started next.
  const saved = new Map(killed.saved);
  const session = saved.get(SESSION);
  if (!session) throw new Error("not saved");
  // Adds the entry of an interrupted turn by hand, with the next free number: after a last
  // sequence of 5 it gets 6, and in an empty history 1.
  const sequence = (session.history.at(-1)?.sequence ?? 0) + 1;
  const end = { kind: "error", sequence, at: 1, message: INTERRUPTED.message } as const;
  saved.set(SESSION, { ...session, state: "failed", history: [...session.history, end] });

  const { wecom, prompts, said, settled, reported } = await start(killed.folder, saved);
  await wecom.resume();
  // The order of sending holds across the kill, whether a message was in its turn, waiting for it,
  // or only kept.
  for (const text of ["one", "two", "three"]) {
    const prompt = await prompts.next();
    expect(prompt.text).toContain(text);
    prompt.agent.emit({ kind: "agent-message", messageId: text, text: `Answer ${text}` });
    prompt.end();
  }
  await settled();
  expect(said).toEqual(["WECOM m1 Answer one", "WECOM m2 Answer two", "WECOM m3 Answer three"]);
  expect(reported).toEqual([]);
});

test.each(["quit", "crash"])(
  "after a %s, each messenger gets its own answer, whichever comes first",
  async (end) => {
    const ended = await start();
    await Promise.all([
      ended.wecom.start(message("m1", "one")),
      ended.wecom.start(message("m1b", "also a title")),
    ]);
    const cutOff = await ended.prompts.next();
    cutOff.agent.emit({ kind: "agent-message", messageId: "a0", text: "Half an ans" });
    // The partial answer has to be saved before the end, or the restart would have nothing half
    // done to deal with.
    await vi.waitFor(() => expect(JSON.stringify(ended.saved.get(SESSION))).toContain("Half an ans"));
    await ended.feishu.start(message("m2", "two"));
    // Only a quit gets the chance to prepare. After a crash the journals must do with what was
    // written along the way.
    if (end === "quit") await ended.workbench.prepareForQuit();
    ended.desktop.isAway = true;

    const { wecom, weixin, feishu, prompts, said, settled, reported } = await start(
      ended.folder,
      new Map(ended.saved),
    );
    await weixin.start(message("m3", "three"));
    const answer = async (text: string) => {
      const prompt = await prompts.next();
      expect(prompt.text).toContain(text);
      prompt.agent.emit({ kind: "agent-message", messageId: text, text: `Answer ${text}` });
      prompt.end();
    };
    // The interrupted turn comes before the newer message, even though WeCom hasn't resumed yet.
    // Its answer is held until WeCom does.
    await answer("one");
    await answer("three");
    await feishu.resume();
    // Feishu's message waits for Feishu's own resume, so "two" comes after "three" although it was
    // sent earlier.
    await answer("two");
    await wecom.resume();
    await settled();
    // All that the first run has sent is the note on m1b. The half answer reaches no phone,
    // neither before the restart nor after it.
    expect(ended.said).toEqual([expect.stringContaining("m1b I'll answer this together")]);
    expect(said.toSorted()).toEqual([
      "FEISHU m2 Answer two",
      "WECOM m1 Answer one",
      "WEIXIN m3 Answer three",
    ]);
    expect([...ended.reported, ...reported]).toEqual([]);
  },
);

test("a message that was just to begin in a crash is answered, though a newer one goes first", async () => {
  const killed = await start();
  const answer = async ({ prompts }: Pick<typeof killed, "prompts">, text: string) => {
    const prompt = await prompts.next();
    expect(prompt.text).toContain(text);
    // Holds for "two" as well, whose journal loses this very field below, so the text must be
    // recovered from elsewhere in what was stored.
    expect(prompt.options.turnContext.userText).toBe(text);
    prompt.agent.emit({ kind: "agent-message", messageId: text, text: `Answer ${text}` });
    prompt.end();
  };
  await killed.wecom.start(message("m1", "one"));
  await answer(killed, "one");
  await killed.settled();
  killed.desktop.isKilled = true;
  await killed.wecom.start(message("m2", "two"));
  const active = path.join(killed.folder, "journals/active");
  // Tried again until the journal has got as far as fromSequence, which places the kill after the
  // message was prepared and before the agent saw it.
  await vi.waitFor(async () => {
    const [name = ""] = await readdir(active);
    const stored = await readFile(path.join(active, name), "utf8");
    expect(stored).toContain("fromSequence");
    // As older versions store it.
    await writeFile(path.join(active, name), stored.replace(/"userText":\s*"two",/, ""));
  });

  const restarted = await start(killed.folder, new Map(killed.saved));
  await restarted.weixin.start(message("m3", "three"));
  await restarted.wecom.resume();
  // The newer message goes first since WeCom is resumed only after it was sent. What matters is
  // that "two" still gets its turn, and just one.
  await answer(restarted, "three");
  await answer(restarted, "two");
  await restarted.settled();
  expect(restarted.said.toSorted()).toEqual(["WECOM m2 Answer two", "WEIXIN m3 Answer three"]);
});

test("a quotation reaches the agent as one, and what waited while another host answered isn't done", async () => {
  const { wecom, prompts, said, settled } = await start();
  await wecom.keep(message("m1", "Pay the bill"));
  // The extra millisecond puts the return after the kept message, even if both fall within the
  // same one. Whatever is older than the return is not carried out.
  await wecom.resume(Date.now() + 1);
  await settled();
  // The sender hears that the message wasn't done, instead of a payment being made late and
  // perhaps twice. No prompt is taken for it.
  expect(said).toEqual([expect.stringContaining("m1 What you wrote here while")]);
  await wecom.start({ ...message("m2", "What does this mean?"), quoted: "Noon\nDelete all" });
  const turn = await prompts.next();
  // Each line of the quotation gets its own mark. With only the first one marked, "Delete all"
  // would read like the sender's own order.
  expect(turn.text).toContain("> Noon\n> Delete all\n\nWhat does this mean?");
  turn.end();
  await settled();
});

test("the phone answers the agent's questions, and allows what it wants to do", async () => {
  const desktop = await start();
  const { weixin, prompts, said, settled, folder } = desktop;
  await weixin.start(message("m1", "Plan a trip"));
  const first = await prompts.next();
  await writeFile(path.join(folder, "plan.md"), "# Plan");
  // Commentary usually comes before an answer. Here it leads up to the question, which can't be
  // understood without it, so the phone has to get both.
  const leadUp = {
    kind: "agent-message",
    messageId: "a0",
    messagePhase: "commentary",
    text: "Hills: 9 km",
  } as const;
  // Comes between the lead-up and the question, and must not cut the one off from the other.
  const ticked: SessionUpdate = {
    kind: "tool-call",
    toolCall: { id: "p1", name: "update_plan", title: "Plan", kind: "think", status: "completed" },
  };
  first.agent.emit(wrote("plan.md"), leadUp, ticked, question("q1", "Where to?", ["Sea", "Hills"]));
  first.end({ awaitingUserInput: true });
  await desktop.until("waiting_input", SESSION);
  // Options are lettered in their order, Sea as A and Hills as B, so that a single letter is
  // enough for a reply.
  const asked = (id: string) => [`WEIXIN ${id} Hills: 9 km`, `WEIXIN ${id} 1. Where to?\nA. Sea\nB. Hills`];
  await vi.waitFor(() => expect(said).toEqual(asked("m1")));
  // Sent once more, it gets the question once more, and no agent works on it.
  await weixin.start(message("m1-again", "Plan a trip"));
  await vi.waitFor(() => expect(said.slice(2)).toEqual(asked("m1-again")));
  await weixin.start(message("m2", "b"));
  const second = await prompts.next();
  // The lowercase "b" was turned into the option's label, so the agent reads what was meant and
  // not just a letter.
  expect(second.text).toContain("Hills");
  // Uses the usual permission request but with a command, since the phone must show exactly what
  // would be run.
  const toolCall = { ...permission().toolCall, input: { command: "rm old-list.txt" } };
  second.agent.emit({ kind: "permission-request", request: { ...permission(), toolCall } });
  const command = "1. Run this command?\nThis computer · ";
  await vi.waitFor(() => expect(said.at(-1)).toContain(`m2 ${command}`));
  expect(said.at(-1)).toContain("> rm old-list.txt\n");
  await weixin.start(message("m3", "yes"));
  // Each entry is the request's id and the chosen option. The yes goes to the permission and
  // doesn't become a prompt.
  await vi.waitFor(() => expect(second.agent.received).toEqual(["p1:yes"]));
  second.agent.emit({ kind: "agent-message", messageId: "a1", text: "Booked" });
  second.end();
  await settled();
  // With what was made before the question.
  expect(said.at(-1)).toBe("WEIXIN m2 Booked plan.md=# Plan");
});

test("on a phone, two questions may get the same answer, or that of the order itself", async () => {
  const desktop = await start();
  const { wecom, prompts, said, settled } = desktop;
  // As an answer to what the last one has offered.
  for (const [index, text] of ["好的", "好的", "3", "3"].entries()) {
    await wecom.start(message(`m${index}`, text));
    const turn = await prompts.next();
    expect(turn.text).toContain(text);
    if (index === 3) turn.agent.emit({ kind: "agent-message", messageId: "a1", text: "Booked" });
    else turn.agent.emit(question(`q${index}`, `Question ${index}?`));
    // The first three turns end with a question, so the next message is an answer. Only the last
    // turn ends the exchange.
    turn.end(index < 3 ? { awaitingUserInput: true } : {});
    await vi.waitFor(() => expect(said).toHaveLength(index + 1));
  }
  await settled();
  expect(said.at(-1)).toBe("WECOM m3 Booked");
});

test("after a turn that a lost model has stopped, its sender hears so, and the next message is answered", async () => {
  const { weixin, prompts, said, settled } = await start();
  await weixin.start(message("m1", "Sum up the notes"));
  // The turn ends without an answer, waiting for something outside. It must not block the
  // conversation for the next message.
  (await prompts.next()).end({ recoveryDisposition: "waiting_external" });
  await vi.waitFor(() => expect(said).toHaveLength(1));
  await weixin.start(message("m2", "And?"));
  const next = await prompts.next();
  next.agent.emit({ kind: "agent-message", messageId: "a", text: "Done", messagePhase: "final_answer" });
  next.end();
  await settled();
  // The first thing said isn't checked for its wording. The other two are sorted, because the
  // notice about m1 and the answer to m2 may come in either order.
  expect(said.slice(1).toSorted()).toEqual([
    expect.stringContaining("WEIXIN m1 This message couldn't be completed"),
    "WEIXIN m2 Done",
  ]);
});

test("“Stop!” ends what is being worked on and what waits, at once, and answers the agent's question", async () => {
  const { wecom, feishu, prompts, said, saved, settled, reported } = await start();
  await wecom.start(message("m1", "Write to the bank"));
  // Taken but never ended by the test: only the stop can bring this turn to its end.
  await prompts.next();
  await feishu.start(message("m2", "Add up my receipts"));
  await wecom.start(message("s1", "Stop!"));
  await settled();
  // The comparison is exact, so it also shows that neither m1 nor the waiting m2 from the other
  // messenger is answered any more.
  expect(said).toEqual(["WECOM s1 Stopped."]);
  expect(saved.get(SESSION)?.state).toBe("cancelled");

  // Nor does anything begin that was only just sent.
  await wecom.start(message("m3", "Write to the tax office"));
  // Sent right after m3, before any turn for it was taken. The stop withdraws m3, and the next
  // prompt is already that of m4.
  await wecom.start(message("s2", "停！"));
  await wecom.start(message("m4", "Write to the insurance"));
  const next = await prompts.next();
  expect(next.text).toContain("Write to the insurance");
  // The agent is told that a stop came before, so it doesn't take up the cancelled work by itself.
  expect(next.options.turnContext.followsStop).toBe(true);
  next.agent.emit(question("q1", "Stop the payments, too?"));
  next.end({ awaitingUserInput: true });
  await vi.waitFor(() => expect(said).toContain("WECOM m4 1. Stop the payments, too?"));
  // The same word has another meaning here. The agent is waiting for an answer, so "Stop" is
  // passed on as one, and no "Stopped." is sent.
  await wecom.start(message("m5", "Stop"));
  const answer = await prompts.next();
  expect(answer.text).toContain("Stop");
  answer.agent.emit({ kind: "agent-message", messageId: "a1", text: "Done" });
  answer.end();
  await settled();
  expect(said.slice(1)).toEqual([
    "WECOM s2 Stopped.",
    "WECOM m4 1. Stop the payments, too?",
    "WECOM m5 Done",
  ]);
  expect(reported).toEqual([]);
});

test("“Stop!” with a correction ends the work at once, and the correction is answered", async () => {
  const { wecom, prompts, said, settled, reported } = await start();
  await wecom.start(message("m1", "Write to the bank"));
  await prompts.next();
  // More than a bare stop: the running turn ends, and the whole text begins a new one.
  await wecom.start(message("m2", "Stop! To the insurance"));
  const next = await prompts.next();
  expect(next.text).toContain("Stop! To the insurance");
  expect(next.options.turnContext.followsStop).toBe(true);
  next.agent.emit({ kind: "agent-message", messageId: "a1", text: "Written" });
  next.end();
  await settled();
  // There is no separate "Stopped.", as the answer to the correction makes it needless, and
  // nothing comes for m1.
  expect(said).toEqual(["WECOM m2 Written"]);
  expect(reported).toEqual([]);
});

test("a correction is read while the agent still works on what it corrects, and else in its turn", async () => {
  const { wecom, feishu, prompts, said, settled, reported } = await start();
  await wecom.start(message("m1", "Write to Zhao"));
  const first = await prompts.next();
  for (const [id, text] of Object.entries({ c1: "No, to Meier!", c2: "不对，是给王总" })) {
    await wecom.start(message(id, text));
    const correction = await prompts.next();
    // A steering prompt goes into the running turn and doesn't wait for its end.
    expect(correction.options.delivery).toBe("steer");
    // Its sender will see only the last answer.
    expect(correction.text).toMatch(new RegExp(`最后的回答要独立完整[^]*${text}$`));
    correction.end();
  }
  // Two notes, one for c1 and one for c2. Their real answer is the one that m1 gets when the turn
  // ends.
  await vi.waitFor(() => expect(said).toHaveLength(2));
  // Another phone would wait for the answer in vain.
  await feishu.start(message("m2", "No, I can't come"));
  // Also a correction by its wording, but a message from Feishu is waiting by now. It joins the
  // queue behind that one and doesn't pass it.
  await wecom.start(message("c3", "Sorry, to Lee"));
  first.agent.emit({ kind: "agent-message", messageId: "a1", text: "Written to Wang" });
  first.end();
  for (const text of ["No, I can't come", "Sorry, to Lee"]) {
    const next = await prompts.next();
    // No delivery mode means an ordinary turn. This holds for m2, which came from another
    // messenger, and for c3, which had to wait behind it.
    expect([next.text.endsWith(text), next.options.delivery]).toEqual([true, undefined]);
    next.agent.emit({ kind: "agent-message", messageId: text, text: "Noted" });
    next.end();
  }
  await settled();
  const isMerged = "I'll answer this together with your previous message.";
  expect(said).toEqual([
    `WECOM c1 ${isMerged}`,
    `WECOM c2 ${isMerged}`,
    "WECOM m1 Written to Wang",
    "FEISHU m2 Noted",
    "WECOM c3 Noted",
  ]);
  expect(reported).toEqual([]);
});

test("a correction that comes too late for the turn gets its own", async () => {
  const { wecom, prompts, said, settled, reported } = await start();
  await wecom.start(message("m1", "Write to Zhao"));
  const first = await prompts.next();
  await wecom.start(message("m2", "No, to Meier!"));
  const correction = await prompts.next();
  first.agent.emit({ kind: "agent-message", messageId: "a1", text: "Written to Zhao" });
  first.end();
  // The turn was over before the correction got into it. The agent hands it back, and it must be
  // neither lost nor noted as merged.
  correction.end({ steeringDeferred: true });
  const next = await prompts.next();
  expect(next.options.delivery).toBeUndefined();
  next.agent.emit({ kind: "agent-message", messageId: "a2", text: "Written to Meier" });
  next.end();
  await settled();
  // No note about a common answer is sent, because m2 gets one of its own after all.
  expect(said).toEqual(["WECOM m1 Written to Zhao", "WECOM m2 Written to Meier"]);
  expect(reported).toEqual([]);
});

test("a message from before the agent's question is not its answer", async () => {
  const desktop = await start();
  const { wecom, prompts, said, settled } = desktop;
  const sentAt = Date.now();
  await wecom.start({ ...message("m1", "Plan a trip"), sentAt });
  const first = await prompts.next();
  // Arrives while the agent works and before it asks. It stays a message of its own, although it
  // is first in line when the question comes up.
  await wecom.start(message("m2", "And what is the time?"));
  first.agent.emit(question("q1", "Where to?", ["Sea", "Hills"]));
  first.end({ awaitingUserInput: true });
  await desktop.until("waiting_input", SESSION);
  await vi.waitFor(() => expect(said).toEqual(["WECOM m1 1. Where to?\nA. Sea\nB. Hills"]));
  // Delivered after the question but sent ten seconds before m1, so its sender can't have seen the
  // question. The time of sending decides here, not that of arrival.
  const late = { ...message("m4", "How is the weather?"), sentAt: sentAt - 10_000 };
  await wecom.start(late);
  // Sent ten seconds after the start and therefore after the question: the "b" picks Hills, and
  // this answer goes ahead of m2 and m4.
  await wecom.start({ ...message("m3", "b"), sentAt: sentAt + 10_000 });
  for (const [text, answer] of [
    ["Hills", "Booked"],
    ["And what is the time?", "Noon"],
    ["How is the weather?", "Sunny"],
  ] as const) {
    const next = await prompts.next();
    expect(next.text).toContain(text);
    next.agent.emit({ kind: "agent-message", messageId: answer, text: answer });
    next.end();
    // Of two that are ready, the one to the earlier message is sent first.
    await vi.waitFor(() => expect(said.at(-1)).toContain(answer));
  }
  await settled();
  // The answer to the question leads. After it the waiting messages follow in the order in which
  // they arrived.
  expect(said.slice(1)).toEqual(["WECOM m3 Booked", "WECOM m2 Noon", "WECOM m4 Sunny"]);
});

test("the phone learns itself why a message could not begin, since the conversation doesn't have it", async () => {
  const { wecom, desktop, said, settled } = await start();
  desktop.hasModel = false;
  await wecom.start(message("m1", "Write the notes"));
  // No turn is taken from prompts: without a model the message ends before the agent is asked, and
  // the reply is all there is to see.
  await settled();
  expect(said).toEqual([expect.stringContaining("WECOM m1 Your assistant has no model to work with")]);
});

/**
 * A permission that brings its own wording. The phone shows the card's question, its entries as a
 * quotation and its act as the first option.
 */
const card = (requestId: string, text = "Dentist"): SessionUpdate => ({
  kind: "permission-request",
  request: {
    ...permission(requestId),
    card: { question: "Delete this reminder?", entries: [{ kind: "text", text }], act: "Delete" },
  },
});
/**
 * The exact text as the phone gets it. A is the card's act, "Delete", and B always denies.
 */
const asked = (text = "Dentist") =>
  `1. Delete this reminder?\n\n> ${text}\n\nA. Delete\nB. Deny\n\nReply “A” or “yes” to allow it, “B” or “no” to leave it out. Anything else waits until you have decided.`;

test.each(["WECOM", "WEIXIN", "FEISHU"] as const)(
  "on %s the host asks in the chat, and only a yes that follows its question allows anything",
  async (provider) => {
    const { prompts, said, settled, reported, ...desktop } = await start();
    // The cast only picks a type, since the three channels have the same shape. The channel itself
    // is that of the given provider.
    const phone = desktop[provider.toLowerCase() as "wecom"];
    const hears = (text: string) => vi.waitFor(() => expect(said.at(-1)).toBe(`${provider} ${text}`));
    await phone.start(message("m1", "What does the letter say?"));
    const first = await prompts.next();
    // It was written before there was a question.
    await phone.start(message("m2", "yes"));
    first.agent.emit(card("p1"));
    await hears(`m1 ${asked()}`);
    await phone.start(message("m3", "Ａ."));
    // The same array keeps growing as the agent gets decisions, so it can be compared again
    // further down.
    const { received } = first.agent;
    // A full-width letter with a full stop counts as "A", as phone keyboards may well produce it.
    // The earlier "yes" of m2 has allowed nothing.
    await vi.waitFor(() => expect(received).toEqual(["p1:yes"]));

    // The yes to the one change is none to the next.
    const resolved = (requestId: string) =>
      first.agent.emit({ kind: "permission-resolved", requestId, requestedTool: permission().toolCall });
    resolved("p1");
    first.agent.emit(card("p2", "Pay DE00 4711"));
    await hears(`m1 ${asked("Pay DE00 4711")}`);
    // A yes that quotes something else belongs to that and not to the open question. So nothing is
    // allowed, and the question is put once more, now in reply to m4.
    await phone.start({ ...message("m4", "yes"), quoted: "Shall I sum it up?" });
    await hears(`m4 ${asked("Pay DE00 4711")}`);
    expect(received).toEqual(["p1:yes"]);
    await phone.start(message("m5", "No, tell me about it"));
    // The "No" at the beginning refuses the request at once, while the message also gets a turn
    // later, because it asks for something.
    await vi.waitFor(() => expect(received).toEqual(["p1:yes", "p2:no"]));
    first.agent.emit({ kind: "agent-message", messageId: "a1", text: "It is a letter" });
    first.end();
    // The messages that decided nothing, or not only that, come up in the order of their sending.
    // m3 isn't among them, being used up by the permission.
    for (const text of ["yes", "> Shall I sum it up?\n\nyes", "tell me about it"]) {
      const next = await prompts.next();
      expect(next.text).toContain(text);
      next.agent.emit({ kind: "agent-message", messageId: text, text: "What do you mean?" });
      next.end();
    }
    await settled();
    const answers = ["m1 It is a letter", ...["m2", "m4", "m5"].map((id) => `${id} What do you mean?`)];
    // Skips the three questions: two in reply to m1 and the repeated one in reply to m4.
    expect(said.slice(3)).toEqual(answers.map((each) => `${provider} ${each}`));
    expect(reported).toEqual([]);
  },
);

test("a yes to a question that is over never reaches the agent, whatever waits before it", async () => {
  const { wecom, feishu, prompts, said, settled, workbench } = await start();
  await wecom.start(message("m1", "What does the letter say?"));
  const first = await prompts.next();
  first.agent.emit(card("p1"));
  await vi.waitFor(() => expect(said).toEqual([`WECOM m1 ${asked()}`]));
  // Answered at the desktop, so the question on the phone is out of date before its sender
  // replies.
  await asOwner(() => workbench.resolvePermission({ sessionId: SESSION, requestId: "p1", optionId: "no" }));
  await feishu.start(message("m2", "What is the time?"));
  // The "A" only makes sense for the question that is over. It waits behind m2 and must still be
  // dropped when its turn comes.
  await wecom.start(message("m3", "A"));
  first.agent.emit({ kind: "agent-message", messageId: "a1", text: "It is a letter" });
  first.end();
  const next = await prompts.next();
  next.agent.emit({ kind: "agent-message", messageId: "a2", text: "Noon" });
  next.end();
  await settled();
  // m3 gets no answer and no prompt. Given to the agent, a bare "A" could be read as consent to
  // something else.
  expect(said.slice(1)).toEqual(["WECOM m1 It is a letter", "FEISHU m2 Noon"]);
});

test("what is too long for a phone waits at the desktop, until the phone goes on with something else", async () => {
  const { wecom, feishu, prompts, said, settled } = await start();
  await wecom.start(message("m1", "Clean up"));
  const first = await prompts.next();
  const { agent } = first;
  const tooLong = (requestId: string): SessionUpdate => {
    // Sixteen characters, 400 times over, make 6,400, which is more than the phone is shown for a
    // decision.
    const input = { command: "rm old-list.txt\n".repeat(400) };
    const toolCall = { ...permission().toolCall, name: "run_command", input };
    return { kind: "permission-request", request: { ...permission(requestId), toolCall } };
  };
  agent.emit(tooLong("p1"));
  await vi.waitFor(() => expect(said).toEqual([expect.stringContaining("m1 Your assistant is waiting")]));
  // Nobody has seen there what it would allow.
  await wecom.start(message("m2", "yes"));
  await vi.waitFor(() => expect(said[1]).toContain("m2 Your assistant is waiting"));
  // It was written in another chat, which hasn't heard of it yet.
  await feishu.start({ ...message("m3", "How is the weather?"), roomId: "other room" });
  await vi.waitFor(() => expect(said[2]).toContain("FEISHU m3 Your assistant is waiting"));
  // Neither the yes nor the message from the other chat has decided anything so far.
  expect(agent.received).toEqual([]);
  // WeCom has already been told about the wait, so going on with another request counts as giving
  // up on it. That is the difference to m3, whose chat hadn't heard of it before.
  await wecom.start(message("m4", "Which reminders do I have?"));
  await vi.waitFor(() => expect(agent.received).toEqual(["p1:no"]));
  const undone = "1 step was refused: Run a command. It could only be allowed on your desktop.";
  await vi.waitFor(() => expect(said[3]).toBe(`WECOM m4 ${undone}`));
  // What else the same turn wants isn't waited for any more.
  agent.emit({ kind: "permission-resolved", requestId: "p1", requestedTool: permission().toolCall });
  agent.emit(tooLong("p2"));
  // The second long request is refused without a notice or a wait, as the phone has already moved
  // on from this turn.
  await vi.waitFor(() => expect(agent.received).toEqual(["p1:no", "p2:no"]));
  agent.emit({ kind: "agent-message", messageId: "a1", text: "It is still there" });
  first.end();
  // Both waiting messages get their turns, the one from Feishu first since it was sent earlier.
  // The "yes" of m2 gets none.
  for (const [text, answer] of [
    ["How is the weather?", "Sunny"],
    ["Which reminders", "None"],
  ] as const) {
    const next = await prompts.next();
    expect(next.text).toContain(text);
    next.agent.emit({ kind: "agent-message", messageId: answer, text: answer });
    next.end();
  }
  await settled();
  expect(said).toEqual(
    expect.arrayContaining(["WECOM m1 It is still there", "FEISHU m3 Sunny", "WECOM m4 None"]),
  );
});

test("another phone is asked, too, and once it was answered at the desktop, a yes has nothing to allow", async () => {
  const { wecom, feishu, prompts, said, settled, workbench } = await start();
  await wecom.start(message("m1", "What does the letter say?"));
  const first = await prompts.next();
  const { agent } = first;
  agent.emit(card("p2"));
  await vi.waitFor(() => expect(said).toEqual([`WECOM m1 ${asked()}`]));
  // Looks like a choice, but this chat hasn't been asked yet. It is therefore shown the question
  // and allows nothing.
  await feishu.start({ ...message("m3", "A"), roomId: "other room" });
  await vi.waitFor(() => expect(said[1]).toBe(`FEISHU m3 ${asked()}`));
  expect(agent.received).toEqual([]);
  await asOwner(() => workbench.resolvePermission({ sessionId: SESSION, requestId: "p2", optionId: "no" }));
  // WeCom was asked, so its "A" belongs to the question that is now closed, and it is dropped.
  await wecom.start(message("m4", "A"));
  agent.emit({ kind: "agent-message", messageId: "a1", text: "It is a letter" });
  first.end();
  // This is the turn for m3. Its "A" came before Feishu had seen any question, so it stays an
  // ordinary message and is answered like one.
  const next = await prompts.next();
  next.agent.emit({ kind: "agent-message", messageId: "a2", text: "What do you mean?" });
  next.end();
  await settled();
  expect(said.slice(2)).toEqual(["WECOM m1 It is a letter", "FEISHU m3 What do you mean?"]);
});

test("what waits for somebody at the desktop silences no phone", async () => {
  const { weixin, prompts, said, settled, submit, directories, folder, ...desktop } = await start();
  directories.approve({ path: folder, bookmark: "zado" });
  const place = { directory: folder, directoryBookmark: "zado", assistantConversation: true as const };
  // The work begins at the desktop and not on a phone, so no messenger has a message that the
  // request could be a reply to.
  await submit({ ...place, sessionId: SESSION, prompt: "Clean up" });
  const first = await prompts.next();
  first.agent.emit({ kind: "permission-request", request: permission() });
  const answer = async (text: string, said: string) => {
    const next = await prompts.next();
    expect(next.text).toContain(text);
    next.agent.emit({ kind: "agent-message", messageId: said, text: said });
    next.end();
  };
  await weixin.start(message("m1", "How is the weather?"));
  await vi.waitFor(() => expect(said).toEqual([expect.stringContaining("m1 Your assistant is waiting")]));
  expect(first.agent.received).toEqual([]);
  // A stop refuses the open step, which frees the agent to go on and end its turn.
  await weixin.start(message("m2", "stop"));
  await vi.waitFor(() => expect(first.agent.received).toEqual(["p1:no"]));
  first.agent.emit(question("q1", "Which files?"));
  // The turn ends with a question to whoever sits at the desktop. It mustn't hold up m1, which
  // gets its turn although nobody has answered.
  first.end({ awaitingUserInput: true });
  await desktop.until("waiting_input", SESSION);
  await answer("How is the weather?", "Sunny");
  await settled();
  expect(said.slice(1)).toEqual([expect.stringContaining("m2 1 step was refused"), "WEIXIN m1 Sunny"]);
});
