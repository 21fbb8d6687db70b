/*
 * Starts a model discovery on a runtime and polls by request id until it completes, fails or runs
 * out of polls.
 */
import type { ModelDiscoveryApi } from "../api.ts";
import type { RuntimeChoice } from "./choices.ts";

/**
 * 60 waits of 500 ms mean giving up after about 30 seconds plus request time.
 */
const POLL_MS = 500;
const MAX_POLLS = 60;

export async function discoverModels(
  api: ModelDiscoveryApi,
  { runtimeId, provider }: RuntimeChoice,
): Promise<readonly string[]> {
  let result = await api.startRuntimeModelDiscovery(runtimeId, provider);
  for (let polls = 0; result.ok && result.status !== "COMPLETED"; polls += 1) {
    if (polls === MAX_POLLS) throw new Error("DESKTOP_AGENT_MODEL_DISCOVERY_FAILED");
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    result = await api.getRuntimeModelDiscovery(runtimeId, result.requestId);
  }
  if (!result.ok) throw new Error(result.message);
  return result.models;
}
