/**
 * `npm run node -- tests/torture/questions.ts [KILLS] [SEED]`: two people in a room and three phones ask agents, while
 * their desktops are quit and killed in the middle of the answers, and colleagues name and link other agents. Each
 * question must be answered once, in its place, by the agent that it asked, which gets the file that it refers to.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type {
  AssistantChannelProvider,
  AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { GroupChatSendResult, ListedRoom, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { DELEGATION_BACKGROUND_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
  type ChatRequest,
} from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { exampleMessengers } from "../../platform/control-plane/assistantChannels/services.ts";
import { controlPlaneModule } from "../../platform/control-plane/module.ts";
import { provide } from "../../platform/control-plane/services.ts";
import { startMessengers } from "../../platform/messengers/server.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { createAgent } from "../support/agents.ts";
import { startSignedInApplication, type SignedInApplication } from "../support/signedInApplication.ts";
import { connectProvider, until } from "../support/workbench.ts";

/**
 * An answer takes up to 3 s after its first words, so a pause of up to 6 s lets kills fall before,
 * during and after answers.
 */
const MAX_PAUSE_MS = 6000;

const [kills = 10, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

/** Says which question it answers, who does, and which file the question refers to. */
function answerTo({ messages }: ChatRequest): string {
  // The instructions of the two agents, "[Writer]" and "[Notes]", are looked for in the first
  // message; they tell who is answering.
  const system = messages[0]?.content ?? "";
  const prompt = messages.findLast(({ role }) => role === "user")?.content ?? "";
  // Only what stands before the marker is searched for the question; without a marker that is the
  // whole prompt.
  const [task = ""] = prompt.split(DELEGATION_BACKGROUND_MARKER);
  // The prompt may repeat earlier questions. From "Question 3 … Question 7" the last one,
  // "Question 7", is taken.
  const question = task.match(/Question \d+/g)?.at(-1) ?? "no question";
  const name = /\[(Writer|Notes)\]/.exec(system)?.[1] ?? "nobody";
  // The file counts only if the line after "refers to" lists it and the question follows after one
  // blank line. The word boundary keeps "Question 1" from matching in "Question 12".
  const quoted = new RegExp(`refers to.*\\n.*"files":\\["([^"]+)"\\]\\}\\n\\n.*${question}\\b`).exec(prompt);
  const file = quoted?.[1] ?? "no file";
  return `${name} answers ${question}. About ${file}.`;
}

using provider = await startScriptedProvider((chat) => async (response) => {
  // A request that explicitly asks for no stream is refused, so answers exist only as streams,
  // which a kill can interrupt.
  if (chat.stream === false) return response.writeHead(503).end();
  const answer = answerTo(chat);
  response.writeHead(200, streamHeaders);
  // Nine characters go out at once, such as "Writer an", and the rest up to 3 s later. A desktop
  // that ends in between holds half an answer.
  response.write(words(answer.slice(0, 9)));
  await delay(below(3000));
  response.end(words(answer.slice(9)) + END_OF_ANSWER);
});

// In this order, the desktops end first.
await using servers = new AsyncDisposableStack();
const phone = await startMessengers();
servers.defer(() => phone.close());
/**
 * Whatever is requested, the reply is the address of the simulated phones. The desktops are given
 * this server's address in their environment.
 */
const addresses = createServer((_request, response) =>
  response.end(JSON.stringify({ origin: phone.origin })),
);
// The system picks the port, so it can be read only after listening has begun.
await once(addresses.listen(0, "127.0.0.1"), "listening");
servers.defer(() => {
  // Closing alone would wait for connections that are still in use.
  addresses.closeAllConnections();
  addresses.close();
});
const { port } = addresses.address() as AddressInfo;
const options = {
  locale: "en-US",
  environment: { CORVANE_MESSENGERS_URL: `http://127.0.0.1:${port}` },
} as const;
const origin = Promise.resolve(phone.origin);
await using ann = await startSignedInApplication({
  ...options,
  modules: [
    controlPlaneModule({ name: "phone", provides: [provide(exampleMessengers, () => ({ origin }))] }),
  ],
});
const { plane, workspace } = ann;
await connectProvider(ann, provider);
// Ben works in Ann's workspace on the control plane that she started, so he is declared after her
// and thereby ends before her.
await using ben = await startSignedInApplication({
  ...options,
  email: "ben@example.com",
  colleagueOf: { plane, workspace, name: "Ben Low" },
});

const agents = {
  Writer: await createAgent(ann, "Writer", { instructions: "[Writer]" }),
  Notes: await createAgent(ann, "Notes", { instructions: "[Notes]" }),
};
const { id: roomId } = await ann.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
  title: "Release",
  description: "",
  visibility: "PRIVATE",
  participants: [
    { id: ben.actorId, type: "MEMBER" },
    { id: agents.Writer, type: "AGENT" },
    { id: agents.Notes, type: "AGENT" },
  ],
});

