/*
 * Pins which registry entry a provider and model resolve to, and the budget that comes with it.
 */
import { expect, test } from "vitest";
import { resolveModelRuntimeDefaults } from "./runtimeDefaults.ts";

// Near misses matter as much as matches: "gpt-5.4-turbo" fits neither the ids nor the prefixes of
// its family, nor "gpt-5-", and so falls back.
test.each([
  [" openai ", "GPT-5-Mini", "openai-gpt-5", 400_000],
  ["OPENAI", "gpt-5-chat-latest", "openai-gpt-5-chat", 128_000],
  ["OPENAI", "gpt-5.4-2026-01-15", "openai-gpt-5.4", 1_050_000],
  ["OPENAI", "gpt-5.4-turbo", undefined, 128_000],
  ["ANTHROPIC", "claude-opus-4-6-latest", "anthropic-current-million-token-models", 1_000_000],
  ["ANTHROPIC", "claude-3-haiku", "anthropic-standard-models", 200_000],
  ["GLM", "glm-5", "glm-200k-models", 200_000],
  ["GLM", "glm-5.4", undefined, 128_000],
  ["ANTHROPIC", "gpt-5", undefined, 128_000],
])("%s %s has the defaults of %s", (provider, model, entryId, contextWindowTokens) => {
  const { registryVersion, ...defaults } = resolveModelRuntimeDefaults(provider, model);
  // Checked apart from the rest, so a new registry version has to be entered here too.
  expect(registryVersion).toBe("2026-09-18.1");
  expect(defaults).toEqual({
    parameters: { contextWindowTokens, autoCompact: true, autoCompactThresholdPercent: 80 },
    ...(entryId === undefined ? { source: "fallback" } : { source: "registry", entryId }),
  });
});
