import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { AgentTurn } from "./agentTurn.ts";

test("an agent at work on a task gets the workspace's keys for its searches, and its user's variables for its commands", async () => {
  vi.stubEnv("BRAVE_SEARCH_API_KEY", "key");
  vi.stubEnv("REGION", "north");
  onTestFinished(() => void vi.unstubAllEnvs());
  const requests = new Map<string, ValueRecord>();
  const agent = {
    request: async (method: string, params: ValueRecord) => {
      requests.set(method, params);
      return { sessionId: "s", stopReason: "end_turn" };
    },
  };
  const agents = { take: () => agent, giveBack: () => undefined };
  const commandVariables = { REGION: "env-ref://REGION", KEY: "env-ref://BRAVE_SEARCH_API_KEY", TOKEN: "" };
  const work = { mcpServers: [], skills: [], answers: [], prompt: "Find the tides", userText: "" };
  const assignment = { ...work, commandVariables };
  const turn = new AgentTurn(assignment as never, {} as never, new AbortController().signal);
  await turn.run(agents as never, { workspace: "/w", sessionHome: "/s", inputs: [] } as never, {});
  expect(requests.get("session/new")).toMatchObject({
    _meta: { corvane: { runtimeEnvironment: { BRAVE_SEARCH_API_KEY: "key", BOCHA_API_KEY: "" } } },
  });
  expect(requests.get("session/new")).toHaveProperty("_meta.corvane.commandEnvironment", { REGION: "north" });
  const told = requests.get("session/prompt");
  expect(told).toHaveProperty("prompt.0.text", expect.stringContaining("variables: KEY, TOKEN."));
});
