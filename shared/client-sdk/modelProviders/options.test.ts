/*
 * Checks that `availableWorkbenchModelOptions` adds a provider's name only where several providers
 * offer a model of the same display name.
 */
import { expect, test } from "vitest";
import { availableWorkbenchModelOptions } from "./options.ts";

test("models of the same name tell their providers apart", () => {
  const entry = (provider: string, models: string[], displayName?: string) => ({
    provider,
    models,
    defaultModel: "",
    isDefault: false,
    ...(displayName !== undefined && {
      displayName,
      modelDisplayNames: { [models[0] ?? ""]: "deepseek-chat" },
    }),
  });
  // The ids differ, but `modelDisplayNames` shows the custom one as "deepseek-chat" too, so the
  // clash is one of names. "deepseek-reasoner" occurs once and stays bare.
  const options = availableWorkbenchModelOptions([
    entry("DEEPSEEK", ["deepseek-chat", "deepseek-reasoner"]),
    entry("CUSTOM", ["cvn-custom@a@deepseek-chat"], "Company gateway"),
  ]);
  expect(options.map(({ displayName }) => displayName)).toEqual([
    "deepseek-chat (DeepSeek)",
    "deepseek-reasoner",
    "deepseek-chat (Company gateway)",
  ]);
});
