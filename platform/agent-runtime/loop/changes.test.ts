import fs, { type PathLike, type Stats } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { appendFile, mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { temporaryFolder } from "../testing/runtime.ts";
import type { Turn } from "../sessions/turn.ts";
import { tellChanges } from "./changes.ts";

test("a drive that doesn't answer holds up one look, and no other until it does", async () => {
  const drive = Promise.withResolvers<Stats>();
  const asked: PathLike[] = [];
  const stat = vi.spyOn(fs.promises, "stat").mockImplementation((file) => {
    asked.push(file);
    return drive.promise;
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    stat.mockRestore();
    syncBuiltinESMExports();
  });
  const record = vi.fn();
  const looks = new Map([
    ["old.md", ""],
    ["new.md", ""],
  ]);
  const conversation = { looks, answers: new Map() };
  const session = { conversation, cwd: ".", root: { conversation }, knownFiles: new Map(), record };
  const turn = { session, signal: new AbortController().signal } as unknown as Turn;
  await tellChanges(turn);
  await tellChanges(turn);
  expect(asked).toEqual(["new.md"]);
  expect(record).not.toHaveBeenCalled();
  drive.resolve({ ino: 1, size: 1, mtimeMs: 1, isFile: () => true } as Stats);
  await vi.waitFor(async () => {
    await tellChanges(turn);
    expect(record).toHaveBeenCalledWith(
      "files.changed",
      expect.objectContaining({ files: ["new.md", "old.md"] }),
    );
  });
});

const run = (command: string) => ({ tool: "run_command", input: { command } });

test("what somebody corrects is told before the next question, however the agent has looked into it", async () => {
  const elsewhere = await temporaryFolder();
  const copy = ".corvane-agentic/attachments/1/attached.txt";
  const looks = [
    { tool: "read_file", input: { path: "read in part.txt", lines: 1 } },
    { tool: "search_files", input: { query: "price", path: elsewhere } },
    run("cat tables/*.csv | head -n 1"),
    { tool: "write_file", input: { path: "sum.sh", content: 'cat "in a script.txt"' } },
    run("sh sum.sh"),
    run("echo 2 >> own.txt; cat own.txt"),
    { tool: "read_file", input: { path: copy } },
  ];
  const replies = [looks, "It is 12.", "It is 12.", "It is 10.", "Bye."];
  const { cwd, model, runtime, session, toolResults } = await startConversation(replies, {
    answer: permit("allow_once"),
  });
  for (const name of ["tables", path.dirname(copy)]) await mkdir(path.join(cwd, name), { recursive: true });
  const names = ["read in part.txt", "tables/a.csv", "in a script.txt", "attached.txt"];
  const seen = names.map((name) => path.join(cwd, name));
  seen.push(path.join(elsewhere, "prices.txt"));
  const unseen = ["own.txt", "other.txt", copy].map((name) => path.join(cwd, name));
  for (const file of [...seen, ...unseen]) await writeFile(file, "price: 12\nthe end\n");
  const told = async (question: string, isFirst = false) => {
    const [uri, sourceUri] = [copy, "attached.txt"].map((name) => pathToFileURL(path.join(cwd, name)).href);
    const link = { type: "resource_link", name: "attached.txt", uri, _meta: { corvane: { sourceUri } } };
    const text = { type: "text", text: question };
    await runtime.call("session/prompt", { sessionId: session, prompt: [text, ...(isFirst ? [link] : [])] });
    const note = String(model.requests.at(-1)?.messages.at(-2)?.content);
    return note.includes("have been saved since") ? note.split("\n").slice(1).toSorted() : [];
  };
  expect(await told("What is the price?", true)).toEqual([]);
  expect(toolResults()).toHaveLength(looks.length);
  expect(await told("Is that all?")).toEqual([]);
  for (const file of [...seen, path.join(cwd, "other.txt")]) await appendFile(file, "price: 10");
  expect(await told("And now?")).toEqual(seen.toSorted());
  expect(await told("Thanks")).toEqual([]);
});

test("documents of others are asked for again, and the agent hears which calls give something else by now", async () => {
  let content = "A hotel may cost 120 euros.";
  const search = { tool: "knowledge_search", input: { query: "hotels" } };
  const { cwd, model, runtime, settings } = await startConversation(
    [search, "120.", "120.", "140.", "Bye."],
    {
      answer: () => ({
        total: 1,
        items: [{ documentId: "d1", title: "Travel", libraryName: "Rules", headingPath: [], content }],
      }),
    },
  );
  const capability = { clientCapabilities: { _meta: { corvane: { knowledgeTools: { version: 1 } } } } };
  await runtime.call("initialize", capability);
  const session = await runtime.open(cwd, settings);
  const noteBefore = async (question: string) => {
    await runtime.prompt(session, question);
    return model.requests.at(-1)?.messages.at(-2)?.content;
  };
  await noteBefore("What may a hotel cost?");
  expect(await noteBefore("Per night?")).toBe("120.");
  content = "A hotel may cost 140 euros.";
  expect(await noteBefore("Are you sure?")).toMatch(
    /give something else by now[^]*\nknowledge_search .*hotels/,
  );
  expect(await noteBefore("Thanks")).toBe("140.");
});
