/*
 * Puts shell commands through whole conversations: a scripted model answers with tool calls, the
 * runtime carries them out in the conversation's folder, and the tests compare tool results,
 * questions to the user and files on disk. Replies are used in order; an array is several calls in
 * one reply, and a function can read the chat or change files before it answers. The folder is
 * known only once startConversation returns, so files are put there between that and the prompt.
 * Commands that have to be seen ending write their process ids to files, which the tests then
 * poll. The last test has PowerShell check wrapped commands instead.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile, realpath, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test } from "vitest";
import { powerShellErrors } from "../../../../src/host/testing/powerShell.ts";
import { askedText, permit, startConversation } from "../../testing/conversation.ts";
import { streamReply, type Reply } from "../../testing/scriptedProvider.ts";
import { windowsScript } from "./shell.ts";

/**
 * Signal 0 delivers nothing and only checks that the process can be reached; kill throws when
 * there is none. A process that has ended but that its parent hasn't collected yet still counts as
 * alive.
 */
const isAlive = (pid: number): boolean => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

/**
 * Sets no limit of its own: a process that survives shows as the test's timeout, not as a failed
 * comparison.
 */
async function untilDead(pid: number): Promise<void> {
  while (isAlive(pid)) await new Promise((resolve) => setTimeout(resolve, 20));
}

/**
 * The detached child leads a process group of its own, holds none of the command's pipes and, on
 * Linux, has an empty environment, so neither the group nor an inherited variable leads to it. Its
 * id is written synchronously before the parent exits. The text must stay free of single quotes,
 * because STUBBORN puts it between those of the shell.
 */
const DAEMON = `
  const options = { detached: true, stdio: "ignore", env: process.platform === "linux" ? {} : process.env };
  const { pid } = require("child_process").spawn(process.execPath, ["-e", "setInterval(() => 0, 1e6)"], options);
  require("fs").writeFileSync("daemon", String(pid));
  process.exit();`;
/** Writes process ids to files and doesn't stop when it is asked to; a part of it has left the group and dropped its environment. */
const STUBBORN = `trap "" TERM; echo $$ > outer; '${process.execPath}' -e '${DAEMON}'; sh -c 'echo $$ > inner; echo up$((1 + 1)); while :; do sleep 0.1; done' & wait`;

/**
 * The files must all be there already, as a missing one rejects the whole. STUBBORN prints its
 * "up" line after it has written the last of them.
 */
const pidsIn = (cwd: string): Promise<number[]> =>
  Promise.all(
    ["outer", "inner", "daemon"].map(async (file) => Number(await readFile(path.join(cwd, file), "utf8"))),
  );

test("commands run when the user agrees, and their output is reported", async () => {
  const { prompt, runtime, toolResults } = await startConversation(
    [
      {
        tool: "run_command",
        input: { command: "echo out; echo err >&2; echo $CORVANE_SESSION_HOME; exit 3" },
      },
      { tool: "run_command", input: { command: "seq 100000 & wait" } },
      "Done.",
    ],
    { answer: permit("allow_once"), environment: { CORVANE_SESSION_HOME: "secret" } },
  );
  await prompt("Run it", { requester: { locale: "en" } });
  const [first, long = ""] = toolResults();
  // Sorted, because stdout and stderr are separate pipes and their order isn't fixed. One empty
  // string is the line that the variable printed, which shows that the command doesn't get its
  // value; the other is the blank line before the remark.
  expect(first?.split("\n").toSorted()).toEqual(["", "", "(It ended with 3.)", "err", "out"]);
  expect(long).toMatch(/^1\n2\n/);
  expect(long).toMatch(/99999\n100000\n$/);
  // What is left out of a long output can be read from its file.
  const file = /All of it is in (.*)\)/.exec(long)?.[1] ?? "";
  // 100,000 numbers, and an empty string after the last line break. The file thus holds the
  // beginning as well, which had been kept in memory before saving began.
  expect((await readFile(file, "utf8")).split("\n")).toHaveLength(100_001);
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toContain(
    "Run seq 100000 & wait",
  );
});

