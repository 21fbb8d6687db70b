/*
 * Exercises the broker over real HTTP: start puts an upstream server behind it, open takes a
 * lease, and send posts to the lease's address with its key, as an agent would. The tests compare
 * what the upstream received, what the agent got back and what was reported. Leases are closed
 * when their test ends. Covered are streaming, access, token renewal, errors passed on, the size
 * limit, ended sessions and questions about pictures.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { STEP_RULES_HEADER } from "@corvane/client-sdk/governance/stepChecks.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { currentWorkbenchAccess, runWithWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import type { WorkspaceModelResolver } from "../../main/modelProviders/gatewayResolver.ts";
import { runWithWorkbenchUsageSource } from "../../main/workbench/usageSource.ts";
import type { Fetch } from "../network/proxiedFetch.ts";
import { serve, type RequestHandler } from "../testing/httpServer.ts";
import { WorkspaceModelGatewayBroker } from "./broker.ts";

const contentOf = async (request: IncomingMessage) =>
  Buffer.concat((await request.toArray()) as Buffer[]).toString("utf8");

interface Options {
  readonly resolver?: Partial<WorkspaceModelResolver>;
  readonly fetch?: Fetch;
  /** The member's access token for each successive call. */
  readonly tokens?: readonly string[];
}

/** A broker whose models all lie behind one server. */
async function start(upstream: RequestHandler, { resolver, fetch, tokens = ["token"] }: Options = {}) {
  const upstreamUrl = await serve(upstream);
  const report = vi.fn();
  const left = [...tokens];
  // Each call uses up one token until the last, which then stays: old and new give old, new, new.
  // An empty list gives an empty string.
  const loadBearer = async () => (left.length > 1 ? left.shift() : left[0]) ?? "";
  const resolve = async () => ({ upstreamUrl, loadBearer, vision: true });
  const broker = new WorkspaceModelGatewayBroker({ resolve, ...resolver }, fetch, report);
  const open = async (model = "swift", more = {}) => {
    const lease = await broker.open({ workspaceId: "w1", provider: "OPENAI", model, ...more });
    onTestFinished(() => lease.close());
    // A string goes out as it is, so a test can send broken JSON. Since init is spread last,
    // headers in it replace the default ones altogether.
    const send = (body: unknown = { model }, path = "/chat/completions", init: RequestInit = {}) =>
      globalThis.fetch(lease.baseUrl + path, {
        method: "POST",
        headers: { authorization: `Bearer ${lease.apiKey}` },
        body: typeof body === "string" ? body : JSON.stringify(body),
        ...init,
      });
    return { lease, send };
  };
  // The report's message is itself JSON; its fields are laid beside the code, and win where names
  // are equal.
  const reported = () =>
    report.mock.calls.map(([code, { message, ...rest }]) => ({ code, ...rest, ...JSON.parse(message) }));
  return { broker, open, reported };
}

const codeOf = async (reply: Response) => {
  const { error } = (await reply.json()) as { error: { code: string } };
  return [reply.status, error.code];
};

test("each response chunk reaches the agent before the next one arrives, also for two models at once", async () => {
  const waiting = new Map<string, ServerResponse>();
  const seen: object[] = [];
  const { open } = await start(async (request, response) => {
    const { authorization, "x-corvane-usage-source": source } = request.headers;
    // A session without a context sends no such header, which reads as null here.
    const context = JSON.parse(String(request.headers["x-corvane-usage-context"] ?? "null"));
    const { model } = JSON.parse(await contentOf(request));
    seen.push({ model, authorization, source, context });
    waiting.set(model, response.writeHead(200, { "content-type": "text/event-stream" }));
    response.write(`${model} begins`);
  });
  const swift = await open("swift", { usageContext: { name: "小林" } });
  // The source is taken when the session opens: the request is sent outside this call and still
  // counts as ASSISTANT.
  const deep = await runWithWorkbenchUsageSource("ASSISTANT", () => open("deep"));
  const replies = await Promise.all([swift.send(), deep.send()]);
  const readers = replies.map((reply) => reply.body?.pipeThrough(new TextDecoderStream()).getReader());
  const next = () => Promise.all(readers.map(async (reader) => (await reader?.read())?.value));
  // Neither upstream response has ended yet, so a broker that waited for the whole body would hang
  // here.
  expect(await next()).toEqual(["swift begins", "deep begins"]);
  for (const [model, response] of waiting) response.end(`${model} ends`);
  expect(await next()).toEqual(["swift ends", "deep ends"]);
  expect(replies.map(({ headers }) => headers.get("content-type"))).toEqual(
    Array(2).fill("text/event-stream"),
  );
  expect(seen).toEqual(
    expect.arrayContaining([
      { model: "swift", authorization: "Bearer token", source: "WORKBENCH", context: { name: "小林" } },
      { model: "deep", authorization: "Bearer token", source: "ASSISTANT", context: null },
    ]),
  );
});

