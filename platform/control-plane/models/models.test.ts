/*
 * Runs the models module through a real control plane, with a scripted HTTP server as the
 * provider. The tests follow a chat from the list of models to the provider and back: the fallback
 * without a provider, unchanged chunks, translated errors and aborted requests. Where a test
 * passes several replies, they answer its requests in turn, so the order of the calls matters.
 */
import type { ServerResponse } from "node:http";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { expect, test, vi } from "vitest";
import { startModel, streamHeaders, type Reply } from "../../agent-runtime/testing/model.ts";
import { startChatPlace } from "./testing/chatPlace.ts";

const hello = { model: "swift", messages: [{ role: "user", content: "hello" }] };

/** A workspace whose only provider gives these replies. */
async function startProvider(...replies: Reply[]) {
  const place = await startChatPlace();
  const model = await startModel(replies);
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  // The address ends in the path of chat completions on purpose: forwardChat must cut it off
  // before it adds its own, or no request would arrive where it should.
  place.provide({
    baseUrl: `${baseUrl}/chat/completions`,
    apiKey: "sk-secret",
    models: ["swift", "deep"],
    visionModels: ["deep"],
  });
  return { ...place, requests: model.requests };
}

test("without a provider there is a model made of rules, and it says so", async () => {
  const { client, tenantId, workspaceId, accessToken, chat } = await startChatPlace();
  const [entry] = await client.listAvailableModelsV1(tenantId, workspaceId, accessToken);
  // The fallback uses a provider id that clients already know, so they need no special case for
  // it.
  expect(isWorkspaceModelProvider(entry?.provider)).toBe(true);
  const model = entry?.models[0];
  const ask = async (content: string, more = {}) => {
    const response = await chat(entry?.provider ?? "", {
      model,
      messages: [{ role: "user", content }],
      ...more,
    });
    return response.text();
  };
  const { choices } = JSON.parse(await ask("who are you?"));
  expect(choices[0]).toMatchObject({
    finish_reason: "stop",
    message: { content: expect.stringContaining("not a language model") },
  });
  // Streamed, the whole answer is one delta and the closing mark, with nothing before or after.
  expect(await ask("who are you?", { stream: true })).toMatch(/^data: \{.*"delta".*\n\ndata: \[DONE\]\n\n$/s);
  const parameters = { properties: { path: {}, content: {} }, required: ["path", "content"] };
  const tools = [{ type: "function", function: { name: "write_file", parameters } }];
  // The only tool on offer is write_file, and the reply has to say what is lacking instead of
  // pretending to have done the work.
  expect(await ask("Overwrite notes.md: two", { tools })).toContain("doesn't give me the tool");
  // A programmatic request, which must not get the fallback reply.
  expect(JSON.parse(await ask("Summarise this conversation as JSON: …")).choices[0].message).toMatchObject({
    content: "",
    refusal: expect.any(String),
  });
  expect(await ask("how do I connect a model?")).toContain("Settings → AI models");
  // The fallback can chat but doesn't stand in for a purpose, so callers learn that no real model
  // is there.
  const purpose = client.resolveModelPurposeV1(tenantId, workspaceId, "WORKSPACE_UTILITY", accessToken);
  await expect(purpose).rejects.toMatchObject({ code: "MODEL_PURPOSE_NOT_AVAILABLE" });
});

test("a workspace has the models of its providers", async () => {
  const { client, tenantId, workspaceId, accessToken, chat, requests } = await startProvider("Hi.");
  const entries = await client.listAvailableModelsV1(tenantId, workspaceId, accessToken);
  expect(entries).toMatchObject([
    {
      provider: "CUSTOM",
      models: ["swift", "deep"],
      visionModels: ["deep"],
      defaultModel: "swift",
      isDefault: true,
    },
  ]);
  const vision = await client.resolveModelPurposeV1(tenantId, workspaceId, "WORKSPACE_VISION", accessToken);
  // Only "deep" was provided as a vision model, so the purpose passes over "swift", the default.
  expect(vision).toEqual({ provider: "CUSTOM", model: "deep" });
  expect(await (await chat("CUSTOM", hello)).text()).toContain("[DONE]");
  // The body arrives as it was sent, without added fields.
  expect(requests).toEqual([hello]);
  // Nobody offers "other", and it isn't the model made of rules either, so the control plane
  // answers by itself.
  expect((await chat("CUSTOM", { ...hello, model: "other" })).status).toBe(404);
});

test("a provider's chunks are forwarded unchanged as they arrive", async () => {
  let provider: ServerResponse | undefined;
  // The chunk is broken JSON, which would fail if anything on the way had to understand it. It
  // also echoes the header, which shows that the key was sent.
  const { chat } = await startProvider((response, { headers }) => {
    provider = response.writeHead(200, streamHeaders);
    response.write(`data: {"broken ${headers.authorization}\n\n`);
  });
  const response = await chat("CUSTOM", hello);
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
  // The provider has not ended its response yet, so this read would hang if the answer were
  // collected first.
  expect((await reader?.read())?.value).toBe('data: {"broken Bearer sk-secret\n\n');
  provider?.destroy();
  // A connection that breaks off must reach the reader as an error, or half an answer would pass
  // for a whole one.
  await expect(reader?.read()).rejects.toThrow();
});

test("a provider's errors keep their messages, but never end the member's own login", async () => {
  // One reply for each call below: a dropped connection, a limit, a wrong key and a redirect.
  const { chat } = await startProvider(
    (response) => void response.destroy(),
    (response) => void response.writeHead(429, { "retry-after": "7" }).end("slowly"),
    (response) => void response.writeHead(401).end("wrong key sk-secret"),
    (response) => void response.writeHead(308, { location: "https://elsewhere.example.com" }).end(),
  );
  const gone = await chat("CUSTOM", hello);
  const code = "MODEL_PROVIDER_UNREACHABLE";
  expect([gone.status, await gone.json()]).toEqual([502, { error: { code, message: code, type: code } }]);
  const busy = await chat("CUSTOM", hello);
  const slowly = { error: { code: "HTTP_429", message: "slowly", type: "HTTP_429" } };
  expect([busy.status, busy.headers.get("retry-after"), await busy.json()]).toEqual([429, "7", slowly]);
  // A 401 would tell the client that its own login is over, so it becomes a 403. The key that the
  // provider repeats is blotted out of the message.
  const denied = await chat("CUSTOM", hello);
  expect([denied.status, await denied.json()]).toMatchObject([
    403,
    { error: { code: "MODEL_PROVIDER_AUTHENTICATION_FAILED", message: "wrong key [REDACTED]" } },
  ]);
  // The redirect isn't followed, since the key would go along to another address.
  expect((await chat("CUSTOM", hello)).status).toBe(404);
});

test("the provider's request is aborted when the client disconnects", async () => {
  const ended = vi.fn();
  // Never answers, and notes when its connection closes.
  const thinking = vi.fn((response: ServerResponse) => void response.on("close", ended));
  const { chat } = await startProvider(thinking, (response) => {
    thinking(response);
    response.writeHead(200, streamHeaders).write("data: {}\n\n");
  });
  const before = new AbortController();
  const silent = chat("CUSTOM", hello, before.signal);
  // Aborting any earlier could stop the request before it reaches the provider, and then there
  // would be no connection to see closing.
  await vi.waitFor(() => expect(thinking).toHaveBeenCalledTimes(1));
  before.abort();
  await expect(silent).rejects.toThrow();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(1));
  const amid = new AbortController();
  // Resolves as soon as the headers are there, so this abort falls into the middle of the body and
  // not before the answer.
  await chat("CUSTOM", hello, amid.signal);
  amid.abort();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2));
});
