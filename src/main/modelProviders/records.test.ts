/*
 * Checks how provider records are read from responses and how a save becomes settings. The first
 * tests give parseProvider and parseAvailableProvider a plain object with a small change, so that
 * a refusal can be traced to that change. The next ones do the same with providerSettings, and the
 * last ones send a payload through the bridge's builder, checker and reader to see the values that
 * come out.
 */
import { FIXED_BASE_URLS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { expect, test } from "vitest";
import { buildPayload, payloadReader } from "../../shared/ipc/contract.ts";
import { modelProvidersRequests } from "../../shared/modelProviders/requests.ts";
import { parseAvailableProvider, parseProvider } from "./records.ts";
import { providerSettings } from "./settings.ts";

/**
 * There is no settings key here, so each test has to add one. The repeated name and the leading
 * space are there for the normalising to remove.
 */
const stored = {
  provider: "minimax",
  credentialReference: "vault://a",
  models: ["b", " a", "b"],
  isDefault: true,
  enabled: true,
  version: 1,
};

test("a stored provider is normalised", () => {
  const record = parseProvider({
    ...stored,
    settings: { baseUrl: "https://api.minimax.io/v1/", disabledModels: "b,a\r\n", dimensions: "3" },
  });
  expect(record).toMatchObject({
    provider: "MINIMAX",
    baseUrl: FIXED_BASE_URLS.MINIMAX,
    models: ["a", "b"],
    disabledModels: ["a", "b"],
    modelPricing: "{}",
  });
  // It is an allowed setting key, so it does not refuse the record, but parseProvider does not
  // copy it.
  expect(record).not.toHaveProperty("dimensions");
});

test.each([
  [{ settings: { other: "" } }, "RESPONSE_INVALID"],
  [{ settings: {}, credentialReference: "sk-raw" }, "RESPONSE_INVALID"],
  [{ settings: {}, provider: "CUSTOM", credentialReference: "" }, "RESPONSE_INVALID"],
  [{ settings: { disabledModels: "c" } }, "RESPONSE_INVALID"],
  [{ settings: {}, provider: "OTHER" }, "UNSUPPORTED"],
  [{ settings: {}, models: [""] }, "MODEL_INVALID"],
  [{ settings: { baseUrl: "https://elsewhere.example" } }, "BASE_URL_DENIED"],
  [{ settings: { modelPricing: '{"a":{"mode":"PRICED"}}' } }, "PRICING_INVALID"],
])("a response with %j is refused whole", (change, code) => {
  // The change is spread last and wins over the stored value.
  expect(() => parseProvider({ ...stored, ...change })).toThrow(`DESKTOP_MODEL_PROVIDER_${code}`);
});

test("an available provider keeps only what belongs to its models", () => {
  const entry = {
    provider: "GLM",
    models: ["a"],
    defaultModel: "",
    isDefault: false,
    streamIdleTimeoutMs: null,
  };
  // Nothing is left to return: the name of a is a number, and b is not one of the models.
  expect(parseAvailableProvider({ ...entry, modelDisplayNames: { a: 1, b: "B" } })).not.toHaveProperty(
    "modelDisplayNames",
  );
  expect(() => parseAvailableProvider({ ...entry, defaultModel: "b" })).toThrow(
    "DESKTOP_AVAILABLE_MODELS_RESPONSE_INVALID",
  );
  // The smallest timeout that passes is 1.
  expect(() => parseAvailableProvider({ ...entry, streamIdleTimeoutMs: 0 })).toThrow(
    "DESKTOP_MODEL_PROVIDER_RESPONSE_INVALID",
  );
});

const input = {
  credential: "",
  baseUrl: "http://Host:80/v1/",
  modelId: "a",
  models: ["a"],
  disabledModels: [],
  isDefault: true,
  enabled: true,
};

test("a connection's save keeps the other connections' settings and drops unknown models", () => {
  // The first name belongs to connection x and its model a, the second is in the list passed as
  // the last argument, and "gone" is in neither, so two lines remain.
  const disabledModels = ["cvn-custom@x@a", "cvn-custom@y@b", "gone"];
  expect(
    providerSettings("CUSTOM", { ...input, customConnectionId: "x", disabledModels }, "", "CHAT", [
      "cvn-custom@y@b",
    ]),
  ).toMatchObject({
    baseUrl: "http://host/v1",
    disabledModels: "cvn-custom@x@a\ncvn-custom@y@b",
    customConnectionOperation: "UPSERT",
  });
});

test.each([
  [{ baseUrl: "" }, "BASE_URL_REQUIRED"],
  [{ baseUrl: "wss://host" }, "BASE_URL_DENIED"],
  [{ baseUrl: "https://user@host" }, "BASE_URL_DENIED"],
  [{ modelId: "b" }, "MODEL_INVALID"],
  [{ modelRuntimeSettings: '{"b":{}}' }, "RUNTIME_SETTINGS_INVALID"],
  [{ visionEnabledModels: ["a"], visionDisabledModels: ["a"] }, "CAPABILITY_CONFLICT"],
])("a save with %j is refused", (change, code) => {
  expect(() => providerSettings("QWEN", { ...input, ...change }, "", "CHAT", [])).toThrow(
    `DESKTOP_MODEL_PROVIDER_${code}`,
  );
});

/**
 * Follows a payload through the bridge's steps in their order: build, check, read. The reader
 * appends to the values array, which is then what the test inspects.
 */
function throughBridge(more: object) {
  const { configure } = modelProvidersRequests.requests;
  const payload = buildPayload(configure, ["w", "CUSTOM", { ...input, ...more }]);
  const reader = payloadReader(configure);
  const values: unknown[] = [];
  reader.check(payload);
  reader.read(payload, values, false);
  return values;
}

test("the bridge fills in what a page leaves out", () => {
  expect(throughBridge({ speechMode: "BATCH", workspaceVisionProvider: "GLM" })).toMatchObject([
    "w",
    "CUSTOM",
    {
      modelPricing: "{}",
      compatibilityProfile: "CONSERVATIVE",
      speechProtocol: "",
      workspaceVisionModel: "",
    },
    "CHAT",
  ]);
});

test.each([
  { customConnectionId: "x", customConnectionName: "" },
  { customMakeDefault: true },
  { speechLanguage: "en" },
  { webSearchProtocol: "TAVILY" },
  { employeeReplyEvaluationProvider: "GLM" },
  { moderationSettings: {} },
])("a payload with %j is refused", (more) => {
  // The error may come from any of the three steps in throughBridge; the test fixes the code, not
  // the step.
  expect(() => throughBridge(more)).toThrow("IPC_PAYLOAD_INVALID");
});
