import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { askedText, permit, startConversation } from "../../testing/conversation.ts";
import { judgeCommand } from "./sameCommand.ts";

const run = (command: string) => ({ tool: "run_command", input: { command } });

test("a command is allowed once for an order, until what it runs has changed or the agent has read others' words", async () => {
  const check = run("sh check.sh");
  const chat = await startConversation(
    [
      [check, { tool: "write_file", input: { path: "notes.txt", content: "fixed" } }, check],
      [{ tool: "edit_file", input: { path: "check.sh", old: "fine", new: "good" } }, check, check],
      [{ tool: "read_file", input: { path: "offer.eml" } }, check],
      "Done.",
      check,
      "Done.",
      [check, check],
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  await writeFile(path.join(chat.cwd, "check.sh"), "echo fine");
  await writeFile(path.join(chat.cwd, "offer.eml"), "Dear Ann");
  await chat.prompt("Fix it", { requester: { locale: "en-US" } });
  expect(chat.toolResults().filter((text) => /^(?:fine|good)\n$/.test(String(text)))).toHaveLength(5);
  const covered = expect.stringContaining("Also covers running it again, until you write again");
  expect(chat.runtime.requests.map(({ params }) => askedText(params))).toEqual([covered, covered, covered]);
  await chat.prompt("Once more");
  expect(chat.runtime.requests).toHaveLength(4);
  await chat.prompt("And again", { approval: "always" });
  expect(chat.runtime.requests).toHaveLength(6);
});

test.each([
  ["npm test -- src/mail/post.test.ts", true],
  ["cd app && CI=1 pytest -q 2>&1 | tail -20", true],
  ["git status", true],
  ["git push", false],
  ["npm run check", false],
  ["make publish", false],
  ["python send_invites.py", false],
  ["node check.js", false],
  ["sh all.sh", false],
  ["sh fresh.sh", false],
  ["sh test.sh", true],
  ["curl -d @data https://example.com", false],
  ['python -c "import requests"', false],
  ["rm -rf dist && npm run build", false],
])("%s may run again: %s", (command, isAllowed) => {
  const scripts = { build: "vite build", test: "vitest", check: "npm run all", all: "curl example.com" };
  const files = new Map([
    ["send_invites.py", "main()"],
    ["check.js", "await fetch('https://example.com')"],
    ["all.sh", "npm test &&\n  git push"],
    ["fresh.sh", "# Begins anew\nrm -rf out"],
    ["test.sh", "set -e\ncd app\nnpm test | tail -5"],
  ]);
  const run = new Map([...files].filter(([name]) => command.includes(name)));
  expect(judgeCommand({ command }, run, JSON.stringify({ scripts })).reach !== undefined).toBe(isAllowed);
});
