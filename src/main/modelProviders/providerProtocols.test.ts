/*
 * Tests the desktop's model provider service together with a real control plane, while a local
 * server answers in place of the providers. The mock of node:https sends requests to that server
 * and keeps the intended host in a header, so each recorded route shows where the request was
 * meant to go. A test calls setUp, queues replies, acts through the returned helpers and then
 * compares the recorded requests. Replies are used up in order, so they must be queued in the
 * order of the calls. Soniox alone is played by a WebSocket server, which the form's address
 * points to.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, request, type IncomingMessage, type RequestOptions } from "node:http";
import { buffer } from "node:stream/consumers";
import {
  fixedBaseUrl,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { TEST_IMAGE } from "../../../platform/control-plane/models/testing/providerServer.ts";
import { DesktopMediaGenerationService } from "../../host/modelProviders/mediaGeneration.ts";
import { listen, serve } from "../../host/testing/httpServer.ts";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import type { ModelProviderConfigurationInput } from "../../shared/modelProviders/types.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopModelProviderService } from "./service.ts";

// These providers have fixed addresses, so every HTTPS request is diverted to the test's server.
const diverted = vi.hoisted(() => ({ origin: "" }));
// Vitest moves this call above the imports, so the factory can only use variables from vi.hoisted.
// Apart from request, the module stays as it is.
vi.mock("node:https", async (original) => ({
  ...(await original<object>()),
  // The origin is read at each request, because setUp fills it in later. Without agent: false, an
  // agent made for HTTPS could be applied to this plain HTTP request. The host stands after the
  // copied headers so that it wins over one among them.
  request: ({ host, pathname, search }: URL, { headers, ...options }: RequestOptions) =>
    request(diverted.origin + pathname + search, {
      ...options,
      agent: false,
      headers: { ...(headers as object), host },
    }),
}));

type Reply = readonly [status: number, body: unknown];

/** The service and a real control plane, with one provider that gives the queued replies in turn. */
async function setUp(provider: ModelProviderId, capability: ModelCapability) {
  const { plane, client, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const team = { name: "Team", slug: "team", workItemPrefix: "TEAM" };
  const { actorId, workspaces } = (await desktop.createWorkspace(team)) as SignedInState;
  const workspaceId = workspaces[0]?.id ?? "";
  const service = createDesktopModelProviderService(client, desktop, undefined, plane.baseUrl());
  const replies: Reply[] = [];
  const requests: { route: string; headers: IncomingMessage["headers"]; body: unknown }[] = [];
  diverted.origin = await serve(async (incoming, response) => {
    const { method, headers, url } = incoming;
    // Latin-1 turns each byte into exactly one character, so a binary body such as a WAV file can
    // be matched by position. Bodies that parse as JSON are recorded as values instead.
    const content = (await buffer(incoming)).toString("latin1");
    requests.push({ route: `${method} ${headers.host}${url}`, headers, body: parseJson(content) ?? content });
    // With the queue empty the answer is a 500, so an unplanned request fails at once and doesn't
    // hang.
    const [status, body] = replies.shift() ?? [500, {}];
    response.writeHead(status).end(JSON.stringify(body));
  });
  // A form that is complete for most cases; a test passes only the fields that matter to it, and
  // these win.
  const form = (more: Partial<ModelProviderConfigurationInput>): ModelProviderConfigurationInput => ({
    credential: "key",
    baseUrl: fixedBaseUrl(provider, capability) ?? "",
    modelId: "m",
    models: [],
    disabledModels: [],
    isDefault: true,
    enabled: true,
    ...more,
  });
  return {
    service,
    workspaceId,
    replies,
    requests,
    save: (more = {}) => service.configure(workspaceId, provider, form(more), capability),
    // Tests the form as a draft and gives the message, which is "OK" on success. The reply is left
    // out where the provider doesn't answer over HTTP.
    check: async (reply: Reply | undefined, more = {}) => {
      if (reply) replies.push(reply);
      return (await service.testDraft(workspaceId, provider, form(more), capability)).message;
    },
    // Runs a whole image job: it starts one, waits for its end and reads the file. A failed job
    // gives its error code instead of the bytes, so one helper serves both outcomes.
    generate: async (body: object) => {
      replies.push([200, body]);
      const generation = new DesktopMediaGenerationService(plane.baseUrl(), desktop, await temporaryFolder());
      const invoke = async (operation: Parameters<typeof generation.invoke>[2]) =>
        generation.invoke(workspaceId, actorId, operation, new AbortController().signal);
      const started = await invoke({ action: "start", request: { prompt: "A pier", aspectRatio: "3:2" } });
      const jobId = String(valueAt(started, "id"));
      // waitUntil repeats while the value is falsy, so the regular expression holds it back until
      // the status is final, and the finished job is what comes out.
      const job = await vi.waitUntil(async () => {
        const current = await invoke({ action: "read", jobId });
        return /SUCCEEDED|FAILED/.test(String(valueAt(current, "status"))) && current;
      });
      if (valueAt(job, "status") === "FAILED") return valueAt(job, "errorCode");
      return readFile(String(valueAt(await invoke({ action: "content", jobId }), "path")));
    },
  };
}

/**
 * Only the start is compared, as the message may go on after the code.
 */
const WRONG_KEY = expect.stringMatching(/^MODEL_PROVIDER_AUTHENTICATION_FAILED/);
const image = TEST_IMAGE.toString("base64");

// In each row, known answers a check with a good key, wrongKey one with a bad key, and generated
// and refused answer the image request. The HTTP status alone doesn't decide: GOOGLE reports a bad
// key with 400, and MINIMAX with 200 and the code 1004, while its 2013 counts as a good key. For
// STABILITY the ratio 3:2 has to become 1216 by 832.
test.each([
  {
    provider: "GOOGLE",
    known: { name: "models/m" },
    probe: "GET generativelanguage.googleapis.com/v1beta/models/m",
    wrongKey: [400, { error: { message: "API key not valid. Please pass a valid API key." } }],
    sent: {
      route: "POST generativelanguage.googleapis.com/v1beta/models/m:generateContent",
      headers: { "x-goog-api-key": "key" },
      body: {
        contents: [{ parts: [{ text: "A pier" }] }],
        generationConfig: { imageConfig: { aspectRatio: "3:2" } },
      },
    },
    generated: {
      candidates: [
        {
          content: {
            parts: [
              { thought: true, inlineData: { data: btoa("a sketch") } },
              { text: "Here it is." },
              { inlineData: { data: image } },
            ],
          },
        },
      ],
    },
    refused: { candidates: [{ finishReason: "IMAGE_SAFETY" }] },
  },
  {
    provider: "MINIMAX",
    known: { base_resp: { status_code: 2013 } },
    probe: "POST api.minimaxi.com/v1/image_generation",
    wrongKey: [200, { base_resp: { status_code: 1004 } }],
    sent: {
      route: "POST api.minimaxi.com/v1/image_generation",
      headers: { authorization: "Bearer key" },
      body: { model: "m", prompt: "A pier", aspect_ratio: "3:2", response_format: "base64" },
    },
    generated: { data: { image_base64: [image] }, base_resp: { status_code: 0 } },
    refused: { data: {}, metadata: { failed_count: "1" }, base_resp: { status_code: 0 } },
  },
  {
    provider: "STABILITY",
    known: [{ id: "m" }],
    probe: "GET api.stability.ai/v1/engines/list",
    wrongKey: [401, { name: "unauthorized" }],
    sent: {
      route: "POST api.stability.ai/v1/generation/m/text-to-image",
      headers: { authorization: "Bearer key", accept: "application/json" },
      body: { text_prompts: [{ text: "A pier" }], width: 1216, height: 832 },
    },
    generated: { artifacts: [{ base64: image, finishReason: "SUCCESS" }] },
    refused: { artifacts: [{ base64: image, finishReason: "CONTENT_FILTERED" }] },
  },
] as const)("$provider generates an image, and its refusal is no image", async (each) => {
  const { check, save, generate, requests } = await setUp(each.provider, "VISUAL");
  expect(await check([200, each.known])).toBe("OK");
  // The check worked on a draft; the image job needs a configuration that has been saved.
  await save({ models: ["m"] });
  // GOOGLE's reply has a sketch marked as thought before the real image, so taking the first
  // inline data would fail here.
  expect(await generate(each.generated)).toEqual(TEST_IMAGE);
  // Arrays must agree in length, so this also shows that saving sent nothing to the provider.
  expect(requests).toMatchObject([{ route: each.probe }, each.sent]);
  // STABILITY's refusal still contains an image, and only its finishReason tells that it must not
  // be used.
  expect(await generate(each.refused)).toBe("MEDIA_GENERATION_REJECTED");
  expect(await check(each.wrongKey)).toEqual(WRONG_KEY);
});

test("a failure of MiniMax's own does not pass for an accepted key", async () => {
  const { check } = await setUp("MINIMAX", "VISUAL");
  // The HTTP status is 200 here as well, so the code in the body has to keep this from ending as
  // "OK".
  expect(await check([200, { base_resp: { status_code: 1001 } }])).toMatch("MODEL_PROVIDER_UNREACHABLE");
});

test("moderation ignores the form's address, and is tested with the stored key", async () => {
  const { check, save, requests } = await setUp("OPENAI", "MODERATION");
  // This address must appear nowhere: the request below goes to api.openai.com.
  await save({ baseUrl: "https://other.example" });
  // The form's key is empty, so the "Bearer key" below can only come from the configuration saved
  // before.
  expect(await check([200, { results: [{ flagged: false }] }], { credential: "" })).toBe("OK");
  expect(requests).toMatchObject([
    {
      route: "POST api.openai.com/v1/moderations",
      headers: { authorization: "Bearer key" },
      body: { model: "m", input: "test" },
    },
  ]);
  expect(await check([401, { error: {} }])).toEqual(WRONG_KEY);
});

// Each row gives the addresses to expect, the pages sent back and the resulting list. For OPENAI,
// gpt-5 drops out for its shutdown date, while a null date does no harm, and the mini model comes
// last although it is the newest. ANTHROPIC's second address repeats the last_id of the first
// page, and its retired model is dropped. GOOGLE's embedding model fails by its method and the
// image model by its name. COHERE's empty page token means that there is no further page.
test.each<[ModelProviderId, sent: string[], pages: unknown[], models: string[]]>([
  [
    "OPENAI",
    ["api.openai.com/v1/models"],
    [
      {
        data: [
          { id: "gpt-5", created: 1, shutdown_date: "2026-12-11" },
          { id: "gpt-6.2-mini", created: 9 },
          { id: "gpt-6-luna", created: 3 },
          { id: "gpt-7", created: 5, shutdown_date: null },
          ...["gpt-image-2", "gpt-4o-mini-tts", "gpt-realtime", "whisper-1", "sora-2"].map((id) => ({ id })),
        ],
      },
    ],
    ["gpt-7", "gpt-6-luna", "gpt-6.2-mini"],
  ],
  [
    "ANTHROPIC",
    ["api.anthropic.com/v1/models?limit=1000", "api.anthropic.com/v1/models?limit=1000&after_id=claude-a"],
    [
      { data: [{ id: "claude-a", created_at: "2026-12-01T00:00:00Z" }], has_more: true, last_id: "claude-a" },
      {
        data: [{ id: "claude-sonnet-5-6" }, { id: "claude-b", lifecycle: "retired" }],
        has_more: false,
        last_id: "claude-b",
      },
    ],
    ["claude-sonnet-5-6", "claude-a"],
  ],
  [
    "GOOGLE",
    [
      "generativelanguage.googleapis.com/v1beta/models?pageSize=1000",
      "generativelanguage.googleapis.com/v1beta/models?pageSize=1000&pageToken=2",
    ],
    [
      {
        models: [
          { name: "models/gemini-embedding-001", supportedGenerationMethods: ["embedContent"] },
          { name: "models/gemini-3.1-flash-image", supportedGenerationMethods: ["generateContent"] },
        ],
        nextPageToken: "2",
      },
      { models: [{ name: "models/gemini-4-neon", supportedGenerationMethods: ["generateContent"] }] },
    ],
    ["gemini-4-neon"],
  ],
  [
    "COHERE",
    ["api.cohere.com/v1/models?page_size=1000&endpoint=chat"],
    [{ models: [{ name: "command-r", is_deprecated: true }, { name: "command-b" }], next_page_token: "" }],
    ["command-b"],
  ],
  [
    "SILICONFLOW",
    ["api.siliconflow.cn/v1/models?sub_type=chat"],
    [{ data: [{ id: "Qwen/Qwen4-72B-Instruct" }] }],
    ["Qwen/Qwen4-72B-Instruct"],
  ],
])("%s lists the models that can chat, all pages of them", async (provider, sent, pages, models) => {
  const { service, workspaceId, replies, requests } = await setUp(provider, "CHAT");
  replies.push(...pages.map((page) => [200, page] as const));
  // The list is fetched for a draft, before anything is saved, so no model is named yet.
  const draft = { credential: "key", baseUrl: fixedBaseUrl(provider, "CHAT") ?? "", modelId: "" };
  expect(await service.draftModels(workspaceId, provider, draft)).toEqual(models);
  // Compares order and number: a page too many or a wrong page token would show up here.
  expect(requests.map(({ route }) => route)).toEqual(sent.map((address) => `GET ${address}`));
});

test("what a provider tells of a model goes before what its name suggests", async () => {
  const { service, workspaceId, save, replies } = await setUp("ANTHROPIC", "CHAT");
  // A null entry counts as unsupported, so only low and max are left of the three.
  const effort = { low: { supported: true }, max: { supported: true }, xhigh: null };
  const capabilities = { image_input: { supported: false }, effort };
  const listed = [{ id: "claude-a", max_input_tokens: 300_000, capabilities }, { id: "claude-b" }];
  replies.push([200, { data: listed, has_more: false }]);
  // The form names no models, so those that available returns must come from the queued list.
  await save({ modelId: "" });
  const [entry] = await service.available(workspaceId);
  // claude-a says that it takes no images. claude-b says nothing about itself, so its name decides
  // and it counts as able to.
  expect(entry?.visionModels).toEqual(["claude-b"]);
  expect(valueAt(parseJson(entry?.modelCapabilityMatrix ?? ""), "ANTHROPIC")).toEqual({
    "claude-a": { reasoningEfforts: ["low", "max"], vision: false, contextWindowTokens: 300_000 },
    "claude-b": { reasoningEfforts: [], vision: true },
  });
});

// The successful replies contain no hits, because a search that finds nothing still proves the
// key. BRAVE answers a bad key with 422, which is recognized by the code in the body.
test.each([
  ["BOCHA", "POST api.bochaai.com/v1/web-search", { data: { webPages: null } }, [401, { code: "401" }]],
  [
    "BRAVE",
    "GET api.search.brave.com/res/v1/web/search?q=weather&count=1&text_decorations=false",
    { type: "search" },
    [422, { error: { code: "SUBSCRIPTION_TOKEN_INVALID" } }],
  ],
  ["DEEPSEEK", "POST api.deepseek.com/v1/tools/search", { results: [] }, [401, { error: {} }]],
] as const)("%s search is tested at its fixed address", async (provider, route, found, wrongKey) => {
  const { check, requests } = await setUp(provider, "WEB_SEARCH");
  // A search service has no model, so the form's usual "m" is cleared.
  expect(await check([200, found], { modelId: "" })).toBe("OK");
  expect(requests).toMatchObject([{ route }]);
  expect(await check(wrongKey, { modelId: "" })).toEqual(WRONG_KEY);
});

const opening = () => ({ sessionId: randomUUID(), sampleRate: 16_000, language: "en-US" });
/**
 * Audio travels as base64, and final marks the last piece of a dictation.
 */
const chunk = (text: string, final: boolean) => ({ audioBase64: btoa(text), final });

test("Deepgram takes a batch dictation as one WAV file", async () => {
  const { service, workspaceId, save, check, replies, requests } = await setUp("DEEPGRAM", "SPEECH");
  const form = { speechMode: "BATCH", baseUrl: "https://api.deepgram.com/v1/listen" };
  await save(form);
  replies.push([200, { results: { channels: [{ alternatives: [{ transcript: "Hello." }] }] } }]);
  // A batch needs no open stream: one call brings the session's data and the whole audio, already
  // marked as final.
  expect(await service.transcribeSpeech(workspaceId, { ...opening(), ...chunk("1234", true) })).toMatchObject(
    {
      text: "Hello.",
    },
  );
  // This sends the second of the requests compared below, the one that asks for language detection
  // and not for en-US.
  expect(await check([401, { err_code: "INVALID_AUTH" }], form)).toEqual(WRONG_KEY);
  // The pattern is the layout of a WAV file: "RIFF" and 40 more bytes make a header of 44, and the
  // four bytes of audio follow unchanged. The s flag is needed because header bytes may be line
  // breaks, which a dot would otherwise not match.
  expect(requests).toMatchObject([
    {
      route: "POST api.deepgram.com/v1/listen?model=m&language=en-US&smart_format=true",
      headers: { authorization: "Token key", "content-type": "audio/wav" },
      body: expect.stringMatching(/^RIFF.{40}1234$/s),
    },
    { route: expect.stringContaining("detect_language=true") },
  ]);
});

test("Soniox gets its key in the first message, and its final tokens replace its guesses", async () => {
  const { service, workspaceId, save, check } = await setUp("SONIOX", "SPEECH");
  const server = createServer();
  const sockets = new WebSocketServer({ server });
  // Ends connections that are still open when the test is over, also after a failed assertion.
  onTestFinished(() => sockets.clients.forEach((socket) => socket.terminate()));
  const configurations: unknown[] = [];
  sockets.on("connection", (socket) => {
    // Each message carries a token list, empty unless the caller gives one.
    const send = (message: object) => socket.send(JSON.stringify({ tokens: [], ...message }));
    // The reason is sent as an ordinary message before the socket closes, so the client has to
    // read it there.
    const refuse = (error_code: number, error_message: string) => {
      send({ error_code, error_message });
      socket.close();
    };
    // The first message is the configuration and not audio. The listener for audio is added only
    // once key and model have been accepted, so a refused connection never gets a transcript.
    socket.once("message", (first: Buffer) => {
      const configuration = parseJson(first.toString());
      configurations.push(configuration);
      if (valueAt(configuration, "api_key") !== "key") return refuse(401, "Invalid API key.");
      if (valueAt(configuration, "model") !== "m") return refuse(400, "Invalid model specified.");
      socket.on("message", (audio: Buffer) => {
        // An empty message marks the end of the audio; anything else comes back as its own
        // transcript.
        if (audio.length > 0) {
          // The second token is a guess without is_final. It comes with each piece of audio, and
          // "Hello there" below proves that neither " um" stays in the text.
          send({ tokens: [{ text: audio.toString(), is_final: true }, { text: " um" }] });
        } else {
          send({ finished: true });
          // Closes with a code other than the normal 1000. The finished message has already been
          // sent, so the client must not take this for a failure.
          socket.close(1001);
        }
      });
    });
  });
  const form = { speechMode: "STREAMING", baseUrl: (await listen(server)).replace("http", "ws") };
  await save(form);
  const { streamId } = await service.openSpeechStream(workspaceId, opening());
  // The stream must be open before this, as its id ties the pieces together. The final piece below
  // then ends it.
  await service.transcribeSpeechStream(workspaceId, streamId, chunk("Hello", false));
  expect(await service.transcribeSpeechStream(workspaceId, streamId, chunk(" there", true))).toMatchObject({
    text: "Hello there",
  });
  // A single configuration shows that both pieces went over one connection. Of en-US only the
  // language is passed on, as "en".
  expect(configurations).toMatchObject([
    { audio_format: "pcm_s16le", sample_rate: 16_000, num_channels: 1, language_hints: ["en"] },
  ]);
  // No reply is queued, since the answer comes over the socket. The server looks at the key first,
  // so the next check, with the good key, gets as far as the model.
  expect(await check(undefined, { ...form, credential: "wrong" })).toEqual(WRONG_KEY);
  expect(await check(undefined, { ...form, modelId: "other" })).toMatch("MODEL_NOT_AVAILABLE");
});
