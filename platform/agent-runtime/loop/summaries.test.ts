/*
 * Checks what the model still has of a conversation once a summary has replaced its earlier part.
 * A test starts a conversation, often with scripted replies, sends its prompts in order and then
 * looks at the requests the model got or at the tool results. Summaries come from "/compact" or
 * from a context window so small that it fills up. Summary requests use up scripted replies as
 * well, so the order of the replies has to match that of prompts, tool calls and summaries.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { CORVANE_LIST_WORKSPACE_SKILLS_METHOD } from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { earlierLine } from "@corvane/client-sdk/text/earlierTexts.ts";
import { withEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import { expect, test } from "vitest";
import { startConversation } from "../testing/conversation.ts";
import { streamReply, type ChatRequest, type Reply, type startModel } from "../testing/model.ts";

/** Without further replies, its summaries say nothing. */
const small = (tokens: number) => ({
  sessionSettings: { CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: `${tokens}` },
});

type Model = Awaited<ReturnType<typeof startModel>>;

/**
 * Only this phrase tells a summary request from others, so no prompt or reply in these tests may
 * contain it.
 */
const isSummary = ({ messages }: ChatRequest): boolean =>
  JSON.stringify(messages).includes("Summarise the conversation");

const countSummaries = ({ requests }: Model): number => requests.filter(isSummary).length;

/**
 * Roles are in lower case here, as in "user: ", so a capital "User: " in the tests finds only
 * prompts quoted within a message.
 */
const lastRead = ({ requests }: Model): string =>
  (requests.at(-1)?.messages ?? []).map(({ role, content }) => `${role}: ${content}`).join("\n\n");

