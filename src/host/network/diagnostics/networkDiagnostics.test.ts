import { expect, onTestFinished, test, vi } from "vitest";
import type { Fetch } from "../proxiedFetch.ts";
import { DesktopNetworkDiagnostics, type NetworkDiagnosticRequest } from "./networkDiagnostics.ts";

function mirror(upstream: Fetch, active = true) {
  const copies: NetworkDiagnosticRequest[] = [];
  const diagnostics = new DesktopNetworkDiagnostics(
    () => active,
    (copy) => copies.push(copy),
  );
  onTestFinished(() => diagnostics.clear());
  const replay = (change?: RequestInit) => {
    const { url = "", method } = copies.at(-1) ?? {};
    return diagnostics.handle(new Request(url, { method, ...change }));
  };
  return { diagnostics, copies, replay, send: diagnostics.wrap(upstream) };
}

test("a copy holds no credential, and the caller gets the untouched response", async () => {
  const answer = {
    accessToken: "hidden",
    note: "use Bearer hidden1",
    link: "https://a.test/f?sig=hidden",
    size: 1,
  };
  const { copies, replay, send } = mirror(async () =>
    Response.json(answer, { headers: { "set-cookie": "hidden" } }),
  );
  const response = await send("https://ann:hidden@api.test/v1/access-token/hidden?q=hidden&q=hidden#hidden", {
    method: "post",
    headers: { authorization: "Bearer hidden", "if-match": '"7"' },
    body: JSON.stringify({ title: "Plan", nested: [{ api_key: { any: "hidden" } }] }),
  });
  expect(await response.json()).toEqual(answer);
  expect(copies[0]).toMatchObject({
    method: "POST",
    headers: {
      "if-match": '"7"',
      "x-corvane-original-url": "https://api.test/v1/access-token/%5BREDACTED%5D?q=%5BREDACTED%5D",
    },
    body: '{"title":"Plan","nested":[{"api_key":"[REDACTED]"}]}',
  });
  const copy = await replay();
  const shown = JSON.stringify([copies, [...copy.headers], await copy.json()]);
  expect(shown).toContain('"size":1');
  expect(shown).not.toContain("hidden");
});

test.each<[string, string, () => Response, unknown]>([
  ["a sensitive path", "/v1/Auth/login", () => Response.json({ a: 1 }), "[REDACTED]"],
  ["a page", "/", () => new Response("<p>"), "BODY_OMITTED_NON_JSON"],
  ["a long body", "/", () => Response.json("x".repeat(70_000)), "BODY_OMITTED_SIZE_LIMIT"],
  ["a failure", "/", () => AbortSignal.abort().throwIfAborted() as never, { error: "ABORTED" }],
])("%s is not previewed", async (_name, path, upstream, body) => {
  const { replay, send } = mirror(async () => upstream());
  await send(`https://api.test${path}`).catch(() => undefined);
  expect(await (await replay()).json()).toEqual(body);
});

test("a stalled body ends the preview, not the caller's read", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { readable, writable } = new TextEncoderStream();
  const { replay, send } = mirror(
    async () => new Response(readable, { headers: { "content-type": "application/json" } }),
  );
  const response = await send("https://api.test/");
  await vi.advanceTimersByTimeAsync(2000);
  expect(await (await replay()).json()).toBe("BODY_OMITTED_TIMEOUT");
  void ReadableStream.from(["[1]"]).pipeTo(writable);
  expect(await response.json()).toEqual([1]);
});

test("a copy is served once, to the application's own page, and is withdrawn from a waiting replay", async () => {
  const { diagnostics, copies, replay, send } = mirror(() => new Promise(() => undefined));
  for (let count = 0; count < 101; count += 1) void send("https://api.test/");
  expect(copies).toHaveLength(100);
  expect((await replay({ headers: { origin: "https://else.test" } })).status).toBe(404);
  expect((await replay({ method: "PUT" })).status).toBe(404);
  const waiting = replay();
  expect((await replay()).status).toBe(404);
  diagnostics.clear();
  expect((await waiting).status).toBe(410);
});

test("nothing is mirrored while the developer tools are closed", async () => {
  const { copies, send } = mirror(async () => new Response(), false);
  await send("https://api.test/");
  expect(copies).toEqual([]);
});
