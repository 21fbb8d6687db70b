/*
 * Sends chat requests through a chat place to scripted providers, and checks both what the caller
 * gets back and what the provider was sent. One test drives whole agent sessions through
 * startAgent, others call the place's chat directly, and the last only works out waiting times. A
 * script is a list of replies used up in order, so the requests of a test have to match it in
 * number and order. The recorded refusals tell whether a request was taken at once or only after
 * an adjustment, and some tests send a second request to see what was learned from the first.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { describe, expect, onTestFinished, test } from "vitest";
import { startModel, type Reply } from "../../../../agent-runtime/testing/model.ts";
import { startRuntime, temporaryFolder } from "../../../../agent-runtime/testing/runtime.ts";
import { retryAfter } from "./errors.ts";
import { startChatPlace } from "../../testing/chatPlace.ts";
import { startStrictProvider, STRICT_PROVIDER_KEY, type StrictReply } from "../../testing/strictProvider.ts";

/** An agent, the gateway and a strict provider, as they work together. */
async function startAgent(script: readonly StrictReply[]) {
  const [place, strict, runtime, cwd, home] = await Promise.all([
    startChatPlace(),
    startStrictProvider(script),
    startRuntime(),
    temporaryFolder(),
    temporaryFolder(),
  ]);
  onTestFinished(strict[Symbol.dispose]);
  const provide = (provider: ModelProviderId, model: string) =>
    place.provide({
      provider,
      baseUrl: strict.baseUrl(provider),
      apiKey: STRICT_PROVIDER_KEY,
      models: [model],
    });
  // The runtime is pointed at the place and gets the place's token; the provider's own key and
  // address are given only to provide. The home is the same for each provider, which lets another
  // runtime load a session that the first one opened.
  const settingsFor = (provider: string, model: string) => ({
    CORVANE_SESSION_HOME: home,
    CORVANE_WORKSPACE_MODEL_BASE_URL: place.url(provider),
    CORVANE_WORKSPACE_MODEL_API_KEY: place.accessToken,
    CORVANE_WORKSPACE_MODEL_ID: model,
    CORVANE_WORKSPACE_MODEL_PROFILE: provider,
    CORVANE_WORKSPACE_MODEL_VISION: "true",
  });
  // Loading a session again with other settings is how a test changes its model midway. The folder
  // stays the same, and target names the runtime that takes the session over.
  const load = (sessionId: string, runtimeEnvironment: object, target = runtime) =>
    target.call("session/load", {
      sessionId,
      cwd,
      mcpServers: [],
      _meta: { corvane: { runtimeEnvironment } },
    });
  return { place, strict, runtime, cwd, provide, settingsFor, load };
}

const list = { name: "list_files", input: {} };
const read = (file: string) => ({ name: "read_file", input: { path: file } });

test.each<[ModelProviderId, string]>([
  ["OPENAI", "gpt-6.2-sol"],
  ["ANTHROPIC", "claude-opus-5-6"],
  ["MINIMAX", "MiniMax-M4"],
  ["GOOGLE", "gemini-4-hydrogen"],
  ["DEEPSEEK", "deepseek-flash"],
  ["KIMI", "kimi-k3.1-pro"],
])(
  "%s takes a long conversation, also after a restart and a change of the model",
  async (provider, model) => {
    // By prompt, the replies are used as 3 for "Read all", 2 for "And again", 2 for the other
    // model, 2 for the return, 1 for "/compact" and 2 for "Go on". A reply with calls makes the
    // agent run the tools and ask again, so a prompt ends at the first reply without calls. Adding
    // a turn means adding its replies at the same place.
    const { strict, runtime, cwd, provide, settingsFor, load } = await startAgent([
      { thought: "Look first.", text: "I'll look.", calls: [list, read("a.txt")] },
      { calls: [read("dot.png")] },
      { thought: "Easy.", text: "All read." },
      { thought: "Again.", calls: [list] },
      { text: "The same." },
      { text: "I see.", calls: [list] },
      { text: "From another model." },
      { thought: "Back.", calls: [list] },
      { text: "Still there." },
      { text: "They read files." },
      { thought: "Anew.", text: "Now,", calls: [list, list] },
      { text: " done." },
    ]);
    await writeFile(path.join(cwd, "a.txt"), "milk");
    await writeFile(path.join(cwd, "dot.png"), "not looked at by this server");
    provide(provider, model);
    // It has to differ from the provider under test, so that the history written with one is sent
    // to another and then back.
    const other = provider === "KIMI" ? "DEEPSEEK" : "KIMI";
    provide(other, "other-model");
    const settings = settingsFor(provider, model);
    const session = await runtime.open(cwd, settings);
    await runtime.prompt(session, "Read all");
    expect(strict.refusals).toEqual([]);
    expect(runtime.said()).toBe("I'll look.All read.");
    expect(runtime.said("agent_thought_chunk")).toContain("Look first.");

    // A fresh runtime knows the session only from what is stored in the shared home, so it has to
    // be loaded before the first prompt.
    const next = await startRuntime();
    await load(session, settings, next);
    await next.prompt(session, "And again", { mode: "PLAN", requester: { displayName: "Lin" } });
    await load(session, settingsFor(other, "other-model"), next);
    await next.prompt(session, "What do you say?");
    await load(session, settings, next);
    await next.prompt(session, "And you?");
    await next.prompt(session, "/compact");
    await next.prompt(session, "Go on");
    expect(strict.refusals).toEqual([]);
    // The gap before "Now, done." leaves room for whatever is said while compacting; the s flag
    // lets it span lines.
    expect(next.said()).toMatch(/^The same\.I see\.From another model\.Still there\..*Now, done\.$/s);
  },
);

