/*
 * Runs the excerpt reader and the activity collector on real files, links and a real git
 * repository in temporary folders. The tests share no state but one sample text. Refusals are
 * checked by their result, undefined or a missing entry, because both readers turn failures into
 * nothing instead of throwing.
 */
import { execFileSync } from "node:child_process";
import { link, mkdir, symlink, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { collectTodayLocalActivity } from "./activity.ts";
import { isBriefTextFile, readTodayBriefLocalContent } from "./fileExcerpt.ts";

/**
 * At 41 characters it is over the minimum of 20, so files that hold it are refused for other
 * reasons than their length.
 */
const TEXT = "The till opens at nine and closes at six.";

test("an excerpt comes from a small visible text without secrets, and from nowhere else", async () => {
  const root = await temporaryFolder();
  const outside = await temporaryFolder();
  await mkdir(path.join(root, "notes/.hidden"), { recursive: true });
  // Each entry meets one rule: "Too short" has 9 characters, \f is a control character, and both
  // values of hunter2222 follow a password label with at least eight characters. In word.txt the
  // value "blue" has only four, so that file is read. The large one is a single byte over the
  // limit.
  const files: Record<string, string> = {
    "notes/plan.MD": ` ${TEXT}\n`,
    "notes/.hidden/plan.md": TEXT,
    "short.txt": "Too short",
    "form.txt": `${TEXT}\f`,
    "env.txt": `${TEXT}\nDB_PASSWORD=hunter2222`,
    "json.txt": `{"text": "${TEXT}", "password": "hunter2222"}`,
    "word.txt": `${TEXT} password: blue `,
    "large.txt": "x".repeat(256 * 1024 + 1),
  };
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(root, name), text);
  await writeFile(path.join(outside, "plan.md"), TEXT);
  await symlink(outside, path.join(root, "elsewhere"));
  // A hard link looks like a plain file inside the root; only its link count of two gives it away.
  await link(path.join(outside, "plan.md"), path.join(root, "linked.md"));

  const read = async (file: string) => (await readTodayBriefLocalContent(root, file))?.text;
  expect(await read("notes/plan.MD")).toBe(TEXT);
  expect(await read("notes\\plan.MD")).toBe(TEXT);
  expect(await read("word.txt")).toBeDefined();
  const refused = [
    "notes/.hidden/plan.md",
    "notes/../short.txt",
    "elsewhere/plan.md",
    "linked.md",
    "C:/plan.md",
  ];
  // The name is compared along with the result, so that a failure shows which file was read.
  for (const file of [...refused, "short.txt", "form.txt", "env.txt", "json.txt", "large.txt", "missing.txt"])
    expect([file, await read(file)]).toEqual([file, undefined]);
  // The word must end at a separator or at the end of the name, so "token" in tokenizer.txt
  // doesn't count.
  expect(
    ["api_token.txt", "my-secrets.md", "密码.txt", "tokenizer.txt", "a.pdf"].filter(isBriefTextFile),
  ).toEqual(["tokenizer.txt"]);
});

test("commits are read without running what a repository names", async () => {
  const root = await temporaryFolder();
  const git = (...values: string[]) => execFileSync("git", ["-C", root, ...values]);
  git("init", "-q");
  await writeFile(path.join(root, "till.txt"), "9.99");
  git("add", ".");
  const identity = ["-c", "user.name=Ann", "-c", "user.email=ann@example.com", "-c", "commit.gpgsign=false"];
  git(...identity, "commit", "-q", "-m", "Mend the till token=abcdefgh123");
  const witness = path.join(root, "started");
  // Set after the commit, because the test's own add and commit could start the fsmonitor program.
  // Any of the three programs would create the witness file if git ran it.
  git("config", "core.pager", `touch ${witness}`);
  git("config", "core.fsmonitor", `touch ${witness}`);
  git("config", "gpg.program", `touch ${witness}`);
  // The missing folder /nowhere must drop out without spoiling the first, and without a shortcut
  // reader there are no documents.
  const [entry, ...others] = await collectTodayLocalActivity({
    roots: [root, "/nowhere"],
    otherAccessible: false,
    home: root,
  });
  expect(others).toEqual([]);
  expect(entry).toMatchObject({ origin: "Git", title: `${path.basename(root)} · Git` });
  expect(entry?.excerpt).toMatch(/\| [0-9a-f]{12} \| Mend the till token=\[REDACTED\]$/);
  expect(entry?.excerpt).not.toContain(root);
  await expect(import("node:fs/promises").then(({ stat }) => stat(witness))).rejects.toThrow("ENOENT");
});

test("recent documents are those of the opened folders, each once", async () => {
  const home = await temporaryFolder();
  const recent = path.join(home, "AppData/Roaming/Microsoft/Windows/Recent");
  const docs = path.join(home, "docs");
  await mkdir(recent, { recursive: true });
  await mkdir(docs);
  const targets = new Map<string, string>();
  const now = Date.now();
  // The first two lead to the same document, which must appear once. The third has "token" in its
  // name and is refused in both runs; the fourth lies outside of docs and appears only when other
  // folders are allowed.
  const entries = [
    ["a.lnk", "docs/report.docx"],
    ["b.lnk", "docs/report.docx"],
    ["c.lnk", "token-list.docx"],
    ["d.lnk", "other.docx"],
  ] as const;
  for (const [index, [name, target]] of entries.entries()) {
    const file = path.join(recent, name);
    await writeFile(file, "");
    await writeFile(path.join(home, target), "");
    // Times run from one to four seconds before now, newest first, since a shortcut dated after
    // now is ignored.
    await utimes(file, new Date(now - index * 1000 - 1000), new Date(now - index * 1000 - 1000));
    targets.set(file, path.join(home, target));
  }
  const titles = async (otherAccessible: boolean) =>
    (
      await collectTodayLocalActivity({
        now,
        roots: [docs],
        otherAccessible,
        home,
        // Stands in for the Windows shortcut reader: the .lnk files are empty, and only their
        // names and times matter.
        readShortcutTarget: (file) => targets.get(file),
      })
    ).map(({ title }) => title);
  expect(await titles(false)).toEqual(["report.docx"]);
  expect(await titles(true)).toEqual(["report.docx", "other.docx"]);
});
