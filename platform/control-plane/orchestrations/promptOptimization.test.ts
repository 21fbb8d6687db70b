/*
 * Runs prompt optimization against a scripted model and checks which requests are refused and that
 * a rewrite which loses a placeholder is asked for again.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { startModel } from "../../agent-runtime/testing/model.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

test("a rewritten prompt keeps the values that it refers to", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  // Answers are given in this order. The first lacks {{text}} and must be turned down, so the
  // second is the result.
  const model = await startModel([
    '{"prompt": "Summarise the text."}',
    '{"prompt": "Summarise {{text}} in two sentences."}',
  ]);
  const optimize = (provider: string, modelId: string) =>
    api.optimizeOrchestrationPrompt({ prompt: "sum up {{text}}", provider, modelId });
  // Must run before a model is connected, while the workspace has none to fall back on.
  await expect(optimize("", "")).rejects.toMatchObject({ code: "MODEL_PURPOSE_NOT_AVAILABLE" });
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["swift"],
  });
  await expect(optimize("CUSTOM", "other")).rejects.toMatchObject({ code: "MODEL_NOT_AVAILABLE" });
  expect(await optimize("CUSTOM", "swift")).toEqual({ prompt: "Summarise {{text}} in two sentences." });
  // The second request tells the model what its first answer lacked.
  expect(model.requests[1]?.messages[0]?.content).toContain("Keep these placeholders: {{text}}");
});
