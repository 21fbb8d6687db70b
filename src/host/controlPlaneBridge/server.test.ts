/*
 * Runs the real bridge between a raw HTTP client and a small upstream server that each test
 * supplies. Requests enter through open or send, and the four fetchers record which pool each
 * forwarded request used. An empty record therefore proves that nothing went upstream. Answers are
 * mostly compared as one string of status and body, which pins the exact error codes that clients
 * see. The services behind the local routes are replaced by fakes passed as options.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { request, type IncomingMessage, type RequestOptions, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { DESKTOP_ACTIVATION_PATH } from "@corvane/client-sdk/hostProgram/bridge.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../testing/httpServer.ts";
import type { BridgeOptions } from "./exchange.ts";
import { resolveDesktopControlPlaneBridgePort, startDesktopControlPlaneBridge } from "./server.ts";

/**
 * Has the 36 lowercase characters that the bridge's route patterns expect of an id.
 */
const ID = "01234567-89ab-7def-8123-456789abcdef";
const FILES = `/v1/tenants/${ID}/workspaces/${ID}/files`;
const RUNNER = `/v2/tenants/${ID}/runners/${ID}`;
const APP = "https://app.example.com";
const json = { "content-type": "application/json" };

/**
 * Starts a bridge on a free port in front of the given upstream. The options are spread last, so a
 * test can replace any default, including the upstream's address.
 */
async function bridgeTo(upstream: Parameters<typeof serve>[0], options: Partial<BridgeOptions> = {}) {
  const pools: string[] = [];
  const pool =
    (name: string): typeof fetch =>
    (...values) => {
      // Recorded before the fetch starts, so a request that fails upstream still counts.
      pools.push(name);
      return fetch(...values);
    };
  const bridge = await startDesktopControlPlaneBridge({
    taskBridgeToken: "token",
    upstreamUrl: await serve(upstream),
    port: 0,
    fetcher: pool("default"),
    executionControlFetcher: pool("control"),
    modelStreamFetcher: pool("model"),
    executionClaimFetcher: pool("claim"),
    ...options,
  });
  onTestFinished(bridge.close);
  async function open(path: string, init: RequestOptions = {}, body?: string | Buffer) {
    // A plain HTTP request sends the path exactly as written, whereas fetch would resolve dot
    // segments first. It also neither follows redirects nor decodes bodies, so tests see what the
    // bridge really sent.
    const outgoing = request(bridge.serverUrl, {
      path,
      method: body === undefined ? "GET" : "POST",
      ...init,
    });
    // Resolves as soon as the headers arrive, which lets a test hold a response whose body is
    // still streaming. A connection error rejects instead.
    const [response] = await once(outgoing.end(body), "response");
    return response as IncomingMessage;
  }
  async function send(...values: Parameters<typeof open>) {
    const response = await open(...values);
    // The trim leaves a bare status such as "403" when the body is empty.
    return `${response.statusCode} ${await text(response)}`.trim();
  }
  return { open, send, pools };
}

test("a request passes with its bearer, query and encoding, but without cookies or the bridge's token", async () => {
  const { open } = await bridgeTo(async (incoming, response) => {
    const seen = { url: incoming.url, body: await text(incoming), ...incoming.headers };
    // The redirect must come back unfollowed, and the gzip body must arrive decoded with its
    // encoding header removed.
    response.writeHead(307, { location: "/v1/else", "set-cookie": "a=1", "content-encoding": "gzip" });
    response.end(gzipSync(JSON.stringify(seen)));
  });
  const kept = { authorization: "Bearer abc", "content-encoding": "br" };
  // All of these carry the value "private", so one search of the echoed request covers them. The
  // names "sec-x" and "proxy-x" test the prefix rule rather than the list.
  const dropped = ["cookie", "origin", "user-agent", "sec-x", "proxy-x", "x-corvane-desktop-bridge-token"];
  const headers = { ...kept, ...Object.fromEntries(dropped.map((name) => [name, "private"])) };
  const response = await open("/v1/notes?page=2", { headers }, "data");
  const seen = await text(response);
  expect(JSON.parse(seen)).toMatchObject({ url: "/v1/notes?page=2", body: "data", ...kept });
  expect(seen).not.toContain("private");
  expect(response).toMatchObject({ statusCode: 307, headers: { location: "/v1/else" } });
  expect(Object.keys(response.headers).join()).not.toMatch(/set-cookie|content-encoding/);
});

