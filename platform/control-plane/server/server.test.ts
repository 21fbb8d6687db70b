/*
 * Tests the server from outside, over real HTTP, with two small modules made for the purpose. The
 * notes module has routes that nearly collide and handlers that echo or fail, which shows routing,
 * encoding, error responses and the refusal of web pages. The counter module keeps a total, which
 * shows workspace checks, idempotency keys and cancelled calls. Most requests go through the
 * operation client; where the client or fetch would get in the way, a test sends the request
 * itself.
 */
import { once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";
import { request as httpRequest } from "node:http";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  body,
  entityTag,
  header,
  idempotencyKey,
  operation,
  query,
} from "@corvane/client-sdk/controlPlane/operation.ts";
import * as z from "zod/mini";
import { expect, onTestFinished, test, vi } from "vitest";
import { controlPlaneModule, ApiError } from "../module.ts";
import { startTestControlPlane, startTestWorkspace } from "../testing/controlPlane.ts";

/**
 * The paths overlap on purpose: "newest" could also be a noteId, and ":rename" could be the end of
 * one. The two public operations need no token, so tests of failures can do without signing in.
 */
const noteOperations = {
  changeNoteV1: operation(
    "PUT /v1/notes/{noteId}",
    entityTag,
    "noteId",
    "mood",
    body<unknown>(),
  ).returns<unknown>(),
  renameNoteV1: operation("PUT /v1/notes/{noteId}:rename", "noteId").returns<unknown>(),
  newestNoteV1: operation("PUT /v1/notes/newest").returns<unknown>(),
  spoilNoteV1: operation("POST /v1/notes:spoil").public(),
  refuseNoteV1: operation("POST /v1/notes:refuse").public(),
};

const notes = controlPlaneModule({
  name: "notes",
  operations: noteOperations,
  handlers: () => ({
    // Returns the caller and the values as they came, so a test can compare them with what was
    // sent.
    changeNoteV1: ({ actorId }, ...values) => [actorId, ...values],
    renameNoteV1: (_caller, noteId) => ["renamed", noteId],
    newestNoteV1: () => ["newest"],
    spoilNoteV1: () => {
      // A plain Error stands for an unexpected failure, whose message must not reach the client.
      // The ApiError below is an expected one, whose code and details must.
      throw new Error("the disk holds a secret");
    },
    refuseNoteV1: () => {
      throw new ApiError(409, "NOTE_TAKEN", { by: "somebody" });
    },
  }),
});

