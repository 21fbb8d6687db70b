import { request as httpRequest } from "node:http";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { body, entityTag, operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { login } from "../login/login.ts";
import { controlPlaneModule, ApiError } from "../module.ts";
import { startTestControlPlane } from "../testing/controlPlane.ts";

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
    changeNoteV1: ({ actorId }, ...values) => [actorId, ...values],
    renameNoteV1: (_caller, noteId) => ["renamed", noteId],
    newestNoteV1: () => ["newest"],
    spoilNoteV1: () => {
      throw new Error("the disk holds a secret");
    },
    refuseNoteV1: () => {
      throw new ApiError(409, "NOTE_TAKEN", { by: "somebody" });
    },
  }),
});

async function start() {
  const { plane, signIn } = await startTestControlPlane([login, notes]);
  const client = createOperationClient(noteOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  return { baseUrl: plane.baseUrl(), client, session: signIn("lin@example.com") };
}

test("what the client sends reaches the operation, whatever the values hold", async () => {
  const { client, session } = await start();
  const { actorId, accessToken } = session;
  const odd = "a/b:rename?ü %";
  const change = { text: "今日" };
  const values = ['"7"', odd, "good & bad", change] as const;
  expect(await client.changeNoteV1(...values, accessToken)).toEqual([actorId, ...values]);
  expect(await client.renameNoteV1(odd, accessToken)).toEqual(["renamed", odd]);
  expect(await client.newestNoteV1(accessToken)).toEqual(["newest"]);
});

test("a request without a good access token gets no further", async () => {
  const { client, baseUrl } = await start();
  await expect(client.newestNoteV1("cvn_clt_made-up")).rejects.toMatchObject({
    code: "IDENTITY_TOKEN_INVALID",
  });
  const answer = await fetch(`${baseUrl}/v1/notes/newest`, { method: "PUT" });
  expect(await answer.json()).toMatchObject({ code: "AUTHENTICATION_REQUIRED" });
});

test("failures tell their code and never what went wrong inside", async () => {
  const { client } = await start();
  await expect(client.refuseNoteV1()).rejects.toMatchObject({
    code: "NOTE_TAKEN",
    status: 409,
    details: { by: "somebody" },
    traceId: expect.any(String),
  });
  const log = vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  const failure = await client.spoilNoteV1().catch((cause: unknown) => cause);
  expect(failure).toMatchObject({ code: "CONTROL_PLANE_FAILED", status: 500 });
  expect(JSON.stringify(failure)).not.toContain("secret");
});

/** As a browser would, which `fetch` doesn't let anybody play. */
function ask(baseUrl: string, headers: Record<string, string>, path = "/v1/notes:refuse", content = "") {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const request = httpRequest(baseUrl + path, { method: "POST", headers }, (response) => {
    let text = "";
    response.setEncoding("utf8").on("data", (part) => (text += part));
    response.on("end", () => resolve((JSON.parse(text) as { code: string }).code));
  });
  request.on("error", reject).end(content);
  return promise;
}

test("web pages get nothing, by whatever name they reach this machine", async () => {
  const { baseUrl } = await start();
  expect(await ask(baseUrl, { Host: "evil.example:80" })).toBe("HOST_DENIED");
  expect(await ask(baseUrl, { Origin: "https://evil.example" })).toBe("ORIGIN_DENIED");
  expect(await ask(baseUrl, { Origin: "null" })).toBe("ORIGIN_DENIED");
  expect(await ask(baseUrl, {})).toBe("NOTE_TAKEN");
});

test("no request takes the server down", async () => {
  const { baseUrl, session } = await start();
  const headers = { Authorization: `Bearer ${session.accessToken}`, "Content-Type": "application/json" };
  const send = async (content: string, path = "/v1/notes/1") => {
    const answer = await fetch(baseUrl + path, { method: "PUT", headers, body: content });
    return ((await answer.json()) as { code: string }).code;
  };
  expect(await send("{")).toBe("REQUEST_INVALID");
  expect(await send(JSON.stringify("x".repeat(2_000_000)))).toBe("REQUEST_TOO_LARGE");
  expect(await send("", "/v1/notes/%E0%A4%A")).toBe("ROUTE_NOT_FOUND");
  expect(await send("", "//")).toBe("ROUTE_NOT_FOUND");
  expect(await send("", "/v1/notes/newest/more")).toBe("ROUTE_NOT_FOUND");
});
