/*
 * Checks how tool calls that need permission are gathered into questions. Each test scripts the
 * model's replies, lets a fixed answer stand in for the user, and runs a prompt through the
 * runtime. It then compares the recorded requests with the tools' results, or with what is left in
 * the folder. So both are covered: how often somebody is asked, and what the answer does to each
 * call.
 */
import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { everythingOverStdio } from "@corvane/mcp/testing/servers.ts";
import { expect, test } from "vitest";
import { askedText, permit, startConversation } from "../testing/conversation.ts";
import { temporaryFolder } from "../testing/runtime.ts";

const requester = { locale: "en-US" };
const remove = (file: string) => ({ tool: "delete_file", input: { path: file } });
const names = Array.from({ length: 8 }, (_, index) => `copy ${index + 1}.txt`);

/**
 * Adds the closing "Done." to the replies and writes nine files: the eight copies and
 * "letter.txt", which no call names, so it must outlast every test. `cards` reads the requests
 * anew at each call, so call it after the prompt.
 */
async function startWithCopies(replies: Parameters<typeof startConversation>[0], answer: string) {
  const chat = await startConversation([...replies, "Done."], {
    answer: permit(answer),
    environment: { XDG_DATA_HOME: await temporaryFolder() },
  });
  for (const name of [...names, "letter.txt"]) await writeFile(path.join(chat.cwd, name), name);
  const cards = () => chat.runtime.requests.map(({ params }) => askedText(params));
  return { ...chat, cards };
}

test.each([
  ["eight calls of one answer", names.map(remove)],
  ["one call with eight paths", { tool: "delete_file", input: { paths: names } }],
])("%s take one question, which names all files", async (_, reply) => {
  const { cwd, prompt, cards } = await startWithCopies([reply], "allow_once");
  await prompt("Delete the duplicates", { requester });
  // The array has one element, so a second question would fail this too. Eight files are the first
  // and "7 more".
  expect(cards()).toEqual([expect.stringContaining("Delete copy 1.txt and 7 more?")]);
  for (const name of names) expect(cards()[0]).toContain(name);
  expect(await readdir(cwd)).toEqual(["letter.txt"]);
});

test("a connector's calls take one question, which shows what each of them is given", async () => {
  const messages = ["ann", "bob", "ann"].map((name, index) => `${name}@example.com ${index}`);
  const calls = messages.map((message) => ({ tool: "mcp__everything__echo", input: { message } }));
  const { prompt, runtime, toolResults } = await startConversation([calls, "Done."], {
    answer: permit("allow_once"),
    mcpServers: [everythingOverStdio()],
  });
  await prompt("Invite them", { requester });
  expect(runtime.requests.map(({ params }) => askedText(params))).toEqual([
    ["everything: echo and 2 more?", ...messages.map((message) => `message: ${message}`)].join("\n"),
  ]);
  expect(toolResults()).toEqual(messages.map((message) => `Echo: ${message}`));
});

test("one no refuses all of them, and counts once", async () => {
  const calls = names.map(remove);
  const { cwd, prompt, cards, runtime, toolResults } = await startWithCopies([calls, calls], "reject_once");
  await prompt("Delete the duplicates", { requester });
  // Two replies of eight calls make two questions but sixteen refused results, and the turn still
  // gets to "Done."
  expect(cards()).toHaveLength(2);
  expect(toolResults()).toEqual(Array(16).fill(expect.stringContaining("didn't allow")));
  expect(runtime.said()).toBe("Done.");
  expect(await readdir(cwd)).toHaveLength(9);
});

test("what nobody could read in one message of a phone is asked in parts, and “always ask” asks about each", async () => {
  const notes = ["a", "b", "c"].map((title) => ({
    tool: "wiki_write",
    input: { title, markdown: title.repeat(1_000) },
  }));
  // The host gets two kinds of request here: permission is granted, and anything else is answered
  // as a saved note.
  const { cwd, runtime, settings, toolResults } = await startConversation([notes, "Done.", notes, "Done."], {
    answer: (method) =>
      method === "session/request_permission"
        ? { outcome: { outcome: "selected", optionId: "allow_once" } }
        : { repositoryName: "Notes", path: "a.md" },
  });
  const corvane = { personalWikiWrite: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  const titles = () =>
    runtime.requests.flatMap(({ method, params }) =>
      method === "session/request_permission" ? askedText(params).split("?")[0] : [],
    );
  await runtime.prompt(session, "Note that", { requester, assistantConversation: true });
  // Each note has 1,000 characters: "a" and "b" share a question, and "c" gets its own.
  expect(titles()).toEqual(["Save the note “a” to the wiki and 1 more", "Save the note “c” to the wiki"]);
  expect(toolResults()).toHaveLength(3);
  // Emptied in place, because `titles` reads this same array: otherwise the first prompt's two
  // questions would be counted with the next three.
  runtime.requests.length = 0;
  await runtime.prompt(session, "Note that", { requester, approval: "always" });
  expect(titles()).toHaveLength(3);
});
