/*
 * Runs content summaries through a real client and control plane against a scripted model, to pin
 * down how askModel handles bad answers. Each test queues replies, connects the model and then
 * checks both the result and the requests that the model received.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  directOperations,
  type ContentSummaryRequest,
} from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, test } from "vitest";
import { startModel, streamHeaders, words, type Reply } from "../../agent-runtime/testing/model.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { connectTestModel } from "./testing/connectTestModel.ts";

/**
 * Replies are used up in order, one per request. Connecting is a separate step, so that a test can
 * also ask while the workspace has no model.
 */
async function startSummaries(...replies: Reply[]) {
  const { plane, scope } = await startTestWorkspace();
  const direct = createOperationClient(directOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const model = await startModel(replies);
  return {
    requests: model.requests,
    connect: () => {
      const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
      connectTestModel(plane, scope, { baseUrl, models: ["swift"] });
    },
    summarize: async (mode: ContentSummaryRequest["mode"]) => {
      const request = { mode, locale: "en-US", content: 'Ann: "the report is late"' } as const;
      const { tenantId, workspaceId, accessToken } = scope;
      return (await direct.generateContentSummary(tenantId, workspaceId, request, accessToken)).summary;
    },
  };
}

// The first two replies serve one summary and the last two the next, each an answer and its
// correction.
test("a model corrects an answer once, and only then is it given up", async () => {
  const { connect, requests, summarize } = await startSummaries(
    '{"summary": 7}',
    '<think>{"summary"…</think>```json\n{"summary": " The report is late. "}\n```',
    "I can't.",
    "{}",
  );
  // No model is connected yet, so this fails before any request and uses up no reply.
  await expect(summarize("GROUP_CHAT")).rejects.toMatchObject({ status: 409, code: "MODEL_REQUIRED" });
  connect();
  expect(await summarize("GROUP_CHAT")).toBe("The report is late.");
  // The second request quotes the schema's issues, which tell the model that summary must be a
  // string.
  expect(requests[1]?.messages[0]?.content).toMatch(/"expected":"string".*"path":\["summary"\]/);
  await expect(summarize("WORK_PROGRESS")).rejects.toMatchObject({ code: "MODEL_ANSWER_INVALID" });
  // Two requests for each of the two summaries; a third attempt would make more.
  expect(requests).toHaveLength(4);
});

// Asking again would likely be cut off again, so the truncation is reported although a second
// attempt remains.
test("an answer that is cut off isn't sent back to be corrected", async () => {
  const { connect, requests, summarize } = await startSummaries((response) => {
    const end = 'data: {"choices":[{"index":0,"delta":{},"finish_reason":"length"}]}\n\n';
    response.writeHead(200, streamHeaders).end(words('{"summary": "The rep') + end);
  });
  connect();
  await expect(summarize("GROUP_CHAT")).rejects.toMatchObject({ code: "MODEL_PROVIDER_OUTPUT_TRUNCATED" });
  expect(requests).toHaveLength(1);
});

// The words around the JSON are ignored, and the object found comes back serialized, hence the
// parse.
test("for the daily brief the content is the whole prompt, and the summary a JSON text", async () => {
  const { connect, requests, summarize } = await startSummaries('Here it is: {"cards": [{"title": "Late"}]}');
  connect();
  expect(JSON.parse(await summarize("TODAY_BRIEF"))).toEqual({ cards: [{ title: "Late" }] });
  // No instructions or date are added to the content, unlike in the other modes.
  expect(requests[0]?.messages).toEqual([{ role: "user", content: 'Ann: "the report is late"' }]);
});