test("what the user has typed outlives what they have pasted, and the file with that is named", async () => {
  const { prompt, model } = await startConversation([], small(20_000));
  const rules = Array.from({ length: 22 }, (_, index) => `Rule ${index}: never write to address ${index}.`);
  for (const rule of rules) await prompt(rule);
  // Each mail is a single line of about 2,000 characters, which the check of two lines in the file
  // below relies on.
  const mail = (index: number) => `Dear Ann, this is mail ${index}. ${"I want my money. ".repeat(120)}Bob`;
  for (let index = 0; index < 60; index += 1)
    await prompt(`Answer this mail:\n${mail(index)}`, { userText: "Answer this mail:" });
  expect(countSummaries(model)).toBeGreaterThan(1);
  const read = lastRead(model);
  for (const rule of rules) expect(read).toContain(`User: ${rule}\n`);
  const [, file = ""] = /whole messages are in (.*)/.exec(read) ?? [];
  const [, index, line] =
    /mail (\d+)\.[^[]*\n\[… left out here: messages\.txt, line (\d+) …\]/.exec(read) ?? [];
  expect((await readFile(file, "utf8")).split("\n").slice(Number(line) - 1, Number(line) + 1)).toEqual([
    "Answer this mail:",
    mail(Number(index)),
  ]);
});

test("an order that is the same each time is there once, and one that was stopped or taken back says so or goes", async () => {
  const { prompt, model } = await startConversation([]);
  const order = "Write the weekly report.";
  const correction = "Never write to the old address.";
  for (const text of [order, correction, order, "Delete the drafts."]) await prompt(text);
  await prompt("What is left?", { followsStop: true });
  await prompt("/compact");
  await prompt(order);
  await prompt("/compact");
  await prompt("Thanks");
  // The order was given three times but stands only where it came last. The note about the stop
  // belongs to the prompt before the one with `followsStop`. "Thanks" is missing because it is the
  // current message, not a quoted one.
  expect(lastRead(model).match(/(?<=User: ).*(?:\n\(.*)?/g)).toEqual([
    correction,
    "Delete the drafts.\n(The user has stopped the work on this.)",
    "What is left?",
    "/compact",
    order,
  ]);
});

test("the skills by which the agent has worked are named beside each summary", async () => {
  const skill = {
    id: "0193f6d2-0000-7000-8000-00000000000b",
    layer: "workspace",
    name: "offers",
    version: 1,
  };
  const chunk = { content: "Our way", offset: 0, returnedChars: 7, totalChars: 7, hasMore: false };
  const read = (name: string) => ({ tool: "skill_read", input: { name } });
  // The replies serve the six prompts below in turn: two, one, one, one, one and two. The skill
  // "offers" is thus read before the first summary and still has to be named after the second.
  const { cwd, runtime, settings, model, toolResults } = await startConversation(
    [read("offers"), "Done.", "Done.", "All.", "Hm.", "All.", read("meeting-minutes"), "Done."],
    {
      answer: (method) =>
        method === CORVANE_LIST_WORKSPACE_SKILLS_METHOD
          ? { skills: [{ ...skill, description: "" }] }
          : { ...skill, ...chunk, resource: "SKILL.md" },
      // Only its automatic use is disabled.
      sessionSettings: {
        CORVANE_CALLABLE_BUILTIN_SKILLS: '["meeting-minutes"]',
        CORVANE_DISABLED_BUILTIN_SKILLS: '["meeting-minutes"]',
      },
    },
  );
  const corvane = { workspaceSkillLibrary: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  const texts = ["Write an offer", "/meeting-minutes of this", "/compact", "Go on", "/compact", "Go on"];
  for (const text of texts) await runtime.prompt(session, text);
  expect(lastRead(model)).toMatch(
    /by these skills.*\nskill_read {"name":"offers"}\nskill_read {"name":"meeting-minutes"}\n/,
  );
  // Only the reading after the second summary is left as a result; the earlier one survives just
  // by its name.
  expect(toolResults()).toEqual([expect.stringContaining("action items")]);
});

test("only what stands beside the summary counts as read", async () => {
  const write = (name: string) => ({ tool: "write_file", input: { path: name, content: "Three customers" } });
  const document = { tool: "write_document", input: { path: "list.docx", content: "Customers" } };
  const read = (name: string) => ({ tool: "read_file", input: { path: name } });
  const { cwd, prompt, toolResults } = await startConversation([
    [read("customers"), write("new"), document],
    "There are 120.",
    "Noted.",
    "There are some customers.",
    [write("customers"), write("new"), document],
    [read("customers"), read("list.docx")],
    [write("customers"), document],
    "Done.",
  ]);
  // With 120 lines, a full reading shows the number 120 followed by a tab, which the check below
  // looks for.
  await writeFile(path.join(cwd, "customers"), "A customer\n".repeat(120));
  for (const text of ["How many?", "Thanks", "/compact", "Sort them"]) await prompt(text);
  // The agent wrote new and list.docx itself, yet after "/compact" it may not overwrite them any
  // more than customers. Reading customers and list.docx again makes their writes succeed.
  expect(toolResults()).toEqual([
    expect.stringMatching(/^Failed: customers exists, and you haven't read all/),
    expect.stringMatching(/^Failed: new exists, and you haven't read all/),
    expect.stringMatching(/^Failed: list.docx exists, and you haven't read it/),
    expect.stringContaining("120\t"),
    expect.stringContaining("Customers"),
    expect.stringContaining("is written"),
    expect.stringContaining("is written"),
  ]);
});

test("of a file, what a summary leaves of it counts as read, also after a change to a passage", async () => {
  const read = (from: number, lines: number) => ({ tool: "read_file", input: { path: "list", from, lines } });
  const edit = { tool: "edit_file", input: { path: "list", old: "line 150", new: "line 15O" } };
  const write = { tool: "write_file", input: { path: "list", content: "All" } };
  const { cwd, runtime, settings, toolResults } = await startConversation([
    read(1, 100),
    "So far, so good.",
    [read(101, 100), edit],
    "I have changed it.",
    "All is said.",
    [write, read(1, 100), write],
    "Done.",
  ]);
  const line = (index: number) => `line ${index + 1} ${"x".repeat(60)}`;
  await writeFile(path.join(cwd, "list"), Array.from({ length: 200 }, (_, index) => line(index)).join("\n"));
  const session = await runtime.open(cwd, {
    ...settings,
    CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "20000",
  });
  for (const text of ["Look", "Change it", "/compact", "Replace it"]) await runtime.prompt(session, text);
  expect(toolResults().slice(-3)).toEqual([
    expect.stringMatching(/^Failed: list exists/),
    expect.stringContaining("line 100"),
    expect.stringContaining("is written"),
  ]);
});

test("in a room, an agent has what others have said beside a summary, or learns where it is", async () => {
  const { prompt, model } = await startConversation([], small(24_000));
  const chat: { id: string; line: string }[] = [];
  // Except for the agent's replies, a message's id is its index in `chat`; `takeBack` relies on
  // that to empty a message under the same id.
  const say = (from: string, text: string, id = `${chat.length}`) =>
    chat.push({ id, line: earlierLine(from, text) });
  // Passes on only the last 30 earlier messages with the count of all, then adds the question and
  // a reply, so each call makes the chat two longer.
  const ask = async (text: string) => {
    const id = `${chat.length}`;
    const place = "all-messages.txt, which open_chat_file opens";
    const asked = { id, earlier: chat.slice(-30), count: chat.length, place };
    await prompt(withEarlierMessages(text, asked), { displayPrompt: text });
    say("Ann", text, id);
    say("Corvane", "(nothing more)", `${id}/`);
  };
  const vote = (index: number) => say(`Person ${index}`, `I vote yes, says ${index}.`);
  say("Ben", "Secret");
  for (let index = 0; index < 25; index += 1) vote(index);
  await ask("Never name the winner.");
  await ask("Say it in French.");
  const takeBack = (text: string) => {
    const index = chat.findIndex(({ line }) => line.includes(text));
    chat[index] = { id: `${index}`, line: earlierLine("", "") };
  };
  // The chat has 30 entries here: the secret, 25 votes and two questions with their replies. The
  // next question's last 30 therefore still include index 0, now emptied.
  for (const text of ["Secret", "French"]) takeBack(text);
  for (let index = 0; index < 40; index += 1) await ask(`Question ${index}? ${"Well ".repeat(800)}`);
  expect(countSummaries(model)).toBeGreaterThan(1);
  for (let index = 25; index < 28; index += 1) vote(index);
  // Forty questions have brought the chat from 30 to 110 entries, and three votes make it 113. The
  // last 30 begin at index 83, so this prompt brings only the three new votes; the other 25 must
  // stand beside the summary.
  await ask("How many have voted yes now?");
  const read = lastRead(model);
  expect(new Set(read.match(/I vote yes, says \d+/g)).size).toBe(28);
  expect(read).toMatch(/30 of \d+ messages; all are in all-messages\.txt/);
  expect(read).toContain("Never name the winner.");
  expect(read).not.toMatch(/Secret|French/);
});

test("a summary makes room for several steps, also beside a long task", async () => {
  const step = { tool: "list_files", input: { path: "word ".repeat(400) } };
  // One reply serves all requests, since it isn't fixed beforehand which of them will ask for a
  // summary.
  const reply: Reply = (response, _, chat) =>
    streamReply(response, isSummary(chat) ? "Some are done." : step);
  const { prompt, model } = await startConversation(Array<Reply>(20).fill(reply), small(32_000));
  const comments = Array.from({ length: 140 }, (_, index) => `Comment ${index}: ${"change it ".repeat(38)}`);
  await prompt(`Work these in:\n${comments.join("\n")}`, { userText: "Work these in:" });
  const asked = model.requests.map((request, index) => (isSummary(request) ? [index] : [])).flat();
  expect(asked.length).toBeGreaterThan(1);
  // `slice(1)` shifts the index, so `asked[index]` is the summary before `at`. Summaries at
  // requests 3 and 9 are 6 apart and pass; the least that does is 5, with four other requests
  // between.
  for (const [index, at] of asked.slice(1).entries()) expect(at - (asked[index] ?? 0)).toBeGreaterThan(4);
});

test("a summary rests on the whole earlier one, however long what came since is", async () => {
  const sums = Array.from({ length: 300 }, (_, index) => `Customer ${index} owes ${index * 37} euros.`).join(
    " ",
  );
  const look = (name: string) => ({ tool: "list_files", input: { path: `${name} word`.repeat(4_000) } });
  // The five calls carry 24,000 characters of path each, which overflows the window. That brings a
  // second summary without "/compact", and "They are there." answers it.
  const { prompt, model } = await startConversation(
    ["A lot.", "Gladly.", sums, ["a", "b", "c", "d", "e"].map(look), "They are there.", "Done."],
    small(24_000),
  );
  for (const text of ["What do they owe?", "Thanks", "/compact", "Look for their letters"])
    await prompt(text);
  const [, again] = model.requests.filter(isSummary);
  expect(JSON.stringify(again)).toContain(sums);
});

test("a summary is asked for at the conversation's end, which its provider has read before", async () => {
  const list = { tool: "list_files", input: {} };
  // The second `list` answers the summary request with a call instead of text, so it is asked
  // again, and "Nothing is there." becomes the summary.
  const { prompt, model } = await startConversation([
    list,
    "It is empty.",
    list,
    "Nothing is there.",
    "Thanks.",
  ]);
  for (const text of ["Look", "/compact", "Thanks"]) await prompt(text);
  const [, before, summary, again, told] = model.requests;
  // Providers cache a request from its beginning, so tools and opening messages have to equal
  // those of the request before.
  expect(summary?.tools).toEqual(before?.tools);
  expect(summary?.messages.slice(0, before?.messages.length)).toEqual(before?.messages);
  // A call is no summary.
  expect(again?.tools).toBeUndefined();
  expect(JSON.stringify(told?.messages)).toContain("so far:\\nNothing is there.");
});
