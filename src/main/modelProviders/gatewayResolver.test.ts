/*
 * Runs the workspace model resolver against a fake control plane with a fixed list of providers
 * and a user who is signed in to w1 and w2. The create function builds a new resolver for each
 * use, and the answer about vision is the one thing that tests vary in it. The cases cover the
 * route and settings of a model, the refusals with their codes, the login that a bearer is loaded
 * under, and the difference between having no vision model and getting no answer.
 */
import type { AvailableModelProviderRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { expect, test } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { currentWorkbenchAccess, runWithWorkbenchAccess } from "../identity/ownerAccess.ts";
import { createWorkspaceModelResolver } from "./gatewayResolver.ts";

const capabilities = (efforts: readonly string[], rest = {}) => ({ reasoningEfforts: efforts, ...rest });

/**
 * Two entries offer DEEPSEEK's thinker, and the first must win: only it has the 9000 ms and the
 * 5000 tokens that the test expects. The effort "gone" is not among those of deepseek-chat, so it
 * must not come through.
 */
const entries: AvailableModelProviderRecord[] = [
  {
    provider: "OPENAI",
    models: ["gpt-5"],
    defaultModel: "gpt-5",
    isDefault: true,
    streamIdleTimeoutMs: null,
  },
  {
    provider: "DEEPSEEK",
    models: ["deepseek-chat", "thinker"],
    visionModels: ["thinker"],
    defaultModel: "",
    isDefault: false,
    streamIdleTimeoutMs: 9000,
    compatibilityProfile: "KIMI",
    modelRuntimeSettings: JSON.stringify({
      thinker: { reasoningEffort: "high", autoCompact: false },
      "deepseek-chat": { reasoningEffort: "gone" },
    }),
    modelCapabilityMatrix: JSON.stringify({
      DEEPSEEK: {
        thinker: capabilities(["low", "high"], { contextWindowTokens: 5000 }),
        "deepseek-chat": capabilities(["low"], { vision: false }),
      },
    }),
  },
  { provider: "DEEPSEEK", models: ["thinker"], defaultModel: "", isDefault: false },
  { provider: "CUSTOM", models: ["own"], defaultModel: "", isDefault: false, compatibilityProfile: "OPENAI" },
];

type Vision = { provider: string; model: string } | Error;

/**
 * A test that reaches the vision call without having set an answer fails with "unused".
 */
function create(vision: Vision = new Error("unused")) {
  const client = {
    listAvailableModelsV1: async () => entries,
    resolveModelPurposeV1: async () => {
      if (vision instanceof Error) throw vision;
      return vision;
    },
  };
  // The token is the id of the login that it is loaded under, which makes the binding of a bearer
  // visible.
  const identity = {
    status: async () => testSignedInState(["w1", "w2"]),
    loadAccessToken: async () => currentWorkbenchAccess()?.loginSessionId ?? "unbound",
  };
  return createWorkspaceModelResolver(client, identity, "https://api.example.com/base");
}

/**
 * A call that succeeds gives its own value, so a refusal that doesn't happen can't pass for the
 * expected code.
 */
const failureOf = (call: Promise<unknown>) => call.catch(({ message }: Error) => message);

test("a model resolves with its route and the workspace's settings for it", async () => {
  const resolve = (provider: string, model: string, reasoningEffort?: string) =>
    create().resolve({ workspaceId: "w1", provider, model, reasoningEffort });
  // The entry names the profile KIMI, yet DEEPSEEK is expected, so the provider goes before the
  // field.
  expect(await resolve("DEEPSEEK", "thinker")).toEqual({
    upstreamUrl:
      "https://api.example.com/base/v1/tenants/t1/workspaces/w1/model-providers/gateway/DEEPSEEK/chat/completions",
    loadBearer: expect.any(Function),
    vision: true,
    knownVision: true,
    compatibilityProfile: "DEEPSEEK",
    contextWindowTokens: 5000,
    autoCompact: false,
    autoCompactThresholdPercent: 80,
    reasoningEffort: "high",
    streamIdleTimeoutMs: 9000,
  });
  // The requested effort goes before the workspace's "high".
  expect((await resolve("DEEPSEEK", "thinker", "low")).reasoningEffort).toBe("low");
  const chat = await resolve("DEEPSEEK", "deepseek-chat");
  expect(chat).toMatchObject({ vision: false, knownVision: false, contextWindowTokens: 1_000_000 });
  expect(chat.reasoningEffort).toBeUndefined();
  const usual = await resolve("OPENAI", "gpt-5");
  // Nothing is recorded about this model's vision, so it may be tried with pictures without being
  // known to take them.
  expect(usual).toMatchObject({ vision: true, knownVision: false, contextWindowTokens: 400_000 });
  expect(usual.streamIdleTimeoutMs).toBeUndefined();
  expect((await resolve("CUSTOM", "own")).compatibilityProfile).toBe("CONSERVATIVE");
});

// w2 is refused here although the user belongs to it, because no access is bound. "GPT-5" fails on
// its case alone, and "none" is not one of thinker's two efforts.
test.each([
  ["w2", "OPENAI", "gpt-5", undefined, "WORKBENCH_MODEL_GATEWAY_WORKSPACE_DENIED"],
  ["w1", "IFLYTEK", "gpt-5", undefined, "WORKBENCH_MODEL_GATEWAY_WORKSPACE_DENIED"],
  ["w1", "OPENAI", "GPT-5", undefined, "WORKBENCH_MODEL_GATEWAY_MODEL_DENIED"],
  ["w1", "DEEPSEEK", "thinker", "none", "WORKBENCH_MODEL_REASONING_EFFORT_INVALID"],
])("in %s, %s %s with the effort %s is refused: %s", async (workspaceId, provider, model, effort, code) => {
  const request = { workspaceId, provider, model, reasoningEffort: effort };
  expect(await failureOf(create().resolve(request))).toBe(code);
});

test("work for another workspace goes on there, with the login that it began under", async () => {
  const owner = { tenantId: "t1", workspaceId: "w2", actorId: "ann" };
  const { loadBearer } = await runWithWorkbenchAccess({ owner, loginSessionId: "earlier" }, () =>
    create().resolve({ workspaceId: "w2", provider: "OPENAI", model: "gpt-5" }),
  );
  // The bound run is over by now, so without a binding of its own this would give "unbound".
  expect(await loadBearer()).toBe("earlier");
});

// An expected string is the message of a rejected call; undefined means that the call succeeded
// without a model.
test.each<[string, Vision, unknown]>([
  ["a model", { provider: "OPENAI", model: "eye" }, { provider: "OPENAI", model: "eye" }],
  ["one of a provider for other things", { provider: "IFLYTEK", model: "eye" }, undefined],
  ["none", Object.assign(new Error("none"), { code: "MODEL_PURPOSE_VISION_NOT_AVAILABLE" }), undefined],
  ["no answer", new Error("CONTROL_PLANE_UNREACHABLE"), "CONTROL_PLANE_UNREACHABLE"],
])("for pictures a workspace has %s", async (_name, vision, expected) => {
  expect(await failureOf(create(vision).resolveVision("w1"))).toEqual(expected);
});
