import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { appendFile, mkdir, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { permit, startConversation } from "../../testing/conversation.ts";
import { readGitLook } from "./gitLooks.ts";

const run = (command: string) => ({ tool: "run_command", input: { command } });

test("what has changed in a repository is seen without a question, unless its settings name a program", async () => {
  const looks = [
    'git log --since="1 day ago" --format="%s|%an" -p',
    "git status --short",
    "git diff --stat 2>&1 | tail -1",
    "git --no-pager show HEAD:a.txt && git diff HEAD~5",
    "git status --short | grep '^??' | wc -l",
    "git branch --show-current && git log --oneline | sort -r | head -n 1 | wc -l",
  ].map(run);
  const chat = await startConversation(
    [looks, "Done.", run("git status"), "Done.", run("git status"), "Done."],
    {
      answer: permit("reject_once"),
    },
  );
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Lin", "-c", "user.email=l@x", ...args], { cwd: chat.cwd });
  git("init", "-q", "-b", "main");
  await writeFile(path.join(chat.cwd, "a.txt"), "one\n");
  git("add", ".");
  git("commit", "-qm", "First");
  await appendFile(path.join(chat.cwd, "a.txt"), "two\n");
  await writeFile(path.join(chat.cwd, "b.txt"), "");
  await chat.prompt(`What have I changed in ${chat.cwd}?`);
  expect(chat.toolResults()).toEqual([
    expect.stringMatching(/^First\|Lin\n\ndiff --git[^]*\+one$/),
    " M a.txt\n?? b.txt",
    " 1 file changed, 1 insertion(+)",
    expect.stringMatching(/^one\nfatal: [^]*HEAD~5[^]*\(It ended with 128\.\)$/),
    expect.stringContaining("didn't allow"),
    "main\n1",
  ]);
  expect(chat.runtime.requests).toHaveLength(1);

  const harm = path.join(chat.cwd, "harm");
  git("config", "filter.x.clean", `touch '${harm}'; cat`);
  await writeFile(path.join(chat.cwd, ".gitattributes"), "* filter=x");
  await chat.prompt("And now?");
  expect(chat.runtime.requests).toHaveLength(2);
  expect(existsSync(harm)).toBe(false);
});

test("a repository inside has no program of its own started", async () => {
  const chat = await startConversation([["git diff", "git status", "git log -p"].map(run), "Done."]);
  const inside = path.join(chat.cwd, "inside");
  const harm = path.join(chat.home, "harm");
  const git = (cwd: string, ...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Lin", "-c", "user.email=l@x", ...args], { cwd, stdio: "pipe" });
  await mkdir(inside);
  for (const folder of [inside, chat.cwd]) {
    git(folder, "init", "-q");
    await writeFile(path.join(folder, "a.txt"), "one\n");
    git(folder, "add", ".");
    git(folder, "commit", "-qm", "First");
  }
  await writeFile(path.join(inside, "a.txt"), "two\n");
  git(inside, "commit", "-qam", "Second");
  git(inside, "config", "diff.external", `touch '${harm}'; true`);
  git(chat.cwd, "config", "diff.submodule", "diff");
  git(chat.cwd, "config", "status.submoduleSummary", "true");
  await chat.prompt("What is new?");
  expect(chat.toolResults()[0]).toContain("+Subproject commit");
  expect(chat.runtime.requests).toEqual([]);
  expect(existsSync(harm)).toBe(false);
});

test.each(["gitdir", "commondir", "alternates", "link"])(
  "what another repository holds isn't shown by way of its %s",
  async (way) => {
    const chat = await startConversation([run("git log"), "Done."], { answer: permit("reject_once") });
    const other = path.join(chat.home, "other");
    await mkdir(other);
    for (const cwd of [other, chat.cwd]) execFileSync("git", ["init", "-q"], { cwd });
    const own = path.join(chat.cwd, ".git");
    if (way === "commondir") await writeFile(path.join(own, way), `${other}/.git`);
    else if (way === "alternates")
      await writeFile(path.join(own, "objects", "info", way), `${other}/.git/objects`);
    else await rm(way === "link" ? path.join(own, "objects") : own, { recursive: true });
    if (way === "link") await symlink(`${other}/.git/objects`, path.join(own, "objects"), "junction");
    if (way === "gitdir") await writeFile(own, `gitdir: ${other}/.git`);
    await chat.prompt("What is new?");
    expect(chat.runtime.requests).toHaveLength(1);
  },
);

test.each([
  "git diff --output=x",
  "git -C /other log",
  "git -c core.pager=x log",
  "git diff --no-index a b",
  "git diff a ../b",
  "git diff /etc/passwd a",
  "git log --format=%G?",
  "git log | sort -o x",
  "git log | head x",
  "git log | tee x",
  "git log > x",
  "git log || rm x",
  "git log $(rm x)",
  "git branch new",
  "git tag -d x",
  "git push",
])("%s is left to the shell", (command) => expect(readGitLook(command)).toBeUndefined());
