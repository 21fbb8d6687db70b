/** How much later a turn starts when its text comes from a phone instead of the workbench. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { messageWorkbenchFiles } from "../src/host/groupChats/work/journals.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { ChannelWorkbench } from "../src/main/messageWorkbench/channels/channelWorkbench.ts";
import { protectWorkbench } from "../src/main/workbench/access/protectWorkbench.ts";
import { DesktopWorkbench } from "../src/main/workbench/desktopWorkbench.ts";
import { createFakeRuntime } from "../src/main/workbench/testing/fakeRuntime.ts";
import { asOwner, owner, place } from "../src/main/workbench/testing/workbench.ts";
import { conversation, messages } from "../src/shared/testing/conversations.ts";
import { median, report } from "./report.ts";

const ROUNDS = 30;

const root = await mkdtemp(path.join(tmpdir(), "corvane-"));
const store = new SqliteJsonlWorkbenchSessionStore(root);
/**
 * Prompts from both ways arrive in this one queue, so a round has to take and end its own prompt
 * before the next begins.
 */
const { cli, prompts } = createFakeRuntime();
const directories = {
  authorizeDirectory: async (directory: string) => directory,
  approve() {},
  async forgetProject() {},
};
const workbench = new DesktopWorkbench(cli, directories, store);
const identity = async () =>
  ({
    authenticated: true,
    ...owner,
    currentWorkspaceId: owner.workspaceId,
    workspaces: [{ id: owner.workspaceId, tenantId: owner.tenantId }],
    loginSessionId: "login",
  }) as never;
/**
 * One conversation for each way, both stored with the same history. Neither grows through the
 * rounds of the other, so they stay comparable.
 */
const [typed, written] = ["e884a8a6-71a4-4c54-969e-7636e33fcd89", "0a8a2a53-2fd0-4a7c-8d53-2f6a1bd2b1f0"];
for (const id of [typed, written])
  await store.save(conversation({ id, ownerScope: owner, state: "completed", history: messages(1, 200) }));

/**
 * Both collect windows are 0, so that no intended wait for further messages enters the measured
 * time. Whatever the phone sends continues the conversation stored under the id in written.
 */
const channels = new ChannelWorkbench({
  host: protectWorkbench(workbench, identity),
  directories,
  files: messageWorkbenchFiles(path.join(root, "messages")),
  isCurrent: async () => true,
  resolveModel: async () => ({ provider: "OPENAI", model: "gpt" }),
  report: (code, failure) => console.error(code, failure),
  conversation: async () => ({ sessionId: written, directory: { path: place.directory, bookmark: "" } }),
  locale: async () => "en-US",
  collectWindowMs: { text: 0, attachment: 0 },
});
/**
 * The update callback below looks this variable up when it is called, so it resolves the promise
 * of the current round. Further updates in the same round change nothing.
 */
let answered = Promise.withResolvers<void>();
const channel = channels.channel("WECOM");
channel.connect({
  download: () => Promise.reject(new Error("no files")),
  upload: () => Promise.reject(new Error("no files")),
  update: async () => answered.resolve(),
});

async function fromPhone(round: number): Promise<number> {
  // Has to be replaced before the message goes in. The promise of the round before is already
  // resolved, and waiting for it would end this round too early.
  answered = Promise.withResolvers();
  const message = {
    sourceMessageId: `m${round}`,
    roomId: "room",
    text: "Go on",
    files: [],
    replyContext: "",
  };
  // The clock covers keeping the message as well as starting the turn, and stops once the runtime
  // has received the prompt. The answer is not part of it.
  const start = performance.now();
  await channel.keep(owner, message);
  await channel.start(owner, message);
  const prompt = await prompts.next();
  const duration = performance.now() - start;
  prompt.agent.emit({ kind: "agent-message", messageId: `a${round}`, text: "Done" });
  prompt.end();
  // Waits until the answer has reached the channel, so that this work does not run into the next
  // measurement.
  await answered.promise;
  return duration;
}

async function fromWorkbench(): Promise<number> {
  const start = performance.now();
  // Kept as a promise, because the start of the turn shows in the prompt queue and the prompt
  // still has to be ended. It is awaited after that, so a failure still surfaces.
  const created = asOwner(() =>
    workbench.createSession({ ...place, resumeSessionId: typed, prompt: "Go on", userText: "Go on" }),
  );
  const prompt = await prompts.next();
  const duration = performance.now() - start;
  prompt.end();
  await created;
  // Writes out what the turn left behind; otherwise that would slow the phone round that follows.
  await workbench.flushSessionPersistence();
  return duration;
}

// The pauses between messages keep no process running.
const running = setInterval(() => undefined, 1000);
const durations = { phone: [] as number[], workbench: [] as number[] };
// The two ways alternate, so that a slow spell of the machine touches both. The round number also
// keeps the phone's message ids distinct: m0, m1 and so on.
for (let round = 0; round < ROUNDS; round += 1) {
  durations.workbench.push(await fromWorkbench());
  durations.phone.push(await fromPhone(round));
}
report(
  "a phone's message until its turn starts",
  median(durations.phone),
  "ms",
  median(durations.workbench) * 2,
);

// The timer would keep the process alive. The rest is taken down from the channels inwards, and
// the folder goes last because the store and the journals live in it.
clearInterval(running);
channels.dispose();
await workbench.prepareForQuit();
await store.close();
await rm(root, { recursive: true });