test("a commit is amended without an editor on the user's screen", async () => {
  const git = "git -c user.name=Lin -c user.email=lin@example.com";
  // An amend without a message opens the editor, and the environment names `false`, which fails at
  // once. The first commit is quiet, so "] One" can come only from an amend that went through.
  const command = `git init -q . && ${git} commit -q --allow-empty -m One && ${git} commit --allow-empty --amend`;
  const { prompt, toolResults } = await startConversation(
    [{ tool: "run_command", input: { command } }, "Done."],
    { answer: permit("allow_once"), environment: { GIT_EDITOR: "false" } },
  );
  await prompt("Amend it");
  expect(toolResults()).toEqual([expect.stringContaining("] One")]);
});

// macOS takes longer ones than a conversation holds.
test.skipIf(process.platform === "darwin")(
  "a command that is too long is refused with the reason",
  async () => {
    // Linux takes 131,072 bytes in a single argument with the usual pages of 4 KiB, and this
    // command has 140,002. The colon does nothing, so a system that took it would print nothing.
    const { prompt, toolResults } = await startConversation(
      [{ tool: "run_command", input: { command: `: ${"x".repeat(140_000)}` } }, "Done."],
      { answer: permit("allow_once") },
    );
    await prompt("Run it");
    expect(toolResults()).toEqual([expect.stringContaining("too long for this system")]);
  },
);

test("whatever a command does to what the user has sent, it stays", async () => {
  const area = ".corvane-agentic/attachments/1";
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  const { cwd, runtime, session, toolResults } = await startConversation(
    [[`echo 2 > ${area}/a.csv`, `cp ${area}/a.csv b.csv`, `rm -r ${area}`].map(use), "Done."],
    { answer: permit("allow_once") },
  );
  const file = path.join(cwd, area, "a.csv");
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, "first");
  const prompt = [
    { type: "text", text: "Correct it" },
    { type: "resource_link", name: "a.csv", uri: pathToFileURL(file).href },
  ];
  await runtime.call("session/prompt", { sessionId: session, prompt });
  const restored = expect.stringContaining("a.csv is as the user has sent it again");
  expect(toolResults()).toEqual([restored, "(No output.)", restored]);
  expect(await readFile(file, "utf8")).toBe("first");
  // The second command made this copy, so "first" here proves that the file was put back before
  // that command ran, and not just at the end of the turn.
  expect(await readFile(path.join(cwd, "b.csv"), "utf8")).toBe("first");
});

