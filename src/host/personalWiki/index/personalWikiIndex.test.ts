/*
 * Runs the index on real folders with a real database, asking it through queryIndex. The openWiki
 * helper writes the files, opens an index and returns short forms of the common queries; its open
 * function can be called again on the same folder and database, which plays a restart. Changes
 * that the watcher has to notice are awaited by polling, since file events come at no fixed time.
 * The tests cover listing, link resolution, ranking, outside changes, undecodable names, restarts
 * and a folder that disappears.
 */
import { appendFile, mkdir, readdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import type { PersonalWikiIndexQuery } from "../../../shared/personalWiki/wikiIndex.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { PersonalWikiIndex } from "./personalWikiIndex.ts";
import { queryIndex } from "./query.ts";

async function openWiki(files: Readonly<Record<string, string | Uint8Array>>) {
  const folder = await temporaryFolder();
  const root = path.join(folder, "notes");
  const write = async (name: string, text: string | Uint8Array) => {
    await mkdir(path.dirname(path.join(root, name)), { recursive: true });
    await writeFile(path.join(root, name), text);
  };
  await mkdir(root);
  for (const [name, text] of Object.entries(files)) await write(name, text);
  const open = () => {
    const index = new PersonalWikiIndex(root, path.join(folder, "cache/wiki.sqlite"));
    // Some tests close an index themselves to restart it, so closing a second time must do no
    // harm.
    onTestFinished(() => index.close());
    const ask = (query: PersonalWikiIndexQuery) => queryIndex(index, query, new AbortController().signal);
    // Lists the top folder, but answers once the index is ready, so tests also use it to wait for
    // the first comparison.
    const ready = () =>
      ask({ kind: "entries", path: "", scopedToDirectory: true, waitForReady: true, pageSize: 100 });
    const names = async (query: Partial<PersonalWikiIndexQuery>) =>
      (await ask({ kind: "entries", pageSize: 100, ...query })).entries.map((entry) => entry.path);
    const target = async (source: string, raw: string) =>
      (await ask({ kind: "resolve", path: source, target: raw })).entries[0]?.path;
    const backlinks = async (of: string) => (await ask({ kind: "entry", path: of })).backlinkCount;
    return { index, ask, ready, names, target, backlinks };
  };
  return { root, write, open, ...open() };
}

/**
 * Has no limit of its own; if the state doesn't come, the test's timeout ends the wait.
 */
const until = async (check: () => Promise<boolean>) => {
  while (!(await check())) await sleep(5);
};

test("lists, searches and resolves; what lies outside or isn't text is left out with a warning", async () => {
  const wiki = await openWiki({
    "docs/x.md": "[[plan]] [r](../Räume%20&%20Zeit.md) [[a#b]] [w](https://example.com/plan.md)",
    "docs/plan.md": "",
    "plan.md": "",
    "Räume & Zeit.md": "",
    "docs/deep/计划 (1) 😀.md": "![p](<_assets/image-1.png>) [[only]]",
    "docs/deep/_assets/image-1.png": "",
    "other/image-1.png": "",
    "other/Only.PDF": "",
    "latin.md": Uint8Array.of(0xe4, 0x20),
    ".obsidian/app.json": "",
    ".trash/only.md": "",
    ".corvane-6c5a6f7e-0000-4000-8000-000000000000.tmp": "half",
  });
  // One link leads to the folder above the wiki, the next back to the wiki itself, which would
  // make a walk that follows it endless.
  await symlink(path.dirname(wiki.root), path.join(wiki.root, "docs/out"));
  await symlink(wiki.root, path.join(wiki.root, "docs/circle"));
  const { index, entries, listingSkipped } = await wiki.ready();
  expect(entries.map((entry) => entry.path)).toEqual([
    "docs",
    "other",
    "latin.md",
    "plan.md",
    "Räume & Zeit.md",
  ]);
  // latin.md stays listed although it isn't valid UTF-8: 0xe4 opens a character of three bytes,
  // which 0x20 can't continue.
  expect([index.state, index.skipped, listingSkipped]).toEqual(["READY", 1, 1]);
  expect(await wiki.names({ search: "RÄUME" })).toEqual(["Räume & Zeit.md"]);
  // The letters are the pinyin initials of 计划, ji hua.
  expect(await wiki.names({ search: "jh" })).toEqual(["docs/deep/计划 (1) 😀.md"]);
  // Ordered by name, not by path, so _assets comes before the folders that contain it.
  expect(await wiki.names({ directoriesOnly: true })).toEqual([
    "docs/deep/_assets",
    "docs/deep",
    "docs",
    "other",
  ]);
  const deep = "docs/deep/计划 (1) 😀.md";
  // Two notes are called plan; the one beside the source wins over the one in the top folder.
  expect(await wiki.target("docs/x.md", "plan")).toBe("docs/plan.md");
  // Joined to "docs", the text becomes plan.md, so it stays within the wiki.
  expect(await wiki.target("docs/x.md", "/../plan.md")).toBe("plan.md");
  // Two images have the stem image-1, and a bare stem counts only when a single file has it.
  expect(await wiki.target("plan.md", "image-1")).toBeUndefined();
  expect(await wiki.target(deep, "<_assets/image-1.png>")).toBe("docs/deep/_assets/image-1.png");
  // Only.PDF is reached by its stem from [[only]]. Were .trash indexed, its only.md would take
  // that link.
  expect(
    await Promise.all(["docs/plan.md", "Räume & Zeit.md", "other/Only.PDF"].map(wiki.backlinks)),
  ).toEqual([1, 1, 1]);
  // The edges are two from docs/x.md, to plan and Räume & Zeit, and two from the deep note, to its
  // image and Only.PDF. [[a#b]] finds no file and the web address is no wiki link. The total is
  // the nine files, without folders.
  const { graphEdges, total } = await wiki.ask({ kind: "graph" });
  expect([graphEdges.length, total]).toEqual([4, 9]);
  for (const path of ["docs/out", "docs/circle"]) {
    await expect(wiki.ask({ kind: "entries", path, scopedToDirectory: true })).rejects.toThrow(
      "WIKI_LIST_ACCESS_DENIED",
    );
  }
  // The database does exist behind that link, yet the index knows no such entry.
  expect((await wiki.ask({ kind: "entry", path: "docs/out/cache/wiki.sqlite" })).total).toBe(0);
  for (const path of ["../notes", "/etc", "a\\b"])
    await expect(wiki.ask({ kind: "entries", path })).rejects.toThrow("PATH_SCOPE_DENIED");
});

/** From a note in `here`; what each link means stands beside it. */
const MEANT: readonly (readonly [string, string | undefined])[] = [
  ["Dr. Smith", "people/Dr. Smith.md"],
  ["Node.js", "topics/Node.js.md"],
  ["Report", "topics/Report.md"],
  ["Report.pdf", "topics/Report.pdf"],
  ["Plan", "Plan.md"],
  ["Who?", "people/Who?.md"],
  ["b/Note", "a/b/Note.md"],
  ["Note", "c/Note.md"],
  ["gone/Only", "topics/Only.md"],
  ["case", "topics/case.md"],
  ["Case", "topics/Case.md"],
  ["Scan", "topics/Scan.png"],
  ["Scan.md?x=1#y", undefined],
  ["Only.md?x=1#y", "topics/Only.md"],
  ["C# notes", "topics/C# notes.md"],
  ["100%25", "topics/100%.md"],
  ["beside", "here/beside.md"],
  ["README", "README.md"],
  ["Only.txt", undefined],
];

test("a link opens the note that it names from any folder, and completion writes such links", async () => {
  const files = new Set(MEANT.flatMap(([, file]) => file ?? []));
  // These compete with the files above or invite misreading: Dr.md if "Dr. Smith" were cut at its
  // dot, a%20b if its percent sign were decoded, "Re: x" if it were taken for a URL scheme.
  for (const file of ["archive/Plan.md", "people/Dr.md", "z/beside.md", "here/a%20b.md", "here/Re: x.md"])
    files.add(file);
  for (const folder of ["d1", "d2"]) files.add(`${folder}/README.md`);
  const wiki = await openWiki({
    ...Object.fromEntries(Array.from(files, (file) => [file, ""])),
    "here/links.md": "[[Plan\\|the plan]] [[Dr. Smith#Work|him]] [[Node.js]]",
  });
  await wiki.ready();
  const found = MEANT.map(async ([link]) => [link, await wiki.target("here/links.md", link)]);
  expect(await Promise.all(found)).toEqual(MEANT);
  // Plan is not beside the source, so the top folder is tried next and archive/Plan.md gets no
  // backlink.
  const linked = ["Plan.md", "people/Dr. Smith.md", "topics/Node.js.md", "archive/Plan.md"];
  expect(await Promise.all(linked.map(wiki.backlinks))).toEqual([1, 1, 1, 0]);

  // Completion and resolution must agree: the text offered for a file has to lead back to that
  // file from the same note. For d1/README.md the bare name won't do, as it means the README.md in
  // the top folder.
  for (const file of files) {
    const name = path.basename(file).replace(/\.md$/, "");
    const query = { kind: "entries", path: "here/links.md", target: name, pageSize: 100 } as const;
    const entry = (await wiki.ask(query)).entries.find((each) => each.path === file);
    expect([file, await wiki.target("here/links.md", entry?.link ?? "")]).toEqual([file, file]);
  }
});

test("whoever types a note's name sees that note first", async () => {
  // The 120 notes and their folders exceed a page of 100, so the wanted note shows only if ranking
  // comes before the cut.
  const many = Array.from({ length: 120 }, (_, at) => [`Meeting/2027 ${at}/Meeting ${at}.md`, ""] as const);
  const wiki = await openWiki({
    ...Object.fromEntries(many),
    "z/Meeting.md": "",
    "z/A Meeting.md": "",
    "z/2027.md": "",
    "z/项目计划.md": "",
    "z/新项目计划.md": "",
  });
  await wiki.ready();
  expect((await wiki.names({ search: "meeting" })).slice(0, 2)).toEqual(["z/Meeting.md", "Meeting"]);
  // The pinyin initials fit both names, but they begin the first and stand after another character
  // in the second.
  expect((await wiki.names({ search: "xmjh" })).slice(0, 2)).toEqual(["z/项目计划.md", "z/新项目计划.md"]);
  expect((await wiki.names({ search: "z/meet" }))[0]).toBe("z/Meeting.md");
  // The names of 120 folders begin with 2027 too, more than this page of 50 holds; the note with
  // exactly that name must still lead.
  const typed = await wiki.ask({ kind: "entries", path: "z/Meeting.md", target: "2027", pageSize: 50 });
  expect(typed.entries[0]).toMatchObject({ path: "z/2027.md", link: "2027" });
});

test("changes by other programs show, and links follow the names that come and go", async () => {
  const wiki = await openWiki({ "a.md": "[[target]]", "b/c.md": "" });
  await wiki.ready();
  await wiki.write("new/deeper/target.md", "[back](/a.md)");
  // a.md itself hasn't changed; its stored link must be resolved again because a file of that name
  // has appeared.
  await until(async () => (await wiki.backlinks("new/deeper/target.md")) === 1);
  await until(async () => (await wiki.backlinks("a.md")) === 1);
  // Nearer to the link than the one before.
  await wiki.write("target.md", "");
  await until(async () => (await wiki.target("a.md", "target")) === "target.md");
  await until(async () => (await wiki.backlinks("new/deeper/target.md")) === 0);
  await rm(path.join(wiki.root, "target.md"));
  // The folder moves as a whole, so the note in it must be found under its new path, and the link
  // in a.md must turn to it now that target.md is gone.
  await rename(path.join(wiki.root, "new"), path.join(wiki.root, "moved"));
  await until(async () => (await wiki.backlinks("moved/deeper/target.md")) === 1);
  expect(await wiki.names({ search: "new" })).toEqual([]);
  await appendFile(path.join(wiki.root, "b/c.md"), "[[a]]");
  await until(async () => (await wiki.backlinks("a.md")) === 2);
});

// Elsewhere all names are Unicode.
test.runIf(process.platform === "linux")(
  "names in an old encoding are counted while they are there",
  async () => {
    const wiki = await openWiki({ "a.md": "", "ok \uFFFD.md": "" });
    const names = [
      [0xb1, 0xa8],
      [0xb8, 0xe6],
      [0xce, 0xc4],
    ].map((bytes) => Buffer.concat([Buffer.from(`${wiki.root}/`), Buffer.from(bytes), Buffer.from(".md")]));
    for (const name of names) await writeFile(name, "");
    const garbled = async () => (await wiki.ready()).index.garbledNames;
    // The index may have been there before them.
    await until(async () => (await garbled()) === 3);
    expect(await wiki.names({})).toEqual(["a.md", "ok \uFFFD.md"]);
    await rm(names[0] as Buffer);
    await until(async () => (await garbled()) === 2);
    for (const name of names.slice(1)) await rm(name);
    // With none left the field is absent, not 0.
    await until(async () => (await garbled()) === undefined);
  },
);

test("a restart finds what has changed meanwhile, also after a pause and with a damaged database", async () => {
  const wiki = await openWiki({ "a.md": "[[b]]", "sub/b.md": "" });
  await wiki.ready();
  expect((await wiki.ask({ kind: "pause" })).index.state).toBe("PAUSED");
  // From when the name wasn't ignored yet.
  await wiki.write(".trash/b.md", "");
  // Puts a stale folder row into the top level, which the next comparison has to remove.
  wiki.index
    .run(`INSERT INTO entries SELECT '.trash', '', '.trash', 'DIRECTORY', size, modifiedAt, fingerprint,
    '.trash', '.trash', '.trash', linksOf FROM entries LIMIT 1`);
  await wiki.index.close();
  await wiki.write("c.md", "[[b]]");
  await wiki.write("b.md", "");
  const paused = wiki.open();
  // Still paused after the restart, so the old rows stand: a.md, sub and the stale .trash. The two
  // new files don't show yet.
  expect((await paused.ready()).total).toBe(3);
  await paused.ask({ kind: "resume" });
  // Now a.md, b.md, c.md and sub; .trash is gone.
  expect((await paused.ready()).total).toBe(4);
  // The link in a.md had meant sub/b.md; the new b.md beside it takes over, along with the link
  // from c.md.
  expect([await paused.backlinks("b.md"), await paused.backlinks("sub/b.md")]).toEqual([2, 0]);
  await paused.index.close();
  await writeFile(
    path.join(wiki.root, "../cache/wiki.sqlite"),
    "no database at all, but long enough to be read",
  );
  const repaired = wiki.open();
  expect((await repaired.ready()).total).toBe(4);
  // Another layout than the current 3, so this file is deleted and made anew. It isn't set aside,
  // which is why one .corrupt- file, from the overwritten database, remains at the end.
  repaired.index.database.exec("PRAGMA user_version = 1");
  await repaired.index.close();
  const renewed = wiki.open();
  expect((await renewed.ready()).total).toBe(4);
  const files = await readdir(path.join(wiki.root, "../cache"));
  expect(files.filter((name) => name.includes(".corrupt-"))).toHaveLength(1);
});

test("a folder that is pulled away is an error, not an empty wiki", async () => {
  const wiki = await openWiki({ "a.md": "", "b/c.md": "" });
  await wiki.ready();
  const away = `${wiki.root}-away`;
  await rename(wiki.root, away);
  await wiki.ask({ kind: "refresh" });
  await until(async () => (await wiki.ask({ kind: "status" })).index.state === "ERROR");
  // The rows from before the failure are kept and still answer queries.
  expect(await wiki.names({})).toEqual(["b", "a.md"]);
  await rename(away, wiki.root);
  await wiki.write("b/d.md", "");
  // Asking for its state is enough, as the page does it.
  await until(async () => (await wiki.ask({ kind: "status" })).index.state === "READY");
  expect(await wiki.names({ path: "b" })).toEqual(["b/c.md", "b/d.md"]);
  // Checks that later changes are noticed again once the folder is back, not just those found on
  // recovery.
  await wiki.write("b/e.md", "");
  await until(async () => (await wiki.names({ path: "b" })).length === 3);
});
