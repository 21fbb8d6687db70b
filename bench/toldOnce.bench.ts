/** What agents are told over a conversation, in tokens that reach their models: each thing should be told once. */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { MessageExecutionView } from "../src/shared/groupChats/executions.ts";
import { createAgent } from "../tests/support/agents.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "../tests/support/workbench.ts";
import { report } from "./report.ts";

const QUESTIONS = 20;
/**
 * A fixed divisor stands in for a tokenizer, so the figures are estimates that can be compared
 * between runs: 3,500 bytes of requests count as 1,000 tokens.
 */
const BYTES_PER_TOKEN = 3.5;

/**
 * The provider's callback reads this at each request, so it must be set before a measurement and
 * holds until it is set again.
 */
let answerLength = 0;
let answers = 0;
/**
 * The sentence has 44 characters but is repeated once per 40 asked for, so the text is a little
 * too long before it is cut: for 800, 20 repeats give 880. That surplus needs lengths that are
 * multiples of 40, or close to them.
 */
const lettersOf = (opening: string, length: number) =>
  `${opening} ${"All of this is new and stands nowhere else. ".repeat(length / 40)}`.slice(0, length);

// The counter runs on through all measurements, so no two answers open alike.
using provider = await startScriptedProvider(() => lettersOf(`Answer ${(answers += 1)}.`, answerLength));
await using app = await startSignedInApplication();
await connectProvider(app, provider);
const { id: workspaceId } = app.workspace;

/** The tokens of all requests that the work has caused. */
async function tokensOf(work: () => Promise<unknown>, questions = QUESTIONS): Promise<number> {
  // The provider keeps the requests of the whole run, so the position before the work separates
  // its requests from those of earlier measurements.
  const before = provider.requests.length;
  await work();
  const requests = provider.requests.slice(before);
  // Unasked questions would make the sum smaller and the result look better. More requests than
  // questions are fine, and they are counted too.
  if (requests.length < questions) throw new Error("The agent has not answered each question.");
  // Requests are summed whole, so whatever a later request repeats from an earlier one counts
  // again. Bytes are those of UTF-8, not the string's length.
  return (
    requests.reduce((sum, request) => sum + Buffer.byteLength(JSON.stringify(request)), 0) / BYTES_PER_TOKEN
  );
}

async function askInRoom(kind: "DIRECT" | "GROUP", messagesBefore: number) {
  const agent = {
    id: await createAgent(app, `Writer ${kind}`),
    name: `Writer ${kind}`,
    type: "AGENT",
  } as const;
  const { id: roomId } = await app.invoke<ListedRoom>("groupChats.createRoom", workspaceId, {
    title: "Release",
    description: "",
    visibility: "PRIVATE",
    kind,
    participants: [{ id: agent.id, type: "AGENT" }],
  });
  const say = (text: string) => app.invoke("groupChats.sendMessage", workspaceId, roomId, text);
  // Counts the completed executions of the whole room, not those of the latest question.
  const finished = async () =>
    (
      await app.invoke<{ executions: MessageExecutionView[] }>("groupChats.execution", workspaceId, roomId, {
        action: "list",
      })
    ).executions.filter(({ state }) => state === "completed").length;
  for (let question = 1; question <= QUESTIONS; question += 1) {
    // With two messages before each question, 40 messages of 400 characters have gathered by the
    // last one. With none, the loop is skipped.
    for (let message = 1; message <= messagesBefore; message += 1)
      await say(lettersOf(`Message ${message} before question ${question}.`, 400));
    // In a group the question has to mention the agent. The messages before it mention nobody.
    await say(`${kind === "GROUP" ? `${mentionToken(agent)} ` : ""}What follows from point ${question}?`);
    // The count must equal the question's number, so a question has to bring exactly one completed
    // execution and the messages before it none. Waiting here also keeps the next question from
    // overtaking the answer.
    await until("the agent has answered", async () => (await finished()) === question);
  }
}

async function askInWorkbench() {
  const agent = { id: await createAgent(app, "Analyst"), name: "Analyst", type: "AGENT" } as const;
  const { run, untilState } = await openWorkbenchFolder(app);
  // Undefined for the first question, which therefore starts a new session. The later ones
  // continue it, so that the conversation grows.
  let resumeSessionId: string | undefined;
  for (let question = 1; question <= QUESTIONS; question += 1) {
    const text = `${mentionToken(agent)} What follows from point ${question}?`;
    const { id } = await run(text, resumeSessionId === undefined ? {} : { resumeSessionId });
    // The id is kept for the next question in the same expression that waits for this one to end.
    await untilState((resumeSessionId = id), "completed");
  }
}

async function greetInWorkbench() {
  const { run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Hello");
  await untilState(id, "completed");
}

async function talkInWorkbench() {
  const { run, untilState } = await openWorkbenchFolder(app);
  let resumeSessionId: string | undefined;
  // The same loop as with the analyst, but without a mention, so the questions go to whoever
  // answers in the workbench by default.
  for (let question = 1; question <= QUESTIONS; question += 1) {
    const { id } = await run(
      `What else is new in the offer, point ${question}?`,
      resumeSessionId === undefined ? {} : { resumeSessionId },
    );
    await untilState((resumeSessionId = id), "completed");
  }
}

// Holds for the four measurements up to the next assignment. They run strictly one after another,
// because they share the provider's list of requests.
answerLength = 800;
// All that an agent is told before it knows what it is about: system prompt, tools and skills.
report("“Hello” in a new conversation", await tokensOf(greetInWorkbench, 1), "tokens", 4_800);
report("20 questions about one thing", await tokensOf(talkInWorkbench), "tokens", 165_000);
report(
  "20 questions in a chat with an agent",
  await tokensOf(() => askInRoom("DIRECT", 0)),
  "tokens",
  150_000,
);
report(
  "20 questions in a room, two messages before each",
  await tokensOf(() => askInRoom("GROUP", 2)),
  "tokens",
  250_000,
);
// Longer answers for the last measurement alone. Set any earlier, this would raise the sums above
// as well.
answerLength = 3000;
report("20 questions to an agent in the workbench", await tokensOf(askInWorkbench), "tokens", 270_000);
await app.quit();