const ask = { messages: [{ role: "user", content: "Go" }] };

describe.each<[ModelProviderId, string, refusal: string]>([
  // It ends its refusals regularly, and marks their text.
  ["OPENAI", "gpt-6.2-sol", "stop"],
  ["ANTHROPIC", "claude-opus-5-6", "content_filter"],
  ["GOOGLE", "gemini-4-hydrogen", "content_filter"],
])("%s", (provider, model, refusal) => {
  async function startPlace(script: readonly StrictReply[]) {
    const [place, strict] = await Promise.all([startChatPlace(), startStrictProvider(script)]);
    onTestFinished(strict[Symbol.dispose]);
    place.provide({
      provider,
      baseUrl: strict.baseUrl(provider),
      apiKey: STRICT_PROVIDER_KEY,
      models: [model],
    });
    return { ...place, strict };
  }

  test("an answer that ends early says how", async () => {
    const ends = ["length", "refusal", "error", "broken"] as const;
    const { chat } = await startPlace(ends.map((end) => ({ text: "So", end })));
    const answers: unknown[] = [];
    // One request at a time, so that each meets the reply meant for it and the answers come in the
    // order of ends.
    for (const _ of ends) {
      const response = await chat(provider, { model, ...ask });
      const { choices, error } = (await response.json()) as ValueRecord;
      // A finished answer has a finish_reason, even if it was cut short. An error has no choices,
      // so its status and code are noted instead: "length" gives "length", while "broken" gives
      // 502 with MODEL_PROVIDER_UNREACHABLE.
      answers.push(valueAt(choices, 0, "finish_reason") ?? [response.status, valueAt(error, "code")]);
    }
    expect(answers).toEqual([
      "length",
      refusal,
      [502, expect.stringMatching(/server_error|overloaded_error|UNAVAILABLE/)],
      [502, "MODEL_PROVIDER_UNREACHABLE"],
    ]);
  });

  test("a caller of chat completions finds what it expects, whatever its tools look like", async () => {
    const calls = [{ name: "look", input: { at: "x" } }];
    // The first reply answers the chat request and the second the title request further down,
    // which goes to the same provider.
    const { chat, strict, client, tenantId, workspaceId, accessToken } = await startPlace([
      { thought: "Hm.", text: "Look", calls },
      { text: "A title" },
    ]);
    // There is no type at the top, only alternatives, and one of them has no properties. The empty
    // list of refusals at the end shows that the provider gets a form it takes at the first
    // attempt.
    const parameters = { anyOf: [{ properties: { at: { type: "string" } } }, { required: ["at"] }] };
    const tools = [{ type: "function", function: { name: "look", description: "Looks", parameters } }];
    // The conversation opens with the assistant, which the provider must be able to take as well.
    const messages = [{ role: "assistant", content: "What shall I look at?" }, ...ask.messages];
    const answer = await (await chat(provider, { model, messages, tools, max_tokens: 500 })).json();
    expect(answer).toMatchObject({
      object: "chat.completion",
      choices: [
        {
          finish_reason: "tool_calls",
          message: {
            content: "Look",
            reasoning_content: "Hm.",
            tool_calls: [{ type: "function", function: { name: "look", arguments: '{"at":"x"}' } }],
          },
        },
      ],
      usage: { prompt_tokens: 100, completion_tokens: 10, prompt_tokens_details: { cached_tokens: 60 } },
    });
    const request = { content: "Paint" };
    const title = await client.generateWorkItemTitleV1(tenantId, workspaceId, request, accessToken);
    expect(title).toEqual({ title: "A title" });
    expect(strict.refusals).toEqual([]);
  });
});

test("a server of one's own gets the thoughts that it asks for", async () => {
  const [{ provide, chat }, strict] = await Promise.all([startChatPlace(), startStrictProvider([])]);
  onTestFinished(strict[Symbol.dispose]);
  provide({ baseUrl: strict.baseUrl("CUSTOM"), apiKey: STRICT_PROVIDER_KEY, models: ["m"] });
  // The assistant's message with this call carries no reasoning_content, and that is what the
  // server refuses.
  const call = { id: "1", type: "function", function: { name: "look", arguments: "{}" } };
  const messages = [
    ...ask.messages,
    { role: "assistant", content: "", tool_calls: [call] },
    { role: "tool", tool_call_id: "1", content: "Seen." },
  ];
  // The first request is refused once and succeeds with "withThoughts". That adjustment is
  // remembered for the model and not for one conversation, so the second request starts with it
  // and the list still holds a single refusal.
  for (const _ of ["first", "second"])
    expect((await chat("CUSTOM", { model: "m", stream: true, messages })).status).toBe(200);
  expect(strict.refusals).toEqual([expect.stringContaining("reasoning_content")]);
});