test("long polls, streams and control requests each have their own pool", async () => {
  const { send, pools } = await bridgeTo((_request, response) => response.end());
  // The query must not matter, because the pool is chosen by the pathname alone.
  await send(`${RUNNER}/leases:claim?wait=20`, {}, "");
  await send(`${RUNNER}/requests:claim`, {}, "");
  await send(`${RUNNER}/leases/${ID}:keepalive`, {}, "");
  await send(`${RUNNER}/attempts/${ID}/status`);
  await send(`/v1/tenants/${ID}/workspaces/${ID}/model-providers/gateway/x/chat/completions`, {}, "");
  // Turns the "89ab" of the tenant id into "89AB". No route pattern accepts uppercase, so this
  // claim falls through to the default pool.
  await send(`${RUNNER.replace("ab", "AB")}/leases:claim`, {}, "");
  expect(pools).toEqual(["claim", "claim", "control", "control", "model", "default"]);
});

test("a response streams, and either side's going away reaches the other", async () => {
  const streams: ServerResponse[] = [];
  // push returns the new length, which is at least 1, so the write after it runs each time.
  const { open } = await bridgeTo((_request, response) => streams.push(response) && response.write("first"));
  const abandoned = await open("/v1/stream");
  expect(String(await once(abandoned, "data"))).toBe("first");
  abandoned.destroy();
  // The client's leaving aborts the bridge's fetch, which closes the upstream response. Without
  // that, this wait would never end and the test would time out.
  await once(streams[0]!, "close");

  // The headers are already out when the upstream breaks, so no error status can be sent. The
  // client has to see a broken connection rather than a normal end.
  const cut = await open("/v1/stream");
  streams[1]!.destroy();
  await expect(text(cut)).rejects.toThrow("aborted");
});

test("what is not a control-plane request from this computer is never forwarded", async () => {
  const { send, pools } = await bridgeTo((incoming) => incoming.destroy());
  const invalid = '400 {"code":"DESKTOP_CONTROL_PLANE_BRIDGE_REQUEST_INVALID"}';
  const failed = '502 {"code":"DESKTOP_CONTROL_PLANE_BRIDGE_FAILED"}';
  // The first two fail because they don't start with a version, the third because of its
  // backslash, and the last only after its dot segments are resolved.
  for (const path of ["/admin", "//example.com/v1/", "/v1/a\\b", "/v1/%2e%2e/admin"])
    expect(await send(path)).toBe(invalid);
  expect(await send("/v1/x", { method: "TRACE" })).toBe(invalid);
  expect(await send("/v1/x", { headers: { host: "rebound.example.com:80" } })).toBe("403");
  expect(await send(`${FILES}/task-kelt:invoke`, {}, "{}")).toBe("400 OSTREL_KELT_REQUEST_INVALID");
  // One byte over the limit of 64 * 1024 = 65,536. Reading the body throws, and the server turns
  // that into its general failure.
  expect(await send(`${FILES}/task-kelt:invoke`, {}, Buffer.alloc(65_537))).toBe(failed);
  // Must come before the next request, which is the first to reach a pool. That one passes the
  // checks and fails only because the upstream drops it.
  expect(pools).toEqual([]);
  expect(await send("/v1/x")).toBe(failed);
});

test("only the web application brings the window forward", async () => {
  const showWindow = vi.fn(async () => undefined);
  const { send } = await bridgeTo(() => undefined, {
    activation: { appUrl: `${APP}/home`, showWindow },
  });
  // Headers given by a case are spread last and so replace the valid ones, which leaves one thing
  // wrong at a time.
  const activate = (headers: object, body = "{}") =>
    send(DESKTOP_ACTIVATION_PATH, { headers: { ...json, origin: APP, ...headers } }, body);
  expect(await activate({})).toBe('200 {"application":"corvane","activated":true}');
  expect(await activate({ origin: "https://example.com" })).toBe("403");
  expect(await activate({ host: "localhost:80" })).toBe("403");
  expect(await activate({ "content-type": "text/plain" })).toBe("405");
  expect(await activate({}, "[]")).toBe("400");
  // Also an empty object, but three bytes long instead of two. The 502 is the server's answer when
  // a handler throws.
  expect(await activate({}, "{ }")).toMatch(/^502/);
  // Six calls were made, and only the first may have had an effect.
  expect(showWindow).toHaveBeenCalledOnce();
});

test("a knowledge page learns known failure codes and nothing else", async () => {
  const { send } = await bridgeTo(() => undefined, {
    // Any input other than "ok" becomes the message of the failure, so each case picks the error
    // that the page might learn.
    knowledgeBrowser: async (input, origin) =>
      input === "ok" ? { origin } : Promise.reject(new Error(String(input))),
  });
  const sendRequest = (input: string, origin = APP) =>
    send("/knowledge-local", { headers: { ...json, origin } }, `"${input}"`);
  expect(await sendRequest("ok")).toBe(`200 {"origin":"${APP}"}`);
  expect(await sendRequest("accessDenied")).toBe('422 {"code":"accessDenied"}');
  // A message that is not a known code could hold a local path, so a general code replaces it.
  expect(await sendRequest("/Users/ann/file")).toBe('422 {"code":"sourceBridgeUnavailable"}');
  // Browsers send the literal origin "null" for pages without a real origin, such as sandboxed
  // frames.
  expect(await sendRequest("ok", "null")).toBe("403");
});

