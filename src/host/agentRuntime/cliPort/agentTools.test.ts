import { expect, test } from "vitest";
import { agentExecutionHost, type AgentTools } from "./agentTools.ts";

const personal = ["companionMemoryTool", "personalWikiTool", "todayHomeTool", "keltTool"] as const;
const tools = {
  ...Object.fromEntries(personal.map((name) => [name, {}])),
  todayHomeTool: { setWorkbenchTurn: async () => "turn" },
  knowledgeTool: {},
} as unknown as AgentTools;

test.each([
  [{}, personal],
  [{ assistantConversation: true }, ["todayHomeTool", "keltTool"]],
  [{ roomConversation: true }, []],
] as const)("a conversation with %j gets, of its owner's own things, %j", (kind, expected) => {
  const request = { workspaceId: "w", cwd: "/work", verifiedCli: {}, ...kind } as never;
  const host = agentExecutionHost(tools, request, undefined);
  expect(personal.filter((name) => host?.[name])).toEqual(expected);
  expect(host?.knowledgeTool).toBeDefined();
});