test.each<ModelProviderId>(["OPENAI", "ANTHROPIC", "GOOGLE", "DEEPSEEK", "CUSTOM"])(
  "%s gets a plain schema when it can't read a tool's own",
  async (provider) => {
    const [{ provide, chat }, strict] = await Promise.all([startChatPlace(), startStrictProvider([])]);
    onTestFinished(strict[Symbol.dispose]);
    provide({ provider, baseUrl: strict.baseUrl(provider), apiKey: STRICT_PROVIDER_KEY, models: ["m"] });
    // Each part here is something that a plain schema lacks: a reference, a list of types, a rule
    // for property names and a fixed value.
    const parameters = {
      type: "object",
      properties: { by: { $ref: "#/$defs/by", description: "Fields" }, at: { type: ["string", "null"] } },
      $defs: { by: { type: "object", propertyNames: { pattern: "^x" }, properties: { x: { const: 1 } } } },
    };
    const tools = [{ type: "function", function: { name: "sort", description: "Sorts", parameters } }];
    expect((await chat(provider, { model: "m", stream: true, ...ask, tools })).status).toBe(200);
    expect(strict.refusals).toHaveLength(1);
    const sent = JSON.stringify(strict.requests.at(-1)?.body);
    // The reference is replaced by what it points to and keeps its description, ["string", "null"]
    // becomes "string", and const and propertyNames are gone. This compares text, so the order of
    // the keys counts too.
    expect(sent).toContain(
      '"properties":{"by":{"type":"object","description":"Fields","properties":{"x":{}}},"at":{"type":"string"}}',
    );
    // Other conversations keep what their tools say.
    const detailed = { type: "object", properties: { x: { const: 1 } } };
    const others = [{ type: "function", function: { name: "pick", parameters: detailed } }];
    // Plain schemas are remembered by the model and the first two messages. "Pick" instead of "Go"
    // makes this another conversation, so the tool's const has to arrive unchanged; with the same
    // messages it would be stripped from the start.
    const messages = [{ role: "user", content: "Pick" }];
    await chat(provider, { model: "m", stream: true, messages, tools: others });
    expect(JSON.stringify(strict.requests.at(-1)?.body)).toContain('"x":{"const":1}');
  },
);

test("what another account's key has encrypted is left out once the provider refuses it", async () => {
  const done: Reply = (response) => response.end('data: {"type":"response.completed","response":{}}\n\n');
  // Three replies for two chat calls: the refusal and the repeated attempt belong to the first
  // call, the last reply to the second.
  const { requests, environment } = await startModel([
    (response) =>
      response
        .writeHead(400)
        .end('{"error":{"code":"invalid_encrypted_content","message":"The encrypted content is invalid."}}'),
    done,
    done,
  ]);
  const { provide, chat } = await startChatPlace();
  const model = "gpt-6.2-sol";
  provide({ provider: "OPENAI", baseUrl: environment.CORVANE_WORKSPACE_MODEL_BASE_URL, models: [model] });
  const openai = [{ type: "reasoning", id: "rs_1", summary: [], encrypted_content: "secret" }];
  const messages = [...ask.messages, { role: "assistant", content: "Gone", extra_content: { openai } }];
  // Both calls share their first two messages and differ only in the third, so they count as one
  // conversation. "encrypted_content" in the refusal selects "withoutOwnItems", which the second
  // call then has from the start: the item is sent once and left out twice.
  for (const words of ["On", "And on"]) {
    const content = { role: "user", content: words };
    expect((await chat("OPENAI", { model, messages: [...messages, content] })).status).toBe(200);
  }
  const sent = requests.map((request) => JSON.stringify(request).includes("secret"));
  expect(sent).toEqual([true, false, false]);
});

// A retry-after header is passed on as it is. A reset time counts only when nothing remains:
// "1m30s" gives 60 + 30 = "90", but with 5 tokens left there is no wait to report. The delay in an
// error's details is read from the body and loses its unit.
test.each([
  [{ "retry-after": "7" }, "{}", "7"],
  [{ "x-ratelimit-remaining-tokens": "0", "x-ratelimit-reset-tokens": "1m30s" }, "{}", "90"],
  [{}, '{"error":{"details":[{"retryDelay":"34.5s"}]}}', "34.5"],
  [{ "x-ratelimit-remaining-tokens": "5", "x-ratelimit-reset-tokens": "9s" }, "{}", undefined],
])("a busy provider that says %j %s is left alone for %s seconds", (headers, body, expected) => {
  expect(retryAfter(headers, body, 0)).toBe(expected);
});
