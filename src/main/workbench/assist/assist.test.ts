/*
 * Runs the follow-up and suggestion services on a real `UtilityModel`, with the client, the
 * identity and the global `fetch` replaced by stubs. Each test gives `setUp` the gateway's
 * responses in the order they are to be used, and `bodies` collects what was sent. The stubs share
 * the mutable `desktop` object, so a test can switch redaction on or change the login between
 * calls or in the middle of one.
 */
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { ControlPlaneWorkbenchFollowupService } from "./followupService.ts";
import { ControlPlaneWorkbenchPromptSuggestionService } from "./suggestionService.ts";
import { UtilityModel, type UtilityClient } from "./utilityModel.ts";

/**
 * `choice` is spread last, so a case can replace the finish reason or the whole message.
 */
const reply = (content: string, choice?: object) =>
  Response.json({ choices: [{ finish_reason: "stop", message: { content }, ...choice }] });

function setUp(responses: Response[], { provider = "CUSTOM", model = "m", efforts = [] as string[] } = {}) {
  const desktop = { isRedacted: false, sessionId: "login-1", whileChoosing: (): void => undefined };
  const bodies: Record<string, unknown>[] = [];
  vi.stubGlobal("fetch", async (_url: string, { body }: { body: string }) => {
    bodies.push(JSON.parse(body));
    // With the list used up this yields undefined, and reading `ok` from it throws, so an extra
    // request gets no usable reply.
    return responses.shift();
  });
  // The stub is global, so it has to be undone or it would reach into the next test.
  onTestFinished(() => void vi.unstubAllGlobals());
  const matrix = { [provider]: { [model]: { reasoningEfforts: efforts, maxOutputTokens: 900 } } };
  const client: UtilityClient = {
    manageFileDesensitizationGovernanceV1: async () => ({ preference: { enabled: desktop.isRedacted } }),
    resolveModelPurposeV1: async () => ({ provider, model }),
    async listAvailableModelsV1() {
      // `choose` awaits this listing before the service renews its scope, so a login changed here
      // falls between the first scope and that renewal.
      desktop.whileChoosing();
      const modelCapabilityMatrix = JSON.stringify(matrix);
      return [{ provider, models: [model], defaultModel: model, isDefault: true, modelCapabilityMatrix }];
    },
  };
  const identity = {
    status: async () => testSignedInState(["w1"]),
    requireSession: async () =>
      ({ actorId: "ann", sessionId: desktop.sessionId, accessToken: "token" }) as LoginSession,
  };
  const utility = new UtilityModel(client, identity, "http://127.0.0.1:9");
  const input = { prompt: "How far?", objective: "Sum up", history: [], locale: "en-US" } as const;
  const { signal } = new AbortController();
  return {
    desktop,
    bodies,
    followUp: (wanted?: WorkbenchModelSelection) =>
      new ControlPlaneWorkbenchFollowupService(utility).resolve("w1", "s1", input, wanted, signal),
    suggest: (canRetry = false) =>
      new ControlPlaneWorkbenchPromptSuggestionService(utility).suggest(
        "w1",
        [],
        "en-US",
        undefined,
        async () => canRetry,
      ),
  };
}

// The first case gets `max_completion_tokens` from its provider, the second from its model name,
// as its provider is CUSTOM. `minimal` wins over `low` although the model lists it second, because
// the utility model's own order decides. Without efforts no `reasoning_effort` is sent.
test.each([
  [
    { provider: "OPENAI", efforts: ["low", "minimal"] },
    { max_completion_tokens: 900, reasoning_effort: "minimal" },
  ],
  [{ model: "cvn-custom@c1@o3" }, { max_completion_tokens: 900 }],
  [
    { provider: "DEEPSEEK", efforts: ["high", "none"] },
    { max_tokens: 900, reasoning_effort: "none", thinking: { type: "disabled" } },
  ],
])("a follow-up queries %j with %j", async (option, expected) => {
  const { followUp, bodies } = setUp(
    [reply('```json\n{"kind":"question","reply":" Halfway. "}\n```')],
    option,
  );
  expect(await followUp()).toEqual({ kind: "question", reply: "Halfway." });
  expect(bodies).toEqual([
    { model: expect.any(String), stream: false, messages: expect.any(Array), ...expected },
  ]);
});

test("nothing is sent under redaction, to a model no longer offered, or after a new login", async () => {
  const { followUp, bodies, desktop } = setUp([]);
  // The listing offers only model `m`, so no option matches this one.
  expect(await followUp({ provider: "CUSTOM", model: "withdrawn" })).toBeUndefined();
  desktop.isRedacted = true;
  expect(await followUp()).toBeUndefined();
  desktop.isRedacted = false;
  desktop.whileChoosing = () => void (desktop.sessionId = "login-2");
  expect(await followUp()).toBeUndefined();
  expect(bodies).toEqual([]);
});

// `completionText` lets the quoted, `NONE` and password replies through, so their outcome is
// decided by the suggestion generator. The padded reply has a short text, but its whole body
// exceeds the limit.
test.each([
  [reply("“Chart it”"), "Chart it"],
  [reply("NONE"), null],
  [reply("Chart", { finish_reason: "length" }), null],
  [reply("", { message: { content: "Chart it", refusal: "No" } }), null],
  [reply("Chart it", { padding: "x".repeat(32_768) }), null],
  [reply("Log in with password=hunter2"), null],
  [new Response("{"), null],
])("a suggestion is only a complete, usable reply (%#)", async (response, suggestion) => {
  expect(await setUp([response]).suggest()).toBe(suggestion);
});

// A retry needs both a retryable status and permission. The good reply is queued in all three
// cases, so a retry sent wrongly would show up as `Chart it`.
test.each([
  [503, true, "Chart it"],
  [503, false, null],
  [500, true, null],
])("after status %i, with retries allowed %s, the suggestion is %j", async (status, canRetry, suggestion) => {
  expect(await setUp([new Response("", { status }), reply("Chart it")]).suggest(canRetry)).toBe(suggestion);
});
