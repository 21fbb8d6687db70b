import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { expect, onTestFinished, test } from "vitest";
import { startModel, type Reply } from "../../../agent-runtime/testing/model.ts";
import { startChatPlace } from "../testing/chatPlace.ts";
import { startStrictProvider, STRICT_PROVIDER_KEY } from "../testing/strictProvider.ts";

const startPlace = async () => {
  const place = await startChatPlace();
  const { client, tenantId, workspaceId, accessToken } = place;
  const check = async (provider: ModelProviderId) =>
    (await client.testModelProviderCapabilityV1(tenantId, workspaceId, "CHAT", provider, accessToken))
      .message;
  return { ...place, check };
};

test.each<[ModelProviderId, string]>([
  ["OPENAI", "gpt-6.2-sol"],
  ["ANTHROPIC", "claude-sonnet-5-6"],
  ["GOOGLE", "gemini-4-hydrogen"],
  ["DEEPSEEK", "deepseek-flash"],
])("%s is tested with a stream and a tool, as an agent would use it", async (provider, model) => {
  const { provide, check } = await startPlace();
  const strict = await startStrictProvider([{ calls: [{ name: "read_file", input: { path: "a" } }] }]);
  onTestFinished(strict[Symbol.dispose]);
  provide({ provider, baseUrl: strict.baseUrl(provider), apiKey: STRICT_PROVIDER_KEY, models: [model] });
  // The refusals are compared together with the message, so a failure also shows what the strict
  // server objected to.
  expect([await check(provider), strict.refusals]).toEqual(["OK", []]);
  // The message `OK` alone wouldn't show that a tool was offered, so the recorded request is
  // checked as well.
  expect(JSON.stringify(strict.requests[0]?.body["tools"])).toContain("read_file");
});

test("a model that can't use tools is reported as such", async () => {
  const { provide, check } = await startPlace();
  const error = { message: "tools are not supported" };
  const refusal: Reply = (response) => response.writeHead(400).end(JSON.stringify({ error }));
  // The final `OK` matters: tools are blamed only once a request without them succeeds. If that
  // one were refused too, its own failure would be reported, with a different message.
  const { environment } = await startModel([refusal, refusal, "OK"]);
  provide({ baseUrl: environment.CORVANE_WORKSPACE_MODEL_BASE_URL, models: ["swift"] });
  expect(await check("CUSTOM")).toBe("MODEL_PROVIDER_TOOLS_UNSUPPORTED");
});
