/**
 * Talks with an agent that works in a folder, over the application's own workbench and agent runtime:
 *
 *   npm run node -- tests/tools/chat.ts FOLDER
 *
 * It uses the login of the development build; where there is none, it has data and a control plane of its
 * own. What is written while the agent works goes into its turn. Ctrl+C stops the turn, and a second one
 * ends the program. /new begins another conversation, /list shows them all, /switch 2 goes to
 * the second, /quit ends. Conversations go on where they were left, also in the next run.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { realpath } from "node:fs/promises";
import { createInterface } from "node:readline";
import { bindWorkbenchAccess, runWithWorkbenchAccess } from "../../src/main/identity/ownerAccess.ts";
import { actionCardText } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { AgentPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { openChatHost } from "./chat/chatHost.ts";
import { Conversation } from "./chat/conversation.ts";
import { Screen } from "./chat/screen.ts";

const directory = await realpath(process.argv[2] ?? "").catch(() => undefined);
if (directory === undefined) {
  console.error("Name the folder that the agent is to work in");
  process.exit(2);
}
const host = await openChatHost(directory);
const earlier: StoredWorkbenchSession[] = [];
for (const summary of await host.workbench.listSessions(host.access.owner.workspaceId)) {
  if (summary.directory === directory) earlier.push(await host.workbench.getSession(summary.id));
}
const screen = new Screen();
const terminal = createInterface({ input: process.stdin, output: process.stdout, prompt: "> " });

interface Question extends AgentPermissionRequest {
  readonly conversation: Conversation;
}

const conversations: Conversation[] = [];
let questions: readonly Question[] = [];
const turns = new Set<Promise<void>>();
let current: Conversation;
let isInterrupted = false;
let isClosed = false;

function add(stored?: StoredWorkbenchSession): Conversation {
  const conversation = new Conversation(host, stored, (update) => {
    if (update.kind === "permission-request") ask({ ...update.request, conversation });
    else if (update.kind === "permission-resolved")
      withdraw(({ requestId }) => requestId === update.requestId);
    else if (conversation === current) screen.show(update);
  });
  conversations.push(conversation);
  return conversation;
}

/** A turn may end after the last line was read. */
function invite(): void {
  if (!isClosed) terminal.prompt();
}

function titleOf({ stored }: Conversation): string {
  const first = stored?.history.find((entry) => entry.kind === "user-message");
  return first?.text.slice(0, 60) ?? "(new)";
}

function showQuestion(): void {
  const [question] = questions;
  if (!question) return;
  const { conversation, toolCall, card, options } = question;
  if (conversation !== current) screen.quiet(`In “${titleOf(conversation)}”:`);
  screen.line(`? ${card ? actionCardText(card) : toolCall.title}`);
  options.forEach(({ name }, index) => screen.line(`  ${index + 1}  ${name}`));
}

function ask(question: Question): void {
  // Nobody is there any more to answer.
  if (isClosed) return void question.conversation.stop().catch(complain);
  questions = [...questions, question];
  if (questions.length === 1) showQuestion();
}

function withdraw(isOver: (question: Question) => boolean): void {
  const [shown] = questions;
  questions = questions.filter((question) => !isOver(question));
  if (questions[0] !== shown) showQuestion();
}

async function decide({ conversation, requestId, options }: Question, answer: string): Promise<void> {
  const option = options[Number(answer) - 1];
  if (option) await conversation.decide(requestId, option.id);
  else screen.line(`Choose 1 to ${options.length}`);
}

function switchTo(conversation: Conversation): void {
  current = conversation;
  screen.quiet(`— ${titleOf(conversation)}${conversation.isWorking ? " (at work)" : ""}`);
  for (const entry of conversation.stored?.history.slice(-6) ?? []) {
    if (entry.kind === "user-message") screen.line(`> ${entry.text}`);
    else if (entry.kind === "agent-message") screen.line(entry.text);
  }
}

const complain = (failure: Error): void => screen.line(`! ${failure.message}`);

async function say(conversation: Conversation, text: string): Promise<void> {
  await conversation.say(text).catch(complain);
  // A turn that has ended asks nothing any more.
  if (!conversation.isWorking) withdraw((question) => question.conversation === conversation);
  if (conversation !== current) screen.quiet(`“${titleOf(conversation)}” has ended its turn`);
  else if (!conversation.isWorking) screen.line();
  if (!conversation.isWorking) invite();
}

const commands: Record<string, (argument: string) => unknown> = {
  new: () => switchTo(add()),
  list: () =>
    conversations.forEach((conversation, index) =>
      screen.line(`${conversation === current ? "*" : " "} ${index + 1}  ${titleOf(conversation)}`),
    ),
  switch: (argument) => {
    const conversation = conversations[Number(argument) - 1];
    if (conversation) switchTo(conversation);
    else screen.line("There is no such conversation; /list shows them");
  },
  quit: () => terminal.close(),
};

async function take(line: string): Promise<void> {
  isInterrupted = false;
  const [question] = questions;
  const [, name = "", argument = ""] = /^\/(\w+) ?(.*)$/.exec(line) ?? [];
  const command = ownValue(commands, name);
  if (command) await command(argument);
  else if (question) await decide(question, line);
  else if (line.trim() !== "") {
    const turn = say(current, line);
    turns.add(turn);
    await turn;
    turns.delete(turn);
    return;
  }
  if (!current.isWorking) invite();
}

/** What was written into the program by another one is carried out to its end. */
async function end(): Promise<void> {
  isClosed = true;
  for (const { conversation } of questions) void conversation.stop().catch(complain);
  if (!process.stdin.isTTY) await Promise.all(turns);
  await host.end();
}

runWithWorkbenchAccess(host.access, () => {
  earlier.forEach(add);
  screen.quiet(`${host.modelName} works in ${directory}`);
  switchTo(conversations[0] ?? add());
  terminal.on(
    "line",
    bindWorkbenchAccess((line: string) => void take(line).catch(complain)),
  );
  terminal.on("SIGINT", () => {
    if (!current.isWorking || isInterrupted) return terminal.close();
    isInterrupted = true;
    void current.stop().catch(complain);
  });
  terminal.on("close", () => void end());
  invite();
});