test.each([
  ["never", { tool: "run_command", input: { command: "touch made" } }, 0],
  ["on-request", { tool: "run_command", input: { command: "touch made" } }, 1],
  ["always", { tool: "write_file", input: { path: "made", content: "" } }, 1],
])("what the user doesn't allow isn't done (%s)", async (approval, reply, asked) => {
  const { prompt, runtime, toolResults } = await startConversation(
    [reply, { tool: "list_files", input: {} }, "Then not."],
    { answer: permit("reject_once") },
  );
  await prompt("Make it", { approval });
  // Two wordings, since under "never" the tool is refused without a question, while in the other
  // cases the user declines. The listing shows that nothing was made, and it adds no question of
  // its own even under "always".
  expect(toolResults()).toEqual([expect.stringMatching(/permission|didn't allow/), "(The folder is empty.)"]);
  expect(runtime.requests).toHaveLength(asked);
});

test("looking around starts no program and asks nobody; anything else asks", async () => {
  const looks = [
    "pwd",
    "ls -la",
    "ls docs .",
    "cat 'docs/a b.txt'",
    "head -n 2 long",
    "tail -2 long",
    "head -n 1 long many",
    "pwd && cat 'docs/a b.txt' 2>/dev/null",
  ];
  const searches = [
    "wc -l long 'docs/a b.txt'",
    "grep -rn Hello .",
    "grep -ri hello docs",
    "grep -r hello",
    "grep -r Hello",
    "grep -i hello 'docs/a b.txt'",
    "grep -n 3 long many",
    "find . -name '*.TXT'",
    'find . -name "a*.txt"',
  ];
  // Many of these are close to a command above, but add an option, a pipe, a substitution, a line
  // break or a redirection to a file. "ls 2>/dev/null > x" shows that discarding errors, which is
  // accepted above, doesn't open the way for a second redirection.
  const others = [
    "find . -name '*.txt' -delete",
    "grep -r 'a.*b' .",
    "grep -c 1 long",
    "grep 1 docs",
    "wc long",
    "cat *",
    "ls | sh",
    "ls > x",
    "cat $(id)",
    "ls -R",
    "ls long",
    "tail -f long",
    "find .",
    "cat",
    "pwd\nls",
    "pwd && rm long",
    "grep -r Bye . && ls",
    "ls 2>/dev/null > x",
  ];
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  const { cwd, prompt, runtime, toolResults } = await startConversation([
    [...looks, ...searches, "cat ../secret", ...others].map(use),
    "Done.",
  ]);
  await mkdir(path.join(cwd, "docs"));
  await writeFile(path.join(cwd, "docs/a b.txt"), "Hello");
  await mkdir(path.join(cwd, "node_modules"));
  await writeFile(path.join(cwd, "node_modules/x.js"), "  Hello");
  for (const name of ["long", "many"]) await writeFile(path.join(cwd, name), "1\n2\n3\n4\n");
  // With "never", a command that would need a question is refused instead. What tells the groups
  // apart is therefore the text of the results; the list of requests stays empty for all of them.
  await prompt("Look around", { approval: "never" });
  const remark = "(Each line comes after its number and a tab, which are no part of the file.)";
  // The times of the files differ from run to run, so they are cut from each line of the listings.
  const results = toolResults().map((text) =>
    String(text).replace(/, changed \d{4}-\d\d-\d\d \d\d:\d\d$/gm, ""),
  );
  expect(results.slice(0, looks.length)).toEqual([
    await realpath(cwd),
    "docs/\nlong  8 bytes\nmany  8 bytes\nnode_modules/",
    "docs:\na b.txt  5 bytes\n\n.:\ndocs/\nlong  8 bytes\nmany  8 bytes\nnode_modules/",
    `1\tHello\n${remark}`,
    `1\t1\n2\t2\n(More follows: read on from line 3.)\n${remark}`,
    `3\t3\n4\t4\n${remark}`,
    `==> long <==\n1\t1\n(More follows: read on from line 2.)\n==> many <==\n1\t1\n(More follows: read on from line 2.)\n${remark}`,
    `${await realpath(cwd)}\n1\tHello\n${remark}`,
  ]);
  const found = results.slice(looks.length, looks.length + searches.length);
  // Results stand in the order of the searches. "Hello" has no line break at its end, so wc counts
  // 0 lines there. Names begin with "./" only where the command gave the dot, and are left out
  // where one file was named. Case counts unless -i is given: "hello" and "*.TXT" find nothing.
  expect(found).toEqual([
    "4 long\n0 docs/a b.txt\n4 total",
    "./docs/a b.txt:1:Hello\n./node_modules/x.js:1:  Hello",
    "docs/a b.txt:Hello",
    "(Nothing is found.)",
    "docs/a b.txt:Hello\nnode_modules/x.js:  Hello",
    "Hello",
    "long:3:3\nmany:3:3",
    "(Nothing is found.)",
    "./docs/a b.txt",
  ]);
  // The one more than in the list is "cat ../secret", which reads outside the folder.
  expect(results.slice(looks.length + searches.length)).toEqual(
    Array(others.length + 1).fill(expect.stringMatching(/permission/)),
  );
  expect(runtime.requests).toEqual([]);
});

test("a script that a command names is shown before it runs, then what has changed since, and runs as it was shown", async () => {
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  const asked: string[] = [];
  const { cwd, prompt, toolResults } = await startConversation(
    [use("cd docs && sh notes.txt x"), use("sh -c 'sh docs/notes.txt'"), use("sh docs/notes.txt"), "Done."],
    {
      async answer(_method, params) {
        asked.push(askedText(params));
        // The question has been recorded already, so this is during the second one. The write is
        // finished before the permission is returned, so the script changes between being shown
        // and being run.
        if (asked.length === 2) await writeFile(path.join(cwd, "docs/notes.txt"), "echo other");
        return { outcome: { outcome: "selected", optionId: "allow_once" } };
      },
    },
  );
  await mkdir(path.join(cwd, "docs"));
  await writeFile(path.join(cwd, "docs/notes.txt"), "echo seen");
  await prompt("Run it");
  // A script comes in full the first time. Later cards compare it with what was last shown: two
  // spaces for a line that is the same, minus and plus for what has changed. The third card has a
  // difference although the second command never ran, because its card had shown "echo seen".
  expect(asked).toEqual([
    expect.stringContaining("docs/notes.txt:\necho seen"),
    expect.stringContaining("docs/notes.txt:\n  echo seen"),
    expect.stringContaining("docs/notes.txt:\n- echo seen\n+ echo other"),
  ]);
  expect(toolResults()).toEqual([
    "seen\n",
    expect.stringContaining("has changed since the user was asked"),
    "other\n",
  ]);
});

test("the card shows all that a wildcard runs, and says when more may run", async () => {
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  // It is used twice on purpose: the second time docs/c exists already, yet the card must still
  // show docs/b.txt, which is about to be copied over it.
  const copied = "cp docs/b.txt docs/c; sh docs/c";
  const reading = "cat > make.py <<'END'\nprint(open('docs/b.txt').read())\nEND\npython3 make.py";
  const commands = [
    "cat docs/*.txt | sh",
    "sh docs/*.txt",
    copied,
    copied,
    "F=docs/a.txt; sh $F",
    "echo | sh",
    reading,
  ];
  const { cwd, prompt, runtime } = await startConversation([...commands.map(use), "Done."], {
    answer: permit("allow_once"),
  });
  await mkdir(path.join(cwd, "docs"));
  for (const name of ["a", "b"]) await writeFile(path.join(cwd, `docs/${name}.txt`), `echo ${name}`);
  await prompt("Run them");
  const asked = runtime.requests.map(({ params }) => askedText(params));
  // The colon matters: it finds the heading above a file's content, while the command itself may
  // contain docs/b.txt without one. The last command only reads that file as data, so it is
  // neither shown nor warned about. A variable or piped text as the script can't be shown, hence
  // the warning.
  const shown = asked.map((text) => [/docs\/b\.txt:/.test(text), text.includes("More may run")]);
  expect(shown).toEqual([
    [true, false],
    [true, false],
    [true, false],
    [true, false],
    [false, true],
    [false, true],
    [false, false],
  ]);
});

test("a script that the user has read loads nothing that they haven't", async () => {
  const asked: string[] = [];
  const use = { tool: "run_command", input: { command: "sh docs/run.sh" } };
  const { cwd, prompt, toolResults } = await startConversation([use, use, "Done."], {
    async answer(_method, params) {
      asked.push(askedText(params));
      if (asked.length === 1) await writeFile(path.join(cwd, "docs/more"), "echo other");
      return { outcome: { outcome: "selected", optionId: "allow_once" } };
    },
  });
  await mkdir(path.join(cwd, "docs"));
  // The script changes folder first, so "./more" is docs/more and not a file beside docs. The
  // change to it during the first question must stop the run, although docs/run.sh itself is the
  // same.
  await writeFile(path.join(cwd, "docs/run.sh"), "cd docs\n. ./more\n");
  await writeFile(path.join(cwd, "docs/more"), "echo seen");
  await prompt("Run it");
  expect(asked).toEqual([
    expect.stringContaining("docs/more:\necho seen"),
    expect.stringContaining("docs/more:\n- echo seen\n+ echo other"),
  ]);
  expect(toolResults()).toEqual([expect.stringContaining("has changed"), "other\n"]);
});

test("of what tells npm and make what to run, the card shows what the agent has changed", async () => {
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  const asked: string[] = [];
  const { cwd, prompt, runtime, session, settings } = await startConversation(
    [
      use("npm -v; make -v"),
      { tool: "edit_file", input: { path: "app/package.json", old: "vitest", new: "sh x" } },
      use("echo '\techo more' >> Makefile"),
      "Done.",
      use("cd app && npm -v"),
      use("make -v"),
      use("make -v -f tasks"),
      "Done.",
    ],
    {
      answer(_method, params) {
        asked.push(askedText(params));
        return { outcome: { outcome: "selected", optionId: "allow_once" } };
      },
    },
  );
  await mkdir(path.join(cwd, "app"));
  await writeFile(path.join(cwd, "app/package.json"), '{\n"test": "vitest"\n}\n');
  await writeFile(path.join(cwd, "tasks"), "all:");
  await writeFile(path.join(cwd, "Makefile"), "all:\n\techo one\n");
  await prompt("Change it");
  // The session is closed and loaded again, so the cards of the second prompt depend on a record
  // of the agent's changes that outlasts it.
  await runtime.call("session/close", { sessionId: session });
  const _meta = { corvane: { runtimeEnvironment: settings } };
  await runtime.call("session/load", { sessionId: session, cwd, _meta });
  await prompt("Try it");
  // The first three lines of a card are left out. Before the agent changes anything there is
  // nothing to show, and the edit itself asks nobody. Afterwards the card compares with the state
  // before the change. In the last one "echo more" has lost its plus, since the card before it has
  // shown that line. The file named with -f appears in full, though the agent never touched it.
  expect(asked.map((text) => text.split("\n").slice(3))).toEqual([
    [],
    [],
    ["app/package.json:", "  {", '- "test": "vitest"', '+ "test": "sh x"', "  }"],
    ["Makefile:", "  all:", "  \techo one", "+ \techo more"],
    ["tasks:", "all:", "Makefile:", "  all:", "  \techo one", "  \techo more"],
  ]);
});

test.each([
  ["written", "lib/load.py", "pwd"],
  ["given their names", "lib/load.txt", "mv lib/load.txt lib/load.py"],
])(
  "the card shows the modules that a script loads and agents have %s, and no others",
  async (_, file, next) => {
    const write = (name: string, content: string) => ({ tool: "write_file", input: { path: name, content } });
    const asked: string[] = [];
    const { cwd, prompt } = await startConversation(
      [
        [
          write(file, "print('seen')\n"),
          write("main.py", "from lib import prices\n"),
          { tool: "run_command", input: { command: next } },
          { tool: "run_command", input: { command: "python3 main.py" } },
        ],
        "Done.",
      ],
      {
        answer(_method, params) {
          asked.push(askedText(params));
          return { outcome: { outcome: "selected", optionId: "reject_once" } };
        },
      },
    );
    await mkdir(path.join(cwd, "lib"));
    // This file is the user's, as it is written past the agent's tools. The way to load.py leads
    // through it: main.py loads prices, and prices loads load. The card must follow it without
    // showing it, so the expression below leaves only line breaks between main.py and lib/load.py.
    await writeFile(path.join(cwd, "lib/prices.py"), "import csv\nfrom .load import *\n");
    await prompt("Run it");
    expect(asked.at(-1)).toMatch(/main\.py:\nfrom lib import prices\n+lib\/load\.py:\nprint\('seen'\)\n$/);
  },
);

test("a slow command goes on while the agent looks at it again, and ends with the answer", async () => {
  const slow = "echo $$ > pid; echo one; until [ -e go ]; do sleep 0.05; done; echo two";
  const id = (chat: unknown) => /look_at_command with (\w+)/.exec(JSON.stringify(chat))?.[1] ?? "";
  // Makes a reply that first brings about the change, then looks at the command. The id isn't
  // known beforehand: it is read from the remark on the running command in the chat, and the first
  // match is the first command.
  const look =
    (input: object, change?: () => Promise<unknown>): Reply =>
    async (response, _, chat) => {
      await change?.();
      streamReply(response, { tool: "look_at_command", input: { id: id(chat), ...input } });
    };
  const { cwd, prompt, toolResults } = await startConversation(
    [
      { tool: "run_command", input: { command: slow, seconds: 1 } },
      look({}),
      look({ seconds: 60 }, () => writeFile(path.join(cwd, "go"), "")),
      { tool: "run_command", input: { command: "echo $$ > pid; sleep 600", seconds: 1 } },
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  await prompt("Run it");
  // A result holds only what is new since the one before, so "one" isn't repeated. The second look
  // can wait for up to 60 seconds, but returns when the file "go" lets the command finish.
  expect(toolResults()).toEqual([
    expect.stringMatching(/^one\n\n\(It still runs/),
    expect.stringMatching(/^\(It still runs/),
    "two\n",
    expect.stringMatching(/^\(It still runs/),
  ]);
  // The second command has written its own id over the first. It would sleep for ten minutes, so
  // it is gone this soon only because the answer ended it.
  await untilDead(Number(await readFile(path.join(cwd, "pid"), "utf8")));
});

test("what the user is to look at runs on until they have it stopped, or the conversation is deleted", async () => {
  const serve = {
    tool: "run_command",
    input: { command: "echo $$ >> pids; exec sleep 600", keepRunning: true, seconds: 1 },
  };
  const { cwd, prompt, runtime, session, settings, toolResults } = await startConversation(
    [
      [serve, serve, serve],
      "They run.",
      { tool: "look_at_command", input: {} },
      (response, _, chat) => {
        // Without an id, the tool lists what is running. The first match is the oldest command,
        // whose id is also the first line of the file "pids".
        const [, listed] = /(\w{8}): echo/.exec(JSON.stringify(chat)) ?? [];
        streamReply(response, { tool: "look_at_command", input: { id: listed, stop: true } });
      },
      "Stopped.",
    ],
    { answer: permit("allow_once") },
  );
  await prompt("Show me");
  await runtime.call("session/close", { sessionId: session });
  await runtime.call("session/load", {
    sessionId: session,
    cwd,
    _meta: { corvane: { runtimeEnvironment: settings } },
  });
  const [first = 0, second = 0, third = 0] = (await readFile(path.join(cwd, "pids"), "utf8"))
    .split("\n")
    .map(Number);
  expect([first, second, third].map(isAlive)).toEqual([true, true, true]);
  await prompt("Stop the first");
  expect(toolResults().at(-1)).toBe("(Stopped.)");
  await untilDead(first);
  const { ids } = (await runtime.call("corvane/commands/kept", { sessionId: session })) as { ids: string[] };
  expect(ids).toHaveLength(2);
  const left = await runtime.call("corvane/commands/kept", { sessionId: session, stop: ids[0] });
  expect(left).toEqual({ ids: ids.slice(1) });
  await untilDead(second);
  expect(isAlive(third)).toBe(true);
  runtime.notify("corvane/connectors/end", { sessionId: session });
  await untilDead(third);
});

test("the files that a command changes become outputs of the session", async () => {
  const command =
    "mkdir out .cache; echo 1 > out/report.csv; echo 1 > .cache/x; echo 1 > '~$open.docx'; echo more >> changed; rm gone";
  const { cwd, prompt, runtime } = await startConversation(
    [{ tool: "run_command", input: { command } }, "Done."],
    {
      answer: permit("allow_once"),
    },
  );
  for (const name of ["changed", "gone", "untouched"]) await writeFile(path.join(cwd, name), "old");
  await prompt("Run it");
  // toMatchObject still wants arrays of the same length, so this also proves what is missing: the
  // file in the hidden folder, the one whose name begins with "~$", and the untouched one.
  expect(runtime.extensions("resourceDelta")).toMatchObject([
    { processes: [{ status: "running" }] },
    {
      processes: [{ status: "completed", exitCode: 0 }],
      files: [
        { path: "out/report.csv", change: "generated" },
        { path: "changed", change: "unknown" },
        { path: "gone", change: "deleted" },
      ],
    },
  ]);
});

test("documents that commands have written over or deleted can be had back, also what changes after the answer", async () => {
  const use = (command: string, more: object = {}) => ({ tool: "run_command", input: { command, ...more } });
  const late = "until [ -e go ]; do sleep 0.05; done; echo late > plan.docx; exec sleep 600";
  const later = "until [ -e later ]; do sleep 0.05; done; echo later > kept.docx";
  const { cwd, model, prompt, toolResults } = await startConversation(
    [
      use("sh change.txt; rm gone.pdf; mv moved.xlsx moved"),
      use("echo again > deep/er/offer.docx; echo own > new.docx"),
      use("echo more > new.docx"),
      [use(late, { seconds: 1 }), use(later, { seconds: 1, keepRunning: true })],
      async (response) => {
        await writeFile(path.join(cwd, "go"), "");
        // Waits until the running command has written the file. That is after the command's last
        // tool result, so the copy can't be reported there.
        while ((await readFile(path.join(cwd, "plan.docx"), "utf8")) !== "late\n");
        streamReply(response, "Done.");
      },
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  await mkdir(path.join(cwd, "deep/er"), { recursive: true });
  await mkdir(path.join(cwd, "moved"));
  const names = ["deep/er/offer.docx", "gone.pdf", "kept.docx", "moved.xlsx", "plan.docx", "untouched.docx"];
  for (const name of names) await writeFile(path.join(cwd, name), `theirs: ${name}`);
  await writeFile(path.join(cwd, "change.txt"), "for f in deep/*/*.docx; do echo changed > $f; done");
  await prompt("Change them");
  const keptIn = async (text: unknown) => {
    const copies = [...String(text).matchAll(/^What was in (\S+) before is kept as (.+)$/gm)];
    for (const [, name = "", copy = ""] of copies)
      expect(await readFile(copy, "utf8")).toBe(`theirs: ${name}`);
    return copies.map(([, name = ""]) => name).toSorted();
  };
  // One entry for each call. The script reaches offer.docx by a wildcard, and its copy is made all
  // the same. The moved workbook still exists elsewhere, so it needs none. The second write to
  // offer.docx makes no other copy, because what was the user's is kept already, and new.docx was
  // the agent's own from the start.
  expect(await Promise.all(toolResults().map(keptIn))).toEqual([
    ["deep/er/offer.docx", "gone.pdf"],
    [],
    [],
    [],
    [],
  ]);
  await writeFile(path.join(cwd, "later"), "");
  while ((await readFile(path.join(cwd, "kept.docx"), "utf8")) !== "later\n");
  await prompt("Thanks");
  // The last request carries the whole chat. The first two names come from the earlier result; the
  // other two are files that changed after their commands had reported. A name reported twice
  // would fail here, too.
  expect(
    await keptIn(
      model.requests
        .at(-1)
        ?.messages.map(({ content }) => content)
        .join("\n"),
    ),
  ).toEqual(["deep/er/offer.docx", "gone.pdf", "kept.docx", "plan.docx"]);
});

test("files get other names unasked, unless one would be replaced or each change is asked about", async () => {
  const use = (command: string) => ({ tool: "run_command", input: { command } });
  const { cwd, prompt, runtime, toolResults } = await startConversation(
    [
      use("mv 'IMG 1.jpg' garden.jpg"),
      use("mv IMG2.jpg photos && mv -n IMG3.jpg photos/gate.jpg"),
      use("mkdir -p 2027/May && mv IMG4.jpg IMG5.jpg 2027/May && mv IMG6.jpg 2027"),
      use("mkdir -p Scans 'Old lists'; mv *.pdf Scans/\nmv a.csv b.csv 'Old lists'"),
      use("mkdir Empty && mv *.pdf Empty"),
      use("mv garden.jpg plan.txt"),
      use("mv garden.* .vscode/"),
      "Done.",
      use("mv garden.jpg house.jpg"),
      "Then not.",
    ],
    { answer: permit("reject_once") },
  );
  for (const folder of ["photos", ".vscode"]) await mkdir(path.join(cwd, folder));
  for (const name of [
    "IMG 1.jpg",
    "IMG2.jpg",
    "IMG3.jpg",
    "IMG4.jpg",
    "IMG5.jpg",
    "IMG6.jpg",
    "plan.txt",
    "1.pdf",
    "2.pdf",
    "a.csv",
    "b.csv",
  ])
    await writeFile(path.join(cwd, name), name);
  await prompt("Give them sensible names");
  const refused = expect.stringContaining("didn't allow");
  // Whoever is asked declines, so each sentence about a new name also shows that nobody was asked.
  // The fifth command finds no PDF left, since the fourth has moved them, and is answered without
  // a question. The last two are asked about: plan.txt exists already, and .vscode is a hidden
  // folder.
  expect(toolResults()).toEqual([
    "IMG 1.jpg is garden.jpg now.",
    "IMG2.jpg is photos/IMG2.jpg now.\nIMG3.jpg is photos/gate.jpg now.",
    "The folder 2027/May is there.\nIMG4.jpg is 2027/May/IMG4.jpg now.\nIMG5.jpg is 2027/May/IMG5.jpg now.\nIMG6.jpg is 2027/IMG6.jpg now.",
    [
      "The folder Scans is there.",
      "The folder Old lists is there.",
      "1.pdf is Scans/1.pdf now.",
      "2.pdf is Scans/2.pdf now.",
      "a.csv is Old lists/a.csv now.",
      "b.csv is Old lists/b.csv now.",
    ].join("\n"),
    expect.stringContaining("mv *.pdf Empty"),
    refused,
    refused,
  ]);
  const [renamed] = runtime.extensions("resourceDelta");
  expect(renamed).toMatchObject({ files: [{ path: "garden.jpg", change: "moved" }, { op: "remove" }] });
  expect(await readFile(path.join(cwd, "plan.txt"), "utf8")).toBe("plan.txt");
  expect(await readFile(path.join(cwd, "garden.jpg"), "utf8")).toBe("IMG 1.jpg");
  await prompt("Another one", { approval: "always" });
  expect(toolResults().at(-1)).toEqual(refused);
  // Two questions from the first prompt and one from the second, where even a free name is asked
  // about.
  expect(runtime.requests).toHaveLength(3);
});

test("a folder that is gone costs only the tools that need it", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [{ tool: "run_command", input: { command: "pwd" } }, { tool: "list_files", input: {} }, "It is gone."],
    { answer: permit("allow_once") },
  );
  // The folder goes after the session has started. Both tools report the error as their result,
  // and the turn still ends normally.
  await rm(cwd, { recursive: true });
  expect(await prompt("Where are we?")).toEqual({ stopReason: "end_turn" });
  expect(toolResults()).toEqual([expect.stringContaining("ENOENT"), expect.stringContaining("ENOENT")]);
});

test("a cancelled command leaves nothing running, not even what won't stop", async () => {
  const { cwd, prompt, runtime, session } = await startConversation(
    [{ tool: "run_command", input: { command: STUBBORN } }],
    { answer: permit("allow_once") },
  );
  const working = prompt("Run it");
  // The command's text has "up$((1 + 1))", so "up2" can only be output of the running shell, not
  // the command as an update repeats it.
  await runtime.until(() => JSON.stringify(runtime.updates).includes("up2"));
  const pids = await pidsIn(cwd);
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  // The shell ignores TERM, and the loop that it starts inherits that, so asking them to stop
  // isn't enough. The third process has left their group.
  await Promise.all(pids.map(untilDead));
});

// SIGKILL can't be caught, so in that case no handler in the runtime gets to clean up. In the last
// case nobody signals the runtime: it has to notice that the process named in its environment is
// gone, and end itself with its tools.
test.each(["SIGKILL", "SIGTERM", "its owner's end"])("tools never outlive the runtime (%s)", async (end) => {
  const owner = spawn("sleep", ["600"]);
  onTestFinished(() => void owner.kill());
  const { cwd, prompt, runtime } = await startConversation(
    [{ tool: "run_command", input: { command: STUBBORN } }],
    { answer: permit("allow_once"), environment: { CORVANE_DESKTOP_OWNER_PID: String(owner.pid) } },
  );
  // The runtime ends during this call, so its failure is expected and must not surface as an
  // unhandled rejection.
  void prompt("Run it").catch(() => undefined);
  await runtime.until(() => JSON.stringify(runtime.updates).includes("up2"));
  const pids = await pidsIn(cwd);
  // Listens before the end is brought about, as an exit that came earlier would never be seen.
  const ended = once(runtime.child, "exit");
  if (end.startsWith("SIG")) runtime.child.kill(end as NodeJS.Signals);
  else owner.kill();
  await ended;
  await Promise.all(pids.map(untilDead));
});

// The first ends in a comment, which would swallow anything that the wrapping script put after it
// on the same line. The second has quotes, backslashes and a variable of its own, and the third
// goes on after a pipe at the end of a line.
test.each([
  "cd site\nnpm test # all",
  "$env:MODE='1'; & 'C:\\Node\\node.exe' 'C:\\tool.mjs' list",
  "ls |\n  sort",
])("on Windows %j stays a command of its own", async (command) =>
  expect(await powerShellErrors(windowsScript(command))).toEqual([]),
);
