import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { expect, onTestFinished, test } from "vitest";
import { startRuntime, temporaryFolder } from "../../../../agent-runtime/testing/runtime.ts";
import { startChatPlace } from "../../testing/chatPlace.ts";
import { startStrictProvider, STRICT_PROVIDER_KEY, type StrictReply } from "../../testing/strictProvider.ts";

/** An agent, the gateway and a strict provider, as they work together. */
async function startAgent(script: readonly StrictReply[]) {
  const [place, strict, runtime, cwd, home] = await Promise.all([
    startChatPlace(),
    startStrictProvider(script),
    startRuntime(),
    temporaryFolder(),
    temporaryFolder(),
  ]);
  onTestFinished(strict[Symbol.dispose]);
  const provide = (provider: ModelProviderId, model: string) =>
    place.provide({
      provider,
      baseUrl: strict.baseUrl(provider),
      apiKey: STRICT_PROVIDER_KEY,
      models: [model],
    });
  const settingsFor = (provider: string, model: string) => ({
    CORVANE_SESSION_HOME: home,
    CORVANE_WORKSPACE_MODEL_BASE_URL: place.url(provider),
    CORVANE_WORKSPACE_MODEL_API_KEY: place.accessToken,
    CORVANE_WORKSPACE_MODEL_ID: model,
    CORVANE_WORKSPACE_MODEL_PROFILE: provider,
    CORVANE_WORKSPACE_MODEL_VISION: "true",
  });
  const load = (sessionId: string, runtimeEnvironment: object, target = runtime) =>
    target.call("session/load", {
      sessionId,
      cwd,
      mcpServers: [],
      _meta: { corvane: { runtimeEnvironment } },
    });
  return { place, strict, runtime, cwd, provide, settingsFor, load };
}

const list = { name: "list_files", input: {} };
const read = (file: string) => ({ name: "read_file", input: { path: file } });

test.each<[ModelProviderId, string]>([
  ["OPENAI", "gpt-6.2-sol"],
  ["ANTHROPIC", "claude-opus-5-6"],
  ["MINIMAX", "MiniMax-M4"],
  ["GOOGLE", "gemini-4-hydrogen"],
  ["DEEPSEEK", "deepseek-flash"],
  ["KIMI", "kimi-k3.1-pro"],
])(
  "%s takes a long conversation, also after a restart and a change of the model",
  async (provider, model) => {
    const { strict, runtime, cwd, provide, settingsFor, load } = await startAgent([
      { thought: "Look first.", text: "I'll look.", calls: [list, read("a.txt")] },
      { calls: [read("dot.png")] },
      { thought: "Easy.", text: "All read." },
      { thought: "Again.", calls: [list] },
      { text: "The same." },
      { text: "I see.", calls: [list] },
      { text: "From another model." },
      { thought: "Back.", calls: [list] },
      { text: "Still there." },
    ]);
    await writeFile(path.join(cwd, "a.txt"), "milk");
    await writeFile(path.join(cwd, "dot.png"), "not looked at by this server");
    provide(provider, model);
    const other = provider === "KIMI" ? "DEEPSEEK" : "KIMI";
    provide(other, "other-model");
    const settings = settingsFor(provider, model);
    const session = await runtime.open(cwd, settings);
    await runtime.prompt(session, "Read all");
    expect(strict.refusals).toEqual([]);
    expect(runtime.said()).toBe("I'll look.All read.");
    expect(runtime.said("agent_thought_chunk")).toContain("Look first.");

    const next = await startRuntime();
    await load(session, settings, next);
    await next.prompt(session, "And again");
    await load(session, settingsFor(other, "other-model"), next);
    await next.prompt(session, "What do you say?");
    await load(session, settings, next);
    await next.prompt(session, "And you?");
    expect(strict.refusals).toEqual([]);
  },
);