test("a model's answers tell whether the workspace has rules for steps", async () => {
  const headers = [{ [STEP_RULES_HEADER]: "1" }, {}];
  const { broker, open } = await start((_request, response) =>
    response.writeHead(200, headers.shift()).end("{}"),
  );
  const { send } = await open();
  const heard = async () => {
    await (await send()).text();
    return broker.hasStepRules("w1");
  };
  // The elements are evaluated in order: nothing known yet, then an answer with the header, then
  // one without it, which takes the workspace off again.
  expect([broker.hasStepRules("w1"), await heard(), await heard()]).toEqual([false, true, false]);
});

test("only the agent that the key was made for gets through, and only to its model", async () => {
  const upstream = vi.fn<RequestHandler>();
  const { open, reported } = await start(upstream);
  const { lease, send } = await open();
  const denied = [403, "WORKBENCH_MODEL_GATEWAY_DENIED"];
  const withKey = (authorization: string) => ({ headers: { authorization } });
  // The body names no model and the expected answer is still 403, so path and key count before the
  // content.
  expect(await codeOf(await send({}, "/v1/chat/completions"))).toEqual(denied);
  expect(await codeOf(await send({}, "/chat/completions?a=b"))).toEqual(denied);
  expect(await codeOf(await send({}, undefined, withKey(`Bearer ${lease.apiKey}x`)))).toEqual(denied);
  // The scheme is compared letter for letter: a lower-case bearer is refused even with the right
  // key.
  expect(await codeOf(await send({}, undefined, withKey(`bearer ${lease.apiKey}`)))).toEqual(denied);
  expect(await codeOf(await send({ model: "deep" }))).toEqual([400, "WORKBENCH_MODEL_GATEWAY_MODEL_INVALID"]);
  const malformed = await send("{");
  expect(malformed.headers.get("x-trace-id")).toMatch(/^[0-9a-f]{32}$/);
  expect(await codeOf(malformed)).toEqual([400, "WORKBENCH_MODEL_GATEWAY_REQUEST_INVALID"]);
  expect(upstream).not.toHaveBeenCalled();
  // One report for six refusals: a wrong path, key or model isn't recorded, broken JSON is.
  expect(reported()).toMatchObject([{ causeCode: "SYNTAX_ERROR", source: "local", phase: "request" }]);
});

test("a request is retried once after a token renewal, and in no other case", async () => {
  const requests: unknown[] = [];
  const upstream: RequestHandler = ({ headers }, response) => {
    requests.push(headers.authorization);
    response.writeHead(headers.authorization === "Bearer new" ? 200 : 401).end("{}");
  };
  const renewed = await (await start(upstream, { tokens: ["old", "new"] })).open();
  expect((await renewed.send()).status).toBe(200);
  expect(requests.splice(0)).toEqual(["Bearer old", "Bearer new"]);
  // Here the renewal yields the same token, so a second try would meet the same 401, and none is
  // made.
  const same = await (await start(upstream, { tokens: ["old"] })).open();
  expect((await same.send()).status).toBe(401);
  expect(requests).toEqual(["Bearer old"]);
});

test("a provider's refusal is passed on as it came, and recorded without its words", async () => {
  const { open, reported } = await start((_request, response) => {
    response.writeHead(429, { "retry-after": "7", "x-trace-id": "A".repeat(32) }).end("slow down, sk-secret");
  });
  const reply = await (await open()).send();
  expect([reply.status, reply.headers.get("retry-after")]).toEqual([429, "7"]);
  expect(reply.headers.get("content-type")).toBe("application/json");
  expect(await reply.text()).toContain("slow down");
  // toEqual allows no further fields with a value, so a report that also held the provider's words
  // would fail.
  expect(reported()).toEqual([
    {
      code: "WORKBENCH_MODEL_GATEWAY_UPSTREAM_ERROR",
      status: 429,
      traceId: "A".repeat(32),
      requestId: expect.any(String),
      source: "upstream",
      phase: "response",
      causeCode: "HTTP_429",
      upstreamStatus: 429,
      headersSent: false,
    },
  ]);
});

test("an interrupted response is reported as an error, or aborted for the agent too once it has begun", async () => {
  let begins = false;
  const { open, reported } = await start((_request, response) => {
    // Cut before any header went out, so the agent can still be given a status and a code.
    if (!begins) return void response.destroy();
    // Destroying waits for the write's callback, so that the first bytes leave before the cut.
    response.write("begun", () => response.destroy());
  });
  const { send } = await open();
  expect(await codeOf(await send())).toEqual([503, "WORKBENCH_MODEL_GATEWAY_CONNECTION_FAILED"]);
  begins = true;
  // The abort may surface in send or while the text is read; the chain accepts either.
  await expect(send().then((reply) => reply.text())).rejects.toThrow();
  expect(reported()).toMatchObject([{ headersSent: false }, { headersSent: true, phase: "response" }]);
});