async function start() {
  const { plane, signIn } = await startTestControlPlane([notes]);
  const client = createOperationClient(noteOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  return { baseUrl: plane.baseUrl(), client, session: signIn("lin@example.com") };
}

test("what the client sends reaches the operation, whatever the values hold", async () => {
  const { client, session } = await start();
  const { actorId, accessToken } = session;
  // Slash, colon, question mark, space and percent sign have a meaning in a URL or aren't allowed
  // there. Unencoded, this value would be cut into two segments, an action and a query.
  const odd = "a/b:rename?ü %";
  const change = { text: "今日" };
  // In the order in which the operation declares them: entity tag, path, query and body.
  const values = ['"7"', odd, "good & bad", change] as const;
  expect(await client.changeNoteV1(...values, accessToken)).toEqual([actorId, ...values]);
  expect(await client.renameNoteV1(odd, accessToken)).toEqual(["renamed", odd]);
  // The literal segment has to win over "{noteId}"; otherwise changeNoteV1 would answer.
  expect(await client.newestNoteV1(accessToken)).toEqual(["newest"]);
});

test("a request without a good access token gets no further", async () => {
  const { client, baseUrl } = await start();
  await expect(client.newestNoteV1("cvn_clt_made-up")).rejects.toMatchObject({
    code: "IDENTITY_TOKEN_INVALID",
  });
  // No Authorization header at all, which has a code of its own, unlike the unknown token above.
  const response = await fetch(`${baseUrl}/v1/notes/newest`, { method: "PUT" });
  expect(await response.json()).toMatchObject({ code: "AUTHENTICATION_REQUIRED" });
});

test("errors expose their code and never internal details", async () => {
  const { client } = await start();
  await expect(client.refuseNoteV1()).rejects.toMatchObject({
    code: "NOTE_TAKEN",
    status: 409,
    details: { by: "somebody" },
    traceId: expect.any(String),
  });
  // The server logs the unexpected error through console.error; the mock keeps it out of the test
  // output.
  const log = vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  // The rejection is turned into a value, because the whole error is searched for the secret
  // afterwards.
  const failure = await client.spoilNoteV1().catch((cause: unknown) => cause);
  expect(failure).toMatchObject({ code: "CONTROL_PLANE_FAILED", status: 500 });
  expect(JSON.stringify(failure)).not.toContain("secret");
});

/** As a browser would, which `fetch` doesn't let anybody play. */
function sendRequest(
  baseUrl: string,
  headers: Record<string, string>,
  path = "/v1/notes:refuse",
  content = "",
  method = "POST",
) {
  // The promise gives the code from the JSON response, whatever the status, so a refusal resolves
  // and only a broken connection or an unreadable body is a failure.
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const request = httpRequest(baseUrl + path, { method, headers }, (response) => {
    let text = "";
    response.setEncoding("utf8").on("data", (part) => (text += part));
    response.on("end", () => resolve((JSON.parse(text) as { code: string }).code));
  });
  request.on("error", reject).end(content);
  return promise;
}

test("web pages get nothing, by whatever name they reach this machine", async () => {
  const { baseUrl } = await start();
  expect(await sendRequest(baseUrl, { Host: "evil.example:80" })).toBe("HOST_DENIED");
  expect(await sendRequest(baseUrl, { Origin: "https://evil.example" })).toBe("ORIGIN_DENIED");
  // Browsers send the word "null" as the origin of a page without one of its own, such as a
  // sandboxed frame.
  expect(await sendRequest(baseUrl, { Origin: "null" })).toBe("ORIGIN_DENIED");
  // The counterexample: without these headers the same request gets as far as the handler, whose
  // own error comes back.
  expect(await sendRequest(baseUrl, {})).toBe("NOTE_TAKEN");
});

test("no request takes the server down", async () => {
  const { baseUrl, session } = await start();
  const headers = { Authorization: `Bearer ${session.accessToken}`, "Content-Type": "application/json" };
  const send = async (content: string, path = "/v1/notes/1") => {
    const response = await fetch(baseUrl + path, { method: "PUT", headers, body: content });
    return ((await response.json()) as { code: string }).code;
  };
  expect(await send("{")).toBe("REQUEST_INVALID");
  // With its quotes the body has 2,000,002 bytes. The response has to arrive although the server
  // stops reading early.
  expect(await send(JSON.stringify("x".repeat(2_000_000)))).toBe("REQUEST_TOO_LARGE");
  // The percent sequence is cut short and can't be decoded, which has to end as an unknown route
  // and not as an exception.
  expect(await send("", "/v1/notes/%E0%A4%A")).toBe("ROUTE_NOT_FOUND");
  // The value decodes to two dots, which isn't accepted as a path value even though the route with
  // ":rename" exists.
  expect(await sendRequest(baseUrl, headers, "/v1/notes/%2E%2E:rename", "", "PUT")).toBe("ROUTE_NOT_FOUND");
  expect(await send("", "//")).toBe("ROUTE_NOT_FOUND");
  expect(await send("", "/v1/notes/newest/more")).toBe("ROUTE_NOT_FOUND");
});

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * The workspace comes from the path in readV1 and from the body in addV1, so both ways of finding
 * it are covered.
 */
const counterOperations = {
  readV1: operation(
    `GET ${WORKSPACE}/test-counter`,
    "tenantId",
    "workspaceId",
    header("X-Unit"),
    query<{ ids: string[]; all: boolean }>(),
  ).returns<unknown>(),
  addV1: operation(
    "POST /v1/test-counter",
    idempotencyKey,
    body(z.object({ workspaceId: z.string(), by: z.int() })),
  )
    .workspaceFrom("body")
    .returns<number>(),
  hangV1: operation("GET /v1/test-counter:hang"),
};

async function startCounter(isAsync = false) {
  // The total belongs to one call of startCounter, so each test counts from 0.
  let total = 0;
  const hanging = Promise.withResolvers<AbortSignal>();
  const add = (by: number) => {
    // Thrown before the total changes, so a refused call leaves no trace in it.
    if (by < 0) throw new ApiError(409, "NEGATIVE");
    return (total += by);
  };
  const started = await startTestWorkspace([
    controlPlaneModule({
      name: "test counter",
      operations: counterOperations,
      handlers: () => ({
        readV1: ({ role }, _tenantId, _workspaceId, ...values) => [role, ...values],
        // The delay of 10 ms passes the number on to add. It leaves time for a second request with
        // the same key to arrive while the first is still running.
        addV1: (_caller, _key, { by }) => (isAsync ? delay(10, by).then(add) : add(by)),
        // This never settles. It hands its signal to the test, which also tells the test that the
        // handler has started.
        hangV1: ({ signal }) => new Promise<void>(() => hanging.resolve(signal)),
      }),
    }),
  ]);
  const counter = createOperationClient(counterOperations, {
    baseUrl: started.plane.baseUrl(),
    surface: "test",
  });
  return { ...started, counter, hanging: hanging.promise };
}

test("the server enforces the declared workspace, tenant, role and body", async () => {
  const { counter, scope, addMember, signIn } = await startCounter();
  const { tenantId, workspaceId } = scope;
  const viewer = addMember("VIEWER").accessToken;
  const read = (tenant: string, token: string) =>
    counter.readV1(tenant, workspaceId, "kg", { ids: ["a", "b"], all: false }, token);
  // Query values arrive as text: the list is joined with a comma and false becomes "false".
  expect(await read(tenantId, viewer)).toEqual(["VIEWER", "kg", { ids: "a,b", all: "false" }]);
  await expect(read("other", viewer)).rejects.toThrow("WORKSPACE_NOT_FOUND");
  await expect(read("..", viewer)).rejects.toThrow("CONTROL_PLANE_PATH_INVALID");
  const add = (token: string, by = 1) => counter.addV1(undefined, { workspaceId, by }, token);
  // A stranger learns no more than that the workspace wasn't found, while the viewer, who is a
  // member, is told that the role isn't enough.
  await expect(add(signIn("stranger@example.com").accessToken)).rejects.toThrow("WORKSPACE_NOT_FOUND");
  await expect(add(viewer)).rejects.toThrow("WORKSPACE_ROLE_DENIED");
  // Half a step isn't an integer, so the schema refuses the body and names the field.
  await expect(add(scope.accessToken, 0.5)).rejects.toMatchObject({ status: 400, details: { field: "by" } });
  expect(await add(addMember("MEMBER").accessToken)).toBe(1);
});

test.each([false, true])(
  "a key runs an operation once for each caller (asynchronous: %s)",
  async (isAsync) => {
    const { counter, scope, addMember } = await startCounter(isAsync);
    const add = (by: number, { workspaceId, accessToken } = scope) =>
      counter.addV1("key-1", { workspaceId, by }, accessToken);
    // A failure doesn't use up the key: the next calls send another number with the same key and
    // succeed.
    await expect(add(-1)).rejects.toThrow("NEGATIVE");
    // Two calls at once and a later one all get 2, so the addition ran a single time.
    expect([...(await Promise.all([add(2), add(2)])), await add(2)]).toEqual([2, 2, 2]);
    // The same key with another body is an error and doesn't return the stored 2.
    await expect(add(3)).rejects.toThrow("IDEMPOTENCY_KEY_CONFLICT");
    // The key of another caller is separate, even with the same text, so this addition runs: 2 + 2
    // = 4.
    expect(await add(2, addMember("MEMBER"))).toBe(4);
  },
);

test("an aborted call rejects with the reason, and the handler learns of it", async () => {
  const { counter, scope, hanging } = await startCounter();
  const controller = new AbortController();
  const call = counter.hangV1(scope.accessToken, { signal: controller.signal });
  // Waiting for the handler's signal makes sure that the request has reached it. The listener has
  // to be in place before the abort below, or the event could be missed.
  const disconnected = once(await hanging, "abort");
  controller.abort(new Error("CANCELLED"));
  await expect(call).rejects.toThrow("CANCELLED");
  // The client's rejection doesn't prove that the server noticed; this waits until the handler's
  // signal has fired too.
  await disconnected;
});