/**
 * Plays both sides: the desktop shows a code, the phone scans it, and the bot that results is sent
 * the binding code. The last step polls, because the desktop moves on only when its authorization
 * is refreshed. Returns the bot's id.
 */
async function connect(channel: AssistantChannelProvider): Promise<string> {
  await ann.invoke("assistantChannels.beginAuthorization", workspace.id, channel);
  const scan = await until(`${channel} shows a code`, () =>
    phone.store.scans.values().find(({ state }) => state === "waiting"),
  );
  phone.scan(scan.code);
  const bot = await until(`${channel} has a bot`, () => scan.bot);
  await until(`${channel} is connected`, async () => {
    const shown = await ann.invoke<AssistantChannelSnapshot>(
      "assistantChannels.snapshot",
      workspace.id,
      channel,
    );
    const { state, bindingCode } = shown;
    if (shown.authorization)
      await ann.invoke("assistantChannels.refreshAuthorization", workspace.id, channel);
    // Until the channel is connected, each poll that still shows a code writes it again.
    if (bindingCode !== undefined) phone.write(bot.id, bindingCode);
    return state === "CONNECTED";
  });
  return bot.id;
}
const bots: string[] = [];
// One after the other, because connect takes the first waiting scan without looking at its
// channel.
for (const channel of ["WEIXIN", "WECOM", "FEISHU"] as const) bots.push(await connect(channel));

/**
 * Shared by the room and the phones, so a number belongs to one question and can be found by its
 * text.
 */
let count = 0;
const asked = new Map<
  string,
  { readonly name: string; readonly agentId: string; readonly file: string; readonly sourceId: string }
>();
const askedByPhone = new Map<string, string>();

/** As the composer's outbox does. */
async function send(app: SignedInApplication, text: string, replyTo?: string, file?: string) {
  const files = file === undefined ? [] : [{ fileName: file, mediaType: "text/plain", bytes: [104, 105] }];
  // Chosen once, outside the loop: a repeated attempt carries the same id, by which a message that
  // did arrive can be told from a new one.
  const clientMessageId = crypto.randomUUID();
  for (;;) {
    try {
      // The bytes go to the page as plain numbers and become a Uint8Array there, just before the
      // call.
      const sent = await app.page.evaluate(
        ([workspaceId, room, content, quoted, attachments, id]) =>
          corvaneDesktop.groupChats.sendMessage(
            workspaceId,
            room,
            content,
            quoted,
            (attachments as typeof files).map((each) => ({ ...each, bytes: new Uint8Array(each.bytes) })),
            id,
          ) as Promise<GroupChatSendResult>,
        [workspace.id, roomId, text, replyTo, files, clientMessageId] as const,
      );
      return sent.message?.id ?? "";
    } catch (failure) {
      console.log(`  again: ${String(failure).split("\n")[0]}`);
      await delay(500);
    }
  }
}

/**
 * A colleague first posts a message that links others, and then the question mentions the agent
 * that has to answer. What that answer must say is recorded once the question has been accepted.
 */
async function askInRoom(app: SignedInApplication): Promise<void> {
  const colleague = app === ann ? ben : ann;
  // Counted before the first await, so two calls that run side by side still get different
  // numbers.
  const question = `Question ${++count}`;
  const name = below(2) ? "Writer" : "Notes";
  const other = name === "Writer" ? "Notes" : "Writer";
  const file = below(2) ? `file-${count}.txt` : undefined;
  // A link to the other agent, its plain name, and a link to an id that no agent has. None of
  // these may draw the question away from the agent it mentions.
  const noise = `[see](mention://agent/${agents[other]}) @${other} [x](mention://agent/${crypto.randomUUID()})`;
  const quoted = await send(colleague, `About ${noise}`, undefined, file);
  const text = `${mentionToken({ id: agents[name], name, type: "AGENT" })} ${question}`;
  // The colleague's message is quoted only if it has a file. Question 3 to Writer then expects
  // "About file-3.txt." and otherwise "About no file."
  const sourceId = await send(app, text, file && quoted);
  asked.set(question, { name, agentId: agents[name], file: file ?? "no file", sourceId });
}

function askByPhone(): void {
  const question = `Question ${++count}`;
  const botId = bots[below(bots.length)] ?? "";
  askedByPhone.set(question, botId);
  phone.write(botId, question);
}

