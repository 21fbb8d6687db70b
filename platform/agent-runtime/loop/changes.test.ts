import fs, { type PathLike, type Stats } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { appendFile, mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { CORVANE_LIST_PERSONAL_SKILLS_METHOD } from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { temporaryFolder } from "../testing/runtime.ts";
import type { Turn } from "../sessions/turn.ts";
import { tellChanges } from "./changes.ts";
import { CLOCK_STEP_MS } from "./looks.ts";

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
  const root = { conversation };
  const session = { conversation, cwd: ".", root, settings: {}, knownFiles: new Map(), record };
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

const TEXT = "price: 12\nthe end\n";

const run = (command: string) => ({ tool: "run_command", input: { command } });

test("what somebody corrects is told before the next question, however the agent has looked into it", async () => {
  const elsewhere = await temporaryFolder();
  const copy = ".corvane-agentic/attachments/1/attached.txt";
  const looks = [
    { tool: "read_file", input: { path: "asked.txt" } },
    run("cat tables/*.csv asked.txt | head -n 1"),
    { tool: "read_file", input: { path: "read in part.txt", lines: 1 } },
    { tool: "search_files", input: { query: "price", path: elsewhere } },
    { tool: "read_file", input: { path: "counted.txt" } },
    { tool: "write_file", input: { path: "page.html", content: '<a href="only named.txt">' } },
    {
      tool: "write_file",
      input: { path: "sum.sh", content: 'cat "in a script.txt"; echo 2 >> counted.txt' },
    },
    run("sh sum.sh"),
    run("echo 2 >> own.txt; cat own.txt"),
    { tool: "read_file", input: { path: copy } },
  ];
  const replies = [looks, "It is 12.", "It is 12.", "It is 10.", "Bye."];
  const { cwd, model, runtime, session, toolResults } = await startConversation(replies, {
    async answer(method) {
      // Who is asked about a file looks at it, and corrects it.
      const file = path.join(cwd, "asked.txt");
      if ((await readFile(file, "utf8")) === TEXT) await writeFile(file, "price: 11");
      await delay(2 * CLOCK_STEP_MS);
      return permit("allow_once")(method);
    },
  });
  for (const name of ["tables", path.dirname(copy)]) await mkdir(path.join(cwd, name), { recursive: true });
  const seen = ["read in part.txt", "tables/a.csv", "in a script.txt", "attached.txt"];
  seen.push(path.join(elsewhere, "prices.txt"));
  const unseen = ["only named.txt", "other.txt"];
  for (const file of [...seen, ...unseen, "asked.txt", "counted.txt", "own.txt", copy])
    await writeFile(path.resolve(cwd, file), TEXT);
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
  expect(await told("Is that all?")).toEqual(["asked.txt"]);
  for (const file of [...seen, ...unseen]) await appendFile(path.resolve(cwd, file), "price: 10");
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

test("an agent hears that a skill that it has read was corrected", async () => {
  const skill = { id: crypto.randomUUID(), layer: "personal", name: "offers", description: "" };
  let version = 1;
  const read = { tool: "skill_read", input: { name: "personal:offers" } };
  const { cwd, model, runtime, settings } = await startConversation([read, "Done.", "Done.", "Done."], {
    answer(method) {
      if (method === CORVANE_LIST_PERSONAL_SKILLS_METHOD) return { skills: [{ ...skill, version }] };
      const [content, resource] = ["A pallet costs 100 euros.", "SKILL.md"];
      const { length } = content;
      const part = { offset: 0, returnedChars: length, totalChars: length, hasMore: false };
      return { ...skill, version, content, resource, ...part };
    },
  });
  const capability = { clientCapabilities: { _meta: { corvane: { personalSkillLibrary: { version: 5 } } } } };
  await runtime.call("initialize", capability);
  const session = await runtime.open(cwd, settings);
  const isTold = async (question: string) => {
    await runtime.prompt(session, question);
    return /give something else by now[^]*\nskill_read /.test(
      `${model.requests.at(-1)?.messages.at(-2)?.content}`,
    );
  };
  expect(await isTold("An offer for Miller")).toBe(false);
  expect(await isTold("One for Smith")).toBe(false);
  version = 2;
  expect(await isTold("One for Jones")).toBe(true);
});

test("that a long note has changed is told once", async () => {
  let version = "1".repeat(64);
  const read = (offset?: number) => ({ tool: "wiki_read", input: { path: "plan.md", offset } });
  const { cwd, model, runtime, settings } = await startConversation(
    [[read(), read(9)], "12.", "12.", "12."],
    {
      answer(_method, { offset = 0, version: known = version }) {
        if (known !== version) throw new Error("WIKI_READ_VERSION_CHANGED");
        const source = {
          repositoryId: crypto.randomUUID(),
          repositoryName: "Wiki",
          path: "plan.md",
          version,
        };
        const part = { content: "price: 12", offset, totalCharacters: 18 };
        return {
          ...source,
          ...part,
          ...(offset === 0 ? { complete: false, nextOffset: 9 } : { complete: true }),
        };
      },
    },
  );
  const capability = { clientCapabilities: { _meta: { corvane: { personalWikiRead: { version: 1 } } } } };
  await runtime.call("initialize", capability);
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "What is the price?");
  version = "2".repeat(64);
  for (const question of ["And now?", "Thanks"]) await runtime.prompt(session, question);
  const notes = model.requests
    .at(-1)
    ?.messages.filter(({ content }) => /give something else/.test(`${content}`));
  expect(notes).toHaveLength(1);
});