test("a website without a ticket can't have a large body read, and those with one take turns", async () => {
  let open = 0;
  const { send } = await bridgeTo(() => undefined, {
    async knowledgeBrowser(input, _origin, readPayload) {
      // Thrown before readPayload is called, so the large payload of a made-up ticket is never
      // asked for.
      if ((input as { ticket: string }).ticket !== "valid") throw new Error("accessDenied");
      open += 1;
      // If two uploads overlapped, the count would be 2, this would throw, and the second upload
      // would not get its 200.
      expect(open).toBe(1);
      const payload = (await readPayload?.()) as { bytes: string };
      open -= 1;
      return payload.bytes.length;
    },
  });
  const bytes = "A".repeat(3_000_000);
  const upload = (ticket: string) =>
    send(
      "/knowledge-local",
      { headers: { ...json, origin: APP } },
      JSON.stringify({ workspaceId: ID, ticket, operation: "upload", payload: { bytes } }),
    );
  // Sent together, so the two valid uploads compete while the refused one must not disturb them.
  expect(await Promise.all([upload("valid"), upload("made up"), upload("valid")])).toEqual([
    "200 3000000",
    '422 {"code":"accessDenied"}',
    "200 3000000",
  ]);
  // The same kind of request with the payload ahead of the ticket. Key order matters here: the
  // ticket has to be readable before the large part begins.
  const payloadFirst = JSON.stringify({ payload: { bytes }, ticket: "valid" });
  expect(await send("/knowledge-local", { headers: { ...json, origin: APP } }, payloadFirst)).toBe(
    '422 {"code":"sourceBridgeDenied"}',
  );
});

// Each row holds the token, what is added to the body, and the expected answer. The first four
// have a valid grant and test the body and the renderer; the last three fail at the authorization.
test.each([
  ["own", {}, '200 {"pageCount":1}'],
  ["own", { workspaceId: "other" }, "403 DOCUMENT_PAGE_TASK_SCOPE_DENIED"],
  ["own", { fail: "KK_PAGE_LIMIT" }, "422 DOCUMENT_PAGE_KK_PAGE_LIMIT"],
  ["own", { fail: "DESKTOP_AUTH_REQUIRED" }, "401 DESKTOP_AUTH_REQUIRED"],
  ["foreign", {}, "403 DOCUMENT_PAGE_TASK_SCOPE_DENIED"],
  ["401", {}, "401 DOCUMENT_PAGE_TASK_AUTH_FAILED"],
  ["500", {}, "503 DOCUMENT_PAGE_AUTH_SERVICE_UNAVAILABLE"],
])("document pages for the token %s and %j: %s", async (authorization, input, expected) => {
  const { send } = await bridgeTo(
    ({ url, headers }, response) => {
      // A numeric token picks the upstream's status: "401" gives 401, while "own" gives NaN and so
      // 200. A call to any other path gets 404, which would surface as a 503.
      response.statusCode =
        url === `${FILES}/document-pages:authorize` ? Number(headers.authorization) || 200 : 404;
      const tenantId = headers.authorization === "own" ? ID : "other";
      response.end(JSON.stringify({ tenantId, workspaceId: ID, attemptId: "a1" }));
    },
    {
      documentPages: async ({ fail }) =>
        fail ? Promise.reject(new Error(fail as string)) : { pageCount: 1 },
    },
  );
  // The row's input is spread last, so { workspaceId: "other" } replaces the right id.
  const body = JSON.stringify({ workspaceId: ID, ...input });
  expect(await send(`${FILES}/document-pages:render`, { headers: { ...json, authorization } }, body)).toBe(
    expected,
  );
});