test("a response is cut off at the size limit", async () => {
  // Sizes in MiB, one for each chunk; the stream closes when the list is empty, so each case fills
  // it before sending.
  const sizes = [9];
  const { open } = await start(vi.fn<RequestHandler>(), {
    fetch: async () =>
      new Response(
        new ReadableStream({
          pull(controller) {
            const size = sizes.shift();
            if (size === undefined) controller.close();
            else controller.enqueue(new Uint8Array(size * 1024 * 1024));
          },
        }),
      ),
  });
  const { send } = await open();
  // A single chunk of 9 MiB exceeds the limit before anything was passed on, which leaves room for
  // a proper 502.
  expect(await codeOf(await send())).toEqual([502, "WORKBENCH_MODEL_GATEWAY_RESPONSE_TOO_LARGE"]);
  sizes.push(4, 4);
  expect((await (await send()).bytes()).length).toBe(8 * 1024 * 1024);
  // 4 + 4 was exactly 8 MiB and passed whole; 4 + 5 crosses the limit in the second chunk, when
  // the reply has begun and can only be broken off.
  sizes.push(4, 5);
  let received = 0;
  const drain = async () => {
    for await (const chunk of (await send()).body ?? []) received += chunk.length;
  };
  await expect(drain()).rejects.toThrow();
  // By this the agent knows not to retry.
  expect(received).toBeGreaterThan(3.5 * 1024 * 1024);
});

test("nobody goes on thinking for an agent that has left, or whose lease is closed", async () => {
  const ended = vi.fn();
  const { open, reported } = await start((_request, response) => {
    // The upstream doesn't end its answer, so close comes from the connection being dropped.
    response.on("close", ended).write("thinking");
  });
  const { lease, send } = await open();
  const leaving = new AbortController();
  // send resolves with the headers while the body is still open, so the abort is that of an agent
  // that leaves midway.
  await send(undefined, undefined, { signal: leaving.signal });
  leaving.abort();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(1));
  const reply = await send();
  await lease.close();
  // Closing again must do no harm, and the clean-up in open closes the lease once more.
  await lease.close();
  await expect(reply.text()).rejects.toThrow();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2));
  expect(reported()).toEqual([]);
});

test("questions about a picture go to the workspace's own model for them, in the name of whoever opened the session", async () => {
  // Echoes the body, so that the reply shows what the broker sent upstream.
  const upstreamUrl = await serve(async (request, response) => void response.end(await contentOf(request)));
  const owners: unknown[] = [];
  const resolution = { upstreamUrl, loadBearer: async () => "token", vision: false };
  // OWN has knownVision but not vision, and the loop below expects it to be refused like BLIND.
  const known = {
    OWN: { ...resolution, knownVision: true },
    BLIND: resolution,
    SEEING: { ...resolution, vision: true },
  };
  let chosen: string | undefined;
  const { open } = await start(vi.fn<RequestHandler>(), {
    resolver: {
      resolve: async ({ provider }) => known[provider as keyof typeof known],
      resolveVision: async () => {
        owners.push(currentWorkbenchAccess()?.owner.actorId);
        return chosen === undefined ? undefined : { provider: chosen as "OPENAI", model: "eye" };
      },
    },
  });
  const owner = { tenantId: "t1", workspaceId: "w1", actorId: "ann" };
  // Requests are sent outside this call, so the owner has to be carried over from open.
  const { send } = await runWithWorkbenchAccess({ owner, loginSessionId: "s1" }, () =>
    open("eye", { provider: "OWN" }),
  );
  const messages = [{ role: "user", content: [{ type: "image_url", image_url: { url: "data:" } }] }];
  const question = {
    model: "__workspace_vision__",
    messages,
    temperature: 0,
    reasoning_effort: "low",
    top_p: 1,
  };
  const requestVision = (body: object = question) => send(body, "/vision/chat/completions");

  for (const none of [undefined, "OWN", "BLIND"]) {
    chosen = none;
    expect(await codeOf(await requestVision())).toEqual([400, "WORKBENCH_VISION_MODEL_UNAVAILABLE"]);
  }
  chosen = "SEEING";
  // The model's name is replaced, temperature and reasoning_effort are left out, and top_p and the
  // messages go through as they were.
  expect(await (await requestVision()).json()).toEqual({ model: "eye", messages, top_p: 1 });
  // Three refusals and one answer, each with a look-up of its own.
  expect(owners).toEqual(Array(4).fill("ann"));
  const invalid = [400, "WORKBENCH_MODEL_GATEWAY_REQUEST_INVALID"];
  // Even an empty list of tools is refused.
  expect(await codeOf(await requestVision({ ...question, tools: [] }))).toEqual(invalid);
  const answered = messages.map((message) => ({ ...message, role: "assistant" }));
  expect(await codeOf(await requestVision({ ...question, messages: answered }))).toEqual(invalid);
});
