/*
 * Checks the host's WebSocket factory against a local server: which handshakes carry the
 * application's origin, which URLs are refused and how a binary frame is treated. `setUp` starts
 * the server and returns `open` for the client side and `accept` for the server side of a
 * connection. Handlers are attached right after the socket is created, before any message from its
 * port can arrive.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer, type WebSocket } from "ws";
import { createProxyRouter } from "../network/proxiedFetch.ts";
import { NO_PROXY } from "@corvane/web/proxyRules.ts";
import { listen } from "../testing/httpServer.ts";
import { createHostWebSocketFactory } from "./socketRelay.ts";

const APPLICATION = "https://app.example/start";
const proxies = createProxyRouter(async () => NO_PROXY, true);

async function setUp() {
  const http = createServer();
  const server = new WebSocketServer({ server: http });
  // Open sockets would otherwise outlive the test.
  onTestFinished(() => server.clients.forEach((client) => client.terminate()));
  const endpoint = `${(await listen(http)).replace("http", "ws")}/ws`;
  const openSocket = createHostWebSocketFactory(endpoint, APPLICATION, proxies);
  function open(url: string) {
    const socket = openSocket(url);
    const messages: unknown[] = [];
    socket.onmessage = ({ data }) => messages.push(data);
    return { socket, messages, closed: new Promise((resolve) => (socket.onclose = resolve)) };
  }
  const accept = () => once(server, "connection") as Promise<[WebSocket, IncomingMessage]>;
  return { server, endpoint, open, accept };
}

test("only the realtime endpoint gets the application's origin, and a binary frame ends the socket", async () => {
  const { endpoint, open, accept } = await setUp();
  open(`${endpoint}/other`);
  // Same server, but another path, so the handshake goes out without the origin.
  expect((await accept())[1].headers.origin).toBeUndefined();

  const { socket, messages, closed } = open(endpoint);
  // The socket exists before the handshake is done, and until then it refuses to send.
  expect(() => socket.send("early")).toThrow("DESKTOP_REALTIME_WEBSOCKET_NOT_OPEN");
  const [peer, request] = await accept();
  expect(request.headers.origin).toBe("https://app.example");
  peer.send("text");
  peer.send(Buffer.from("binary"));
  await closed;
  // The text frame sent before the binary one is still delivered; the binary one is not.
  expect(messages).toEqual(["text"]);
});

test.each([
  ["a query", (url: string) => `${url}?ticket=secret`],
  ["a fragment", (url: string) => `${url}#secret`],
  ["a user", (url: string) => url.replace("//", "//ann:secret@")],
  ["another scheme", (url: string) => url.replace("ws:", "http:")],
])("a URL with %s is never dialled", async (_name, change) => {
  const { server, endpoint, open } = await setUp();
  // The relay closes the port without a message, which the socket reports as 1006.
  expect(await open(change(endpoint)).closed).toEqual({ code: 1006 });
  expect(server.clients.size).toBe(0);
  // The same URL as the configured endpoint fails at once, when the factory is created.
  expect(() => createHostWebSocketFactory(change(endpoint), APPLICATION, proxies)).toThrow(
    "DESKTOP_REALTIME_WEBSOCKET_URL_INVALID",
  );
});

test("an application URL with a user is refused", () => {
  expect(() =>
    createHostWebSocketFactory("wss://api.example/ws", "https://ann@app.example", proxies),
  ).toThrow("DESKTOP_REALTIME_ORIGIN_INVALID");
});