test("a task uses the office platform for its member, and writes only what a person has approved", async () => {
  const { send } = await bridgeTo(
    ({ url, headers }, response) => {
      // Grants only the token "own", and only at the authorize path, so a wrong path fails the
      // cases that expect success.
      if (url !== `${FILES}/task-kelt:authorize` || headers.authorization !== "own")
        response.statusCode = 403;
      const scope = { tenantId: ID, workspaceId: ID, actorId: ID, attemptId: ID };
      response.end(JSON.stringify(headers.authorization === "own" ? scope : {}));
    },
    {
      taskKelt: async (workspaceId, actorId, name, input, locale, reauthorize) => {
        // The fake asks again before it answers, so each success also shows that reauthorize works
        // for a valid task.
        await reauthorize();
        return { workspaceId, actorId, name, locale, path: input["path"] };
      },
    },
  );
  const invoke = (name: string, input: object | string, headers: object = {}) => {
    // A string is sent as it is, which lets a case send broken JSON or control the exact spacing
    // that the digest covers.
    const request = typeof input === "string" ? input : JSON.stringify(input);
    const body = JSON.stringify({ name, request, locale: "en-US" });
    return send(
      `${FILES}/task-kelt:invoke`,
      { headers: { ...json, authorization: "own", ...headers } },
      body,
    );
  };
  // JSON.stringify leaves out an undefined path, just as the bridge's own answer does.
  const result = (name: string, path?: string) =>
    `200 ${JSON.stringify({ workspaceId: ID, actorId: ID, name, locale: "en-US", path })}`;
  expect(await invoke("kelt_session_status", {})).toBe(result("kelt_session_status"));
  expect(await invoke("kelt_api_request", { path: "/api/x" })).toBe(result("kelt_api_request", "/api/x"));
  expect(await invoke("kelt_session_status", {}, { authorization: "other" })).toBe(
    "422 OSTREL_KELT_TASK_SCOPE_DENIED",
  );
  expect(await invoke("kelt_authorize", { baseUrl: "https://example.com" })).toBe(
    "403 OSTREL_KELT_TASK_SCOPE_DENIED",
  );
  expect(await invoke("kelt_api_request", { path: "https://example.com/api/" })).toBe(
    "422 OSTREL_KELT_REQUEST_INVALID",
  );
  // The outer body is valid JSON; only the request text inside it is broken.
  expect(await invoke("kelt_session_status", "{")).toBe("422 OSTREL_KELT_TASK_HOST_UNAVAILABLE");
  expect(await invoke("kelt_session_status", {}, { origin: APP })).toBe("400 OSTREL_KELT_REQUEST_INVALID");

  // The spaces after the commas are deliberate. Parsing and serializing this text again removes
  // them and so changes its digest.
  const write = `{"method":"POST", "path":"/api/x", "applicationId":"${ID}"}`;
  const approval = (text: string, token = "token") => ({
    "x-corvane-desktop-bridge-token": token,
    "x-corvane-kelt-approved-digest": createHash("sha256").update(text).digest("hex"),
  });
  const unapproved = "403 OSTREL_KELT_TASK_WRITE_APPROVAL_REQUIRED";
  expect(await invoke("kelt_api_request", write)).toBe(unapproved);
  expect(await invoke("kelt_api_request", write, approval(write, "wrong"))).toBe(unapproved);
  // The same content in different bytes: approval holds for the exact text, not for its meaning.
  expect(await invoke("kelt_api_request", write, approval(JSON.stringify(JSON.parse(write))))).toBe(
    unapproved,
  );
  expect(await invoke("kelt_api_request", write, approval(write))).toBe(result("kelt_api_request", "/api/x"));
  // Renames the key, so the write no longer names an application. It is refused even though its
  // digest and token are right.
  const anywhere = write.replace("applicationId", "other");
  expect(await invoke("kelt_api_request", anywhere, approval(anywhere))).toBe(
    "400 OSTREL_KELT_REQUEST_INVALID",
  );
});

test("a bad port or upstream fails the start", async () => {
  expect(resolveDesktopControlPlaneBridgePort("development", "08080")).toBe(8080);
  // A trailing space, one above the highest port, and a value that is set but empty. The last must
  // not fall back to the variant's default port.
  for (const port of ["80 ", "65536", ""]) {
    expect(() => resolveDesktopControlPlaneBridgePort("development", port)).toThrow("BRIDGE_PORT_INVALID");
  }
  // The upstream must be a bare origin, so a path prefix is refused.
  await expect(bridgeTo(() => undefined, { upstreamUrl: "https://api/prefix" })).rejects.toThrow(
    "BRIDGE_UPSTREAM_INVALID",
  );
});

test("a port that is taken fails the start only where nothing else will do", async () => {
  // The port stays taken because this helper server is listening on it.
  const port = Number(new URL(await serve(() => undefined)).port);
  await expect(bridgeTo(() => undefined, { port })).rejects.toThrow("EADDRINUSE");
  // The fallback 0 takes any free port, and the answer shows that the bridge works there.
  const { send } = await bridgeTo((_request, response) => response.end("here"), { port, fallbackPort: 0 });
  expect(await send("/v1/notes")).toBe("200 here");
});