// A round asks three questions in the room and two by phone, so 10 kills make 30 and at least 20.
for (let kill = 0; kill < kills; kill++) {
  await Promise.all([askInRoom(ann), askInRoom(ben)]);
  askByPhone();
  await askInRoom(ann);
  askByPhone();
  await delay(below(MAX_PAUSE_MS));
  // Only a draw of 0 out of four picks Ben; the other three pick Ann, whose desktop has the phone
  // channels.
  const app = below(4) ? ann : ben;
  const signal = below(2) ? "SIGKILL" : "SIGTERM";
  console.log(`${kill + 1}: ${signal} for ${app === ann ? "Ann" : "Ben"} after ${count} questions`);
  await app.quit(signal);
  // Asked while the desktop is down, so it has to be picked up after the restart.
  if (below(2)) askByPhone();
  await app.restart();
}

/**
 * Reads backwards from the newest page. Older pages are put in front, which leaves the messages in
 * their order, and a page without a next one ends the loop.
 */
const readRoom = async (): Promise<RoomMessage[]> => {
  const found: RoomMessage[] = [];
  for (let before: number | "" = ""; ;) {
    const page = await ann.client.getGroupChatV1(
      workspace.tenantId,
      workspace.id,
      roomId,
      before,
      "",
      "",
      "",
      ann.accessToken(),
    );
    found.unshift(...page.messages);
    if (!page.next) return found;
    before = page.next.beforeSequence;
  }
};
const phoneAnswers = () =>
  phone.store.state.messages.filter(({ isFromBot, text }) => isFromBot && text.includes("answers Question"));
const roomAnswers = async () => (await readRoom()).filter(({ senderType }) => senderType === "AGENT");
// Running out of time is only printed, so that the details below still appear before an assertion
// ends the program.
await until("everything is answered", async () => {
  const [inRoom, onPhones] = [(await roomAnswers()).length, phoneAnswers().length];
  console.log(`${inRoom} of ${asked.size} and ${onPhones} of ${askedByPhone.size} answers`);
  await delay(2000);
  return inRoom >= asked.size && onPhones >= askedByPhone.size;
}).catch((failure: unknown) => console.log(String(failure)));
for (const app of [ann, ben]) {
  const log = path.join(app.instance.userData, "diagnostics", "application.jsonl");
  for (const line of readFileSync(log, "utf8").split("\n"))
    if (line.includes("MESSAGE_WORKBENCH_"))
      console.log(app === ann ? "Ann's" : "Ben's", line.slice(0, 1000));
}
// Leaves time for a second answer to arrive, which the final comparison would then find.
await delay(5000);
const answeredIds = new Set((await roomAnswers()).map(({ replyTo }) => replyTo));
const sourceIds = new Set([...asked.values()].map(({ sourceId }) => sourceId));
const left = (await readRoom()).filter(({ id }) => !answeredIds.has(id) && sourceIds.has(id));
for (const { id, content, senderId } of left) {
  // The execution is asked for on the desktop of the person who sent the question.
  const asker = senderId === ann.actorId ? ann : ben;
  const command = { action: "show", sourceMessageId: id };
  const { execution } = await asker.invoke<{ execution: object }>(
    "groupChats.execution",
    workspace.id,
    roomId,
    command,
  );
  console.log(content, JSON.stringify(execution).slice(-1500));
}
const answered = (await roomAnswers()).map(({ senderId, replyTo, content }) => ({
  senderId,
  replyTo,
  content,
}));
// Answers are matched by place or by text, so one in the wrong place or from the wrong agent is
// found too and differs from the single expected entry. The full stop tells "Question 1." from
// "Question 12.".
for (const [question, { name, agentId, file, sourceId }] of asked)
  assert.deepEqual(
    answered.filter(({ content, replyTo }) => replyTo === sourceId || content.includes(`${question}.`)),
    [{ senderId: agentId, replyTo: sourceId, content: `${name} answers ${question}. About ${file}.` }],
  );
// Prints what the bots did say for all unanswered questions first, as the assertions below stop at
// the first one.
for (const [question, botId] of askedByPhone)
  if (!phoneAnswers().some(({ text }) => text.includes(`${question}.`)))
    console.log(
      question,
      phone.store.state.messages.flatMap((each) => (each.botId === botId ? each.text : [])),
    );
// An answer adds the bot it came from. Two answers give two entries and one through another bot
// gives a different id, so both fail.
for (const [question, botId] of askedByPhone)
  assert.deepEqual(
    phoneAnswers().flatMap((each) => (each.text.includes(`${question}.`) ? each.botId : [])),
    [botId],
    `${question}: ${JSON.stringify(phone.store.state.messages.filter((each) => each.botId === botId))}`,
  );
console.log(`${asked.size} questions in the room and ${askedByPhone.size} from phones have one answer each`);
