/*
 * Plays a chat in which one command and one connector tool are refused for good, then repeats them
 * beside others. The number of requests to the host tells which calls raised a question.
 */
import { everythingOverStdio } from "@corvane/mcp/testing/servers.ts";
import { expect, test } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";

const run = (command: string) => ({ tool: "run_command", input: { command } });
const connector = (name: string, input: object) => ({ tool: `mcp__everything__${name}`, input });

test("a lasting refusal holds for that command or connector tool only, until the policy changes", async () => {
  const echo = connector("echo", { message: "again" });
  const chat = await startConversation(
    [
      [run("echo one"), connector("echo", { message: "hello" })],
      [run("echo one"), run("echo two"), echo, connector("get-sum", { a: 1, b: 2 })],
      "Done.",
      run("echo one"),
      "Done.",
    ],
    {
      answer: (method, params) =>
        permit(/echo one|: echo/.test(JSON.stringify(params)) ? "reject_always" : "allow_once")(method),
      mcpServers: [everythingOverStdio()],
    },
  );
  await chat.prompt("Go");
  const isRefusedForGood = expect.stringContaining("isn't asked again");
  // The first two results belong to the first answer. The connector tool stays refused even with
  // another message, while a command is refused only as it was written.
  expect(chat.toolResults().slice(2)).toEqual([
    isRefusedForGood,
    "two\n",
    isRefusedForGood,
    expect.stringContaining("3"),
  ]);
  // Two questions in each of the first two answers; the repeated calls add none.
  expect(chat.runtime.requests).toHaveLength(4);
  await chat.prompt("Again", { approval: "always" });
  // The changed policy lifts the refusal, so the same command is asked about again.
  expect(chat.runtime.requests).toHaveLength(5);
});
