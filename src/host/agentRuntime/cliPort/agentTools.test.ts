/*
 * Compares the readers of the host that agentExecutionHost builds with an expected value; the
 * request needs its workspace id to get a host.
 */
import { expect, test } from "vitest";
import { agentExecutionHost } from "./agentTools.ts";

test.each([
  [{}, "user"],
  [{ assistantConversation: true }, "phone"],
  [{ roomConversation: true }, "room"],
] as const)("the answers of a conversation with %j are read by: %s", (kind, readers) => {
  const request = { workspaceId: "w", cwd: "/work", verifiedCli: {}, ...kind } as never;
  expect(agentExecutionHost({}, request, undefined)?.readers).toBe(readers);
});
