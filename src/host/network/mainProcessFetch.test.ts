/*
 * Runs the installed fetch against real servers on this computer, which play the proxy, the target
 * or both. `install` replaces the global `fetch` for one test and puts the old one back
 * afterwards. Names under `.invalid` never resolve, so an answer for one of them proves that the
 * request went through the proxy. The tests cover routing, proxy failures, broken headers, the
 * development certificate, waking from sleep, separate connections and bodies sent as bytes.
 */
import { spawnSync } from "node:child_process";
import { readFile } from "node:fs/promises";
import http from "node:http";
import https from "node:https";
import net from "node:net";
import { gzipSync } from "node:zlib";
import { noticeSleep } from "@corvane/client-sdk/async/sleep.ts";
import { isProxyConnectionFailure } from "@corvane/client-sdk/errors/proxyFailure.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  configureDesktopDiagnostics,
  desktopDiagnosticFile,
  persistDesktopDiagnostic,
} from "../diagnostics/log.ts";
import { listen, serve } from "../testing/httpServer.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import {
  installShellDevelopmentLoopbackCertificate,
  installShellMainProcessFetch,
} from "./mainProcessFetch.ts";
import { verifyLoopbackCertificates } from "./proxiedFetch.ts";
import type { ProxySettings } from "@corvane/web/proxyRules.ts";

/**
 * The counter shows how often the proxy settings are really read. Tests pass only the settings
 * they need; without any, requests go direct.
 */
function install(settings: Partial<ProxySettings>) {
  const { fetch } = globalThis;
  onTestFinished(() => void (globalThis.fetch = fetch));
  let reads = 0;
  const isolate = installShellMainProcessFetch(async () => {
    reads += 1;
    return { direct: [], ...settings };
  });
  return { reads: () => reads, isolate };
}

const textOf = async (url: string | URL | Request) => (await fetch(url)).text();

test("requests go through the proxy, and each redirect the way that is right for its own address", async () => {
  const here = await serve((_request, response) => response.end("from here"));
  const proxy = await serve((request, response) => {
    if (request.url?.endsWith("/moved")) response.writeHead(302, { location: `${here}/` });
    response.end(`through the proxy: ${request.url}`);
  });
  const settings = install({ http: proxy });
  expect(await textOf(here)).toBe("from here");
  // A loopback address is reached directly without even reading the settings.
  expect(settings.reads()).toBe(0);
  const address = "http://api.invalid/a?b=c";
  for (const given of [address, new URL(address), new Request(address)]) {
    expect(await textOf(given)).toBe(`through the proxy: ${address}`);
  }
  // The proxy answers with a redirect to a loopback address. Had that also gone through the proxy,
  // the text would begin with "through the proxy".
  expect(await textOf("http://api.invalid/moved")).toBe("from here");
  // Four requests for `api.invalid` have been made by now, and one read served them all.
  expect(settings.reads()).toBe(1);
});

