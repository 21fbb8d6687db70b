/*
 * Drives the chat program as a child process, writing to its input and reading its output as a
 * person at a terminal would. The checks wait for a part of the output, then look at the answer,
 * the folder on disk or the running processes. The second program gets the same root and folder as
 * the first, which has exited by then, so the earlier talk that it shows has outlived a process.
 */
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";

const PROGRAM = path.join(import.meta.dirname, "tools/chat.ts");

/** The chat program, and a person who writes and reads. */
function startChat(root: string, folder: string) {
  const chat = spawn(process.execPath, [PROGRAM, folder], {
    env: { ...process.env, CORVANE_DEV_INSTANCE_ROOT: root, CORVANE_DEV_API_URL: "" },
    stdio: ["pipe", "pipe", "inherit"],
  });
  onTestFinished(() => void chat.kill("SIGKILL"));
  let heard = "";
  chat.stdout.setEncoding("utf8").on("data", (piece: string) => (heard += piece));
  const until = (part: string) => vi.waitFor(() => expect(heard).toContain(part), { interval: 20 });
  return {
    chat,
    until,
    /** Writes a line, and gives what is answered up to there: the next prompt, if nothing else. */
    async say(line: string, part = "\n> "): Promise<string> {
      // Emptied before the line is written, or the previous prompt would end the wait at once.
      heard = "";
      chat.stdin.write(`${line}\n`);
      await until(part);
      return heard;
    },
    async end() {
      chat.stdin.end();
      await once(chat, "exit");
    },
  };
}

const processes = async () => (await promisify(execFile)("ps", ["-A", "-o", "args="])).stdout;

test.skipIf(process.platform === "win32")(
  "an agent works in a folder, asks before it runs a command, and goes on after a restart",
  async () => {
    const root = await temporaryFolder();
    const folder = path.join(root, "work");
    await mkdir(folder);
    const first = startChat(root, folder);
    await first.until("> ");
    await first.say("Make a file notes.md with hello world");
    expect(await readFile(path.join(folder, "notes.md"), "utf8")).toContain("hello world");
    // The command's text doesn't contain 42, so 42 in the next answer shows that a shell has
    // worked out 6 * 7.
    await first.say("Run the command echo $((6 * 7))", "\n  3  ");
    expect(await first.say("1")).toContain("42");
    await first.end();

    const second = startChat(root, folder);
    await second.until("42\n```\n> ");
    expect(await second.say("What is here?")).toContain("This folder has 1 file");

    // Nothing outlives the application, however it ends.
    const command = `sleep 4321.${process.pid}`;
    await second.say(`Run the command ${command}`, "\n  3  ");
    // Written directly, since `say` would wait for a prompt while the command still sleeps.
    second.chat.stdin.write("1\n");
    await vi.waitFor(async () => expect(await processes()).toContain(`\n${command}\n`));
    // SIGKILL can't be caught, so the program gets no chance to end its command itself.
    second.chat.kill("SIGKILL");
    await vi.waitFor(async () => {
      const running = await processes();
      // With line breaks on both sides, this matches a process whose arguments are just the
      // command, not a shell that has it among its own.
      expect(running).not.toContain(`\n${command}\n`);
      expect(running).not.toContain(root);
    });
  },
);
