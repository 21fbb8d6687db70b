import { onTestFinished } from "vitest";
import { startScriptedProvider, type Reply } from "./scriptedProvider.ts";

export * from "./scriptedProvider.ts";

/** A model that returns the given replies in order, and records its requests. */
export async function startModel(replies: readonly Reply[]) {
  const left = [...replies];
  const provider = await startScriptedProvider(() => left.shift() ?? "(nothing more)");
  onTestFinished(provider[Symbol.dispose]);
  const environment = {
    CORVANE_WORKSPACE_MODEL_BASE_URL: provider.baseUrl,
    CORVANE_WORKSPACE_MODEL_API_KEY: "key",
    CORVANE_WORKSPACE_MODEL_ID: "test-model",
  };
  return { requests: provider.requests, environment };
}