test("an HTTPS request opens a tunnel through the proxy and reveals nothing else to it", async () => {
  const requested: string[] = [];
  // Runs only for an ordinary request; a tunnel request arrives as the `connect` event. Anything
  // sent outside a tunnel would thus add an entry to the list.
  const server = http.createServer(() => requested.push("more than the way"));
  server.on("connect", (request, socket) => {
    requested.push(request.url ?? "");
    socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  install({ https: await listen(server) });
  await expect(fetch("https://api.invalid/secret")).rejects.toThrow("fetch failed");
  // The proxy learns the host and port, but not the path `/secret`.
  expect(requested).toEqual(["api.invalid:443"]);
});

test("a proxy that is down is distinguished from a server that is", async () => {
  // Opening a server and closing it again gives a port on which nothing listens.
  const closed = http.createServer();
  const proxy = await listen(closed);
  closed.close();
  install({ http: proxy, https: proxy, direct: ["direct.invalid"] });
  const failure = (url: string) => fetch(url).catch((caught: unknown) => caught);
  expect(isProxyConnectionFailure(await failure("http://api.invalid/"))).toBe(true);
  expect(isProxyConnectionFailure(await failure("https://api.invalid/"))).toBe(true);
  // This host is exempt from the proxy, so the failure is its own and must not be blamed on the
  // proxy.
  expect(isProxyConnectionFailure(await failure("http://direct.invalid/"))).toBe(false);
});

// The first line has no valid name, so a fixed code stands in for it. The second has a valid name
// and a forbidden NUL in its value, so the name can be reported, in lower case.
test.each([
  ["Bad (name: hidden", "INVALID_HEADER_NAME"],
  ["X-Trace: hidden\0", "x-trace"],
])(
  "a response with the header %j fails, and support learns only from where it came",
  async (line, header) => {
    configureDesktopDiagnostics(await temporaryFolder());
    // A bare socket, because Node's own HTTP server refuses to write such headers.
    const server = net.createServer((socket) => {
      socket.once("data", () => socket.end(`HTTP/1.1 203 OK\r\nServer: fine\r\n${line}\r\n\r\n`));
    });
    const origin = await listen(server);
    install({});
    await expect(fetch(`${origin}/private?also=hidden`)).rejects.toThrow("fetch failed");
    await persistDesktopDiagnostic({});
    const log = await readFile(desktopDiagnosticFile() ?? "", "utf8");
    const { code, failure } = JSON.parse(log.split("\n")[0] ?? "");
    expect(code).toBe("DESKTOP_RESPONSE_HEADERS_INVALID");
    expect(JSON.parse(failure.message)).toMatchObject({
      origin,
      pathHash: expect.stringMatching(/^[0-9a-f]{64}$/),
      requestId: expect.any(Number),
      status: 203,
      header,
    });
    // Checked against the whole log: neither the path, the query nor the header's content may
    // appear in it.
    expect(log).not.toMatch(/hidden|private/);
  },
);

test.skipIf(spawnSync("openssl", ["version"]).error)(
  "a development build trusts its one loopback certificate, and no other",
  async () => {
    // `-keyout -` prints the key along with the certificate, so a single text serves as both `key`
    // and `cert` below.
    const options = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout - -subj /CN=test";
    const extensions = ["-addext", "subjectAltName=IP:127.0.0.1", "-addext", "basicConstraints=CA:FALSE"];
    async function serveSecurely() {
      const pem = spawnSync("openssl", [...options.split(" "), ...extensions], { encoding: "utf8" }).stdout;
      const server = https.createServer({ key: pem, cert: pem }, (_request, response) =>
        response.end("secure"),
      );
      return { pem, url: (await listen(server)).replace("http", "https") };
    }
    // Both certificates have the same subject and address and differ only in their keys, so trust
    // by name would let the second one pass.
    const [own, other] = [await serveSecurely(), await serveSecurely()];
    install({});
    await expect(fetch(own.url)).rejects.toThrow("fetch failed");
    installShellDevelopmentLoopbackCertificate(own.pem);
    // The verifier outlives the test's `fetch`, so it has to be taken back separately.
    onTestFinished(() => verifyLoopbackCertificates(undefined));
    expect(await textOf(own.url)).toBe("secure");
    await expect(fetch(other.url)).rejects.toThrow("fetch failed");
  },
);

test("after the computer has slept, requests don't wait on dead connections, and only harmless ones are sent again", async () => {
  const asked: string[] = [];
  const proxy = await serve(({ method, url }, response) => {
    // The first ones are never answered.
    if (asked.push(`${method} ${url?.at(-1)}`) > 3) response.end("awake");
  });
  install({ http: proxy });
  // Only the clock is faked; real timers and sockets must go on working.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const keyed = { method: "POST", headers: { "Idempotency-Key": "1" }, body: "{}" };
  const answers = [{}, keyed, { method: "POST", body: "{}" }].map((init, index) =>
    fetch(`http://api.invalid/${index}`, init).then(
      (response) => response.text(),
      () => "failed",
    ),
  );
  // All three must have reached the proxy before the clock jumps, or they would not be waiting on
  // dead connections.
  await vi.waitUntil(() => asked.length === 3);
  vi.setSystemTime(Date.now() + 10 * 3_600_000);
  noticeSleep();
  // The GET and the POST with a key are repeated. The plain POST may already have taken effect, so
  // it fails instead.
  expect(await Promise.all(answers)).toEqual(["awake", "awake", "failed"]);
  // Sorted because the repeats may arrive in either order.
  expect(asked.slice(3).toSorted()).toEqual(["GET 0", "POST 1"]);
});

test("what may take long never shares a connection with short requests", async () => {
  // The client's port identifies the connection: equal ports mean that it was reused.
  const url = await serve(({ socket }, response) => response.end(String(socket.remotePort)));
  const { isolate } = install({});
  const connectionOf = async (send: typeof fetch) => (await send(url)).text();
  const usual = await connectionOf(fetch);
  const stream = await connectionOf(isolate("model-stream"));
  const claim = await connectionOf(isolate("execution-claim"));
  expect(new Set([usual, stream, claim]).size).toBe(3);
  // Asking again shows that each kind keeps its connection and doesn't just open a new one every
  // time.
  expect(await connectionOf(fetch)).toBe(usual);
  expect(await connectionOf(isolate("model-stream"))).toBe(stream);
});

test("a conversation is sent to its model as `fetch` would send it", async () => {
  const closed = vi.fn();
  const url = await serve(async (request, response) => {
    const length = Buffer.concat((await request.toArray()) as Buffer[]).length;
    const { "content-length": announced, "x-own": own } = request.headers;
    if (request.url === "/moved") return void response.writeHead(307, { location: "/" }).end();
    if (request.url === "/empty") return void response.writeHead(204).end();
    if (request.url === "/packed") {
      return void response.writeHead(429, { "content-encoding": "gzip" }).end(gzipSync("unpacked"));
    }
    // Serves `/whole` and `/endless`; the latter gets its first bytes but no end, so only the
    // client can finish it.
    response.on("close", closed).writeHead(429, { "retry-after": "7" });
    response.write(JSON.stringify({ length, announced, own }));
    if (request.url === "/whole") response.end();
  });
  const send = install({}).isolate("model-stream");
  const ask = (path: string, signal?: AbortSignal) =>
    send(url + path, {
      method: "POST",
      redirect: "error",
      headers: new Headers({ "x-own": "1" }),
      body: Buffer.alloc(300_000),
      ...(signal && { signal }),
    });
  const whole = await ask("/whole");
  expect([whole.status, whole.headers.get("retry-after")]).toEqual([429, "7"]);
  // The announced length shows that the body went out with a known size and not in chunks.
  expect(await whole.json()).toEqual({ length: 300_000, announced: "300000", own: "1" });
  expect(await (await ask("/packed")).text()).toBe("unpacked");
  expect((await ask("/empty")).body).toBeNull();
  await expect(ask("/moved")).rejects.toThrow("fetch failed");

  // The answer to `/whole` has closed too and must not count below.
  closed.mockClear();
  // Cancelling the body has to reach the server as a closed connection, or the model would go on
  // answering.
  await (await ask("/endless")).body?.cancel();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(1));
  const leaving = new AbortController();
  const reply = await ask("/endless", leaving.signal);
  // The headers have already arrived, so this abort must break off the body.
  leaving.abort();
  await expect(reply.text()).rejects.toThrow();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(2));
  // A signal aborted beforehand gives the abort as the error, not "fetch failed".
  await expect(ask("/whole", AbortSignal.abort())).rejects.toThrow("aborted");
});
