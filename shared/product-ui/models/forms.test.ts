/*
 * Pins the rules behind the provider forms: which addresses are refused, which key is sent, what a
 * change of speech mode replaces, and how saved records are merged. The functions are called
 * directly, with real definitions and cut-down records, so nothing is rendered.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { allModelProviderDefinitions, type ModelProviderDefinition } from "./definitions.ts";
import {
  baseUrlFieldError,
  draftOf,
  providerFields,
  speechModeFormConfigurations,
  withSpeechMode,
} from "./forms.ts";
import { upsertProviderRecord, type ProductModelProviderRecord } from "./records.ts";
import { formatModelTestTime } from "./status.tsx";

// The scheme depends on the second value: wss is refused for an ordinary model, while for speech
// the last address fails over its user name instead.
test.each([
  [" ", false, "baseUrlRequired"],
  ["host/v1", false, "baseUrlInvalid"],
  ["wss://host", false, "baseUrlHttps"],
  ["ftp://host", true, "speechBaseUrl"],
  ["wss://me@host", true, "baseUrlCredentials"],
])("the address %j is refused", (value, isSpeech, key) => {
  expect(baseUrlFieldError(value, isSpeech)).toBe(`models.validation.${key}`);
});

test.each([
  ["http://localhost:11434/v1", "", "none"],
  ["http://localhost:11434/v1", "typed", "typed"],
  ["https://host/v1", "", "stored"],
])("a server at %s gets, with the key “%s” typed, “%s”", (baseUrl, apiKey, sent) => {
  const definition = allModelProviderDefinitions.find(
    ({ slug, capability }) => slug === "CUSTOM" && capability === "EMBEDDING",
  ) as ModelProviderDefinition;
  // The stored key belongs to this address. With another address and nothing typed, "none" is
  // expected, so the key isn't carried over to a different server.
  const settings = { baseUrl: "https://host/v1", credentialHint: "stored" };
  const record = { capability: "EMBEDDING", models: [], settings } as unknown as ProductModelProviderRecord;
  const target = { definition, record };
  expect(providerFields(target, { ...draftOf(target), baseUrl, apiKey })["apiKey"]).toBe(sent);
});

test("a speech mode takes its own defaults, but what was typed stays", () => {
  const deepgram = allModelProviderDefinitions.find(
    ({ slug }) => slug === "DEEPGRAM",
  ) as ModelProviderDefinition;
  const { mode, configurations } = speechModeFormConfigurations({ modelId: "own" }, deepgram);
  expect([mode, configurations.STREAMING.enabled, configurations.BATCH.enabled]).toEqual([
    "STREAMING",
    true,
    false,
  ]);
  // The address was never typed, so it changes to the batch default, while the model "own" is
  // kept.
  expect(withSpeechMode(deepgram, configurations.STREAMING, "STREAMING", "BATCH")).toEqual({
    baseUrl: deepgram.batchBaseUrl,
    modelId: "own",
  });
});

test("a new default takes the mark within its capability only", () => {
  const record = (provider: string, capability: string) =>
    ({ provider, capability, isDefault: true, version: 1 }) as ProductModelProviderRecord;
  // JINA loses the mark and goes from version 1 to 2. GLM for chat stays as it was despite having
  // the same provider, and the new record is added at the end.
  const merged = upsertProviderRecord(
    [record("JINA", "EMBEDDING"), record("GLM", "CHAT")],
    record("GLM", "EMBEDDING"),
  );
  expect(merged.map(({ isDefault, version }) => [isDefault, version])).toEqual([
    [false, 2],
    [true, 1],
    [true, 1],
  ]);
});

test("a test's time is relative for an hour", () => {
  // The tested moment is fixed at the epoch and the last argument is the current time in
  // milliseconds, so the real clock plays no part.
  const ago = (seconds: number) =>
    formatModelTestTime(new Date(0).toISOString(), "en-US", createTranslator("en-US"), seconds * 1000);
  // After two hours a clock time is expected; only its shape is matched because the hour depends
  // on the machine's time zone.
  expect([59, 61, 7200].map(ago)).toEqual(["Just now", "1 minute ago", expect.stringMatching(/^\d\d:\d\d/)]);
});
