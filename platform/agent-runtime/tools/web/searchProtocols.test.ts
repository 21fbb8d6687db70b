/*
 * Checks the web search tool against the wire formats of several services, with a local server in
 * place of the real ones. For each row of the table a scripted conversation searches twice: the
 * first reply holds a result, the second an error or a body without results. The request as the
 * server saw it and the two texts that the agent got are then compared with the row.
 */
import { text } from "node:stream/consumers";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { startConversation } from "../../testing/conversation.ts";

const page = { title: "Tides", url: "https://example.com/tides" };
const bearer = { authorization: "Bearer key" };

// The failed replies come with HTTP 200 too, so they can be told by their body alone. The excerpt
// shows which field counts: in the BOCHA row an empty summary gives way to the snippet, in the
// DEEPSEEK row a filled one goes before it.
test.each([
  {
    protocol: "BOCHA",
    sent: { route: "POST /v1/web-search", headers: bearer, body: { query: "tides", count: 3 } },
    found: {
      data: { webPages: { value: [{ name: "Tides", url: page.url, summary: "", snippet: "Daily." }] } },
    },
    excerpt: "Daily.",
    failed: { data: [{ id: "a-model" }] },
  },
  {
    protocol: "BRAVE",
    sent: {
      route: "GET /res/v1/web/search?q=tides&count=3&text_decorations=false",
      headers: { "x-subscription-token": "key" },
    },
    found: { type: "search", web: { results: [{ ...page, description: "Daily." }] } },
    excerpt: "Daily.",
    failed: { type: "ErrorResponse" },
  },
  {
    protocol: "EXA",
    sent: { route: "POST /search", headers: { "x-api-key": "key" }, body: { query: "tides", numResults: 3 } },
    found: { results: [{ ...page, text: "Daily." }] },
    excerpt: "Daily.",
    failed: { error: "No credits" },
  },
  {
    protocol: "DEEPSEEK",
    sent: { route: "POST /v1/tools/search", headers: bearer, body: { query: "tides", count: 3 } },
    found: { results: [{ ...page, snippet: "Tides …", summary: "Daily." }] },
    excerpt: "Daily.",
    failed: { error: { message: "Insufficient Balance" } },
  },
  {
    protocol: "DASHSCOPE",
    sent: {
      route: "POST /api/v1/services/aigc/text-generation/generation",
      headers: bearer,
      body: { model: "m", input: { messages: [{ content: "tides" }] }, parameters: { enable_search: true } },
    },
    found: { output: { search_info: { search_results: [page] } } },
    excerpt: "",
    failed: { output: { text: "From memory." } },
  },
])("the agent searches over $protocol, and a failed search is not an empty one", async (each) => {
  const replies = [each.found, each.failed];
  const requests: object[] = [];
  const baseUrl = await serve(async (request, response) => {
    const { method, url, headers } = request;
    requests.push({ route: `${method} ${url}`, headers, body: parseJson(await text(request)) });
    // Replies leave in the order of the requests, so the search for tides gets the result and the
    // one for waves the failure.
    response.end(JSON.stringify(replies.shift()));
  });
  const search = (query: string) => ({ tool: "web_search", input: { query, limit: 3 } });
  const service = { protocol: each.protocol, baseUrl, credential: "key", modelId: "m" };
  const { prompt, toolResults } = await startConversation([search("tides"), search("waves"), "Done."], {
    sessionSettings: { CORVANE_CUSTOM_WEB_SEARCH: JSON.stringify([service]) },
  });
  await prompt("Look it up");
  expect(requests[0]).toMatchObject(each.sent);
  // Without an excerpt the expected text would end in a line break, which trim takes off: the last
  // row looks for title and address alone.
  expect(toolResults()).toEqual([
    expect.stringContaining(`1. Tides\n${page.url}\n${each.excerpt}`.trim()),
    expect.stringContaining("Settings → Web search"),
  ]);
});
