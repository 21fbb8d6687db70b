/*
 * Runs the loopback HTTP and WebSocket server through which the shell's pages load their files and
 * talk to the host. A page is first admitted as a target, then its message socket shows a key that
 * was handed to its top frame, and from then on a PageConnection carries its messages. The same
 * key identifies the page's sockets for large buffers and its synchronous requests. `listen` must
 * have finished before `hostRules` is read, and a target must be admitted before messages or
 * listeners are used with it.
 */
import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { text } from "node:stream/consumers";
import { WebSocketServer, type WebSocket } from "ws";
import { PageGoneError, type Dispose, type ShellWindowOptions } from "../interface.ts";
import { decode, encode } from "./codec.ts";
import { PageConnection, type ScriptListener } from "./connection.ts";
import { tellFilePaths } from "./filePaths.ts";
import { ADMISSION, readMessage } from "./message.ts";
import { PageFiles } from "./pageFiles.ts";
import { PageRequests } from "./pageRequests.ts";
import { SCHEME_DOMAIN } from "./schemeAddresses.ts";
import { PageSchemes } from "./schemes.ts";
import type { PageRoad, PageTarget } from "./types.ts";

const HOST = "application.localhost";
const ORIGIN = `http://${HOST}`;
/** How long a socket may take to show its key. */
const ADMISSION_MS = 30_000;

interface Admitted {
  readonly scriptListeners: Map<string, Set<ScriptListener>>;
  /**
   * Undefined until a socket has shown a key, and again after that socket closes.
   */
  connection: PageConnection | undefined;
}

export function createPageRoad(): PageRoad {
  return new LoopbackRoad();
}

class LoopbackRoad {
  readonly requests = new PageRequests();
  readonly schemes = new PageSchemes(ORIGIN);
  readonly #files = new PageFiles(ORIGIN, this.schemes);
  readonly #pages = new Map<PageTarget, Admitted>();
  /** Keys given to top frames and not yet shown, each good for one socket. */
  readonly #keys = new Map<string, PageTarget>();
  /** By the key that let them in. */
  readonly #connections = new Map<string, PageConnection>();
  readonly #server = createServer((request, response) => {
    // A failure that was not answered further down ends the response without a reply, instead of
    // becoming an unhandled rejection.
    this.#answer(request, response).catch(() => response.destroy());
  });
  readonly #sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    skipUTF8Validation: true,
    maxPayload: 512 * 1024 * 1024,
  });

  async listen(): Promise<void> {
    this.#server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
    await new Promise<void>((resolve, reject) => {
      this.#server.once("error", reject);
      // Port 0 lets the system choose a free port, which `hostRules` then reads from the server.
      this.#server.listen(0, "127.0.0.1", resolve);
    });
  }

  get hostRules(): string {
    const { port } = this.#server.address() as AddressInfo;
    // With port 5000, the first rule maps application.localhost:80 to port 5000 of the loopback
    // interface, so page URLs need no port and stay the same from run to run.
    return [HOST, `*.${SCHEME_DOMAIN}`].map((host) => `MAP ${host}:80 127.0.0.1:${port}`).join(",");
  }

  address(options: ShellWindowOptions): { entry: string; url: string } {
    return this.#files.address(options);
  }

  async admit(target: PageTarget): Promise<void> {
    // Comes first because `onShellScript` and `tellShellScript` look the target up here and throw
    // PageGoneError without it.
    this.#pages.set(target, { scriptListeners: new Map(), connection: undefined });
    target.session.on("detached", () => {
      // Terminating the socket also triggers its close listener, which removes the connection from
      // `#connections`.
      this.#pages.get(target)?.connection?.close();
      this.#pages.delete(target);
    });
    this.schemes.attach(target.session);
    const expectFiles = tellFilePaths(target.session, () => this.tellShellScript(target, "file-paths"));
    this.onShellScript(target, "file-paths", expectFiles);
    // A socket that opened before this target was in `#pages` missed the keys given out in
    // `#await`, so one is given here too.
    await this.#giveKey(target);
  }

  applicationAddress(url: string): string {
    return this.schemes.addresses.fromLoopback(url);
  }

  send(target: PageTarget, channel: string, payload: unknown): void {
    // Dropped silently while the page has no connection; nothing is queued for later.
    this.#page(target).connection?.send("send", channel, payload);
  }

  tellShellScript(target: PageTarget, name: string, value?: unknown): void {
    this.#page(target).connection?.send("shell", name, value);
  }

  onShellScript(target: PageTarget, name: string, listener: ScriptListener): Dispose {
    const { scriptListeners } = this.#page(target);
    const listeners = scriptListeners.get(name) ?? new Set();
    // The connection reads this same map, so listeners work whether they are added before or after
    // the page connects, and survive a reconnect.
    scriptListeners.set(name, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  async close(): Promise<void> {
    // Upgraded sockets are not covered by `closeAllConnections`, yet the server's close callback
    // waits for them, so they are ended first.
    for (const socket of this.#sockets.clients) socket.terminate();
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  #page(target: PageTarget): Admitted {
    const page = this.#pages.get(target);
    if (!page) throw new PageGoneError("The page is gone");
    return page;
  }

  /**
   * Hands a fresh key to the window's top frame if it shows its entry page. `location` cannot be
   * forged, no other frame is asked, and the page's scripts cannot see what the function is given.
   */
  async #giveKey(target: PageTarget): Promise<void> {
    const key = randomBytes(16).toString("hex");
    this.#keys.set(key, target);
    const expression = `location.origin + location.pathname === ${JSON.stringify(target.entry)} && ${ADMISSION}("${key}")`;
    // The evaluation fails if the page has gone meanwhile. The key then simply expires.
    await target.session.send("Runtime.evaluate", { expression, silent: true }).catch(() => undefined);
    // Unreferenced, so that a pending key does not keep the process running.
    setTimeout(() => this.#keys.delete(key), ADMISSION_MS).unref();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The application's own files have one fixed host; requests for other hosts belong to the
    // schemes.
    if (request.headers.host !== HOST) return this.schemes.serve(request, response);
    if (request.url === "/.shell/sync") return this.#answerSync(request, response);
    return this.#files.serve(request, response);
  }

  async #answerSync(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A missing header becomes the text "undefined", which matches no key, since keys are 32 hex
    // digits.
    const connection = this.#connections.get(String(request.headers["x-shell-key"]));
    if (!connection || request.method !== "POST") {
      response.writeHead(403).end("PAGE_NOT_ADMITTED");
      return;
    }
    const { name, body } = readMessage(await text(request));
    try {
      const sender = { window: connection.target.window };
      const result = await this.requests.receive(name, decode(body).finish([]), sender);
      // The infinite limit keeps buffers of any size inline, because a synchronous answer consists
      // of this one text. For the same reason the request is finished with no parts.
      response.end(encode(result, Infinity).text);
    } catch (error) {
      response.writeHead(500).end(error instanceof Error ? error.message : String(error));
    }
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { host, origin, "sec-websocket-protocol": key } = request.headers;
    // "/.shell/in/push3" gives the direction "in" and the id "push3"; "/.shell/messages" leaves
    // the id empty.
    const [, direction, id = ""] = /^\/\.shell\/(messages|in|out)(?:\/(\w+))?$/.exec(request.url ?? "") ?? [];
    const connection = this.#connections.get(key ?? "");
    // A message socket has no connection yet, as its key comes in its first message. Buffer
    // sockets name the key of an existing connection as their subprotocol.
    if (host !== HOST || origin !== ORIGIN || (direction !== "messages" && !connection)) {
      socket.destroy();
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (client) => {
      // Without a listener, an error event would be thrown and could bring down the host.
      client.on("error", () => undefined);
      if (direction === "messages") this.#await(client);
      else if (direction === "in") connection?.buffers.arrived(id, client);
      else connection?.buffers.send(id, client).catch(() => client.terminate());
    });
  }

  /** A new socket belongs to one of the windows: each is given a key, and one comes back here. */
  #await(socket: WebSocket): void {
    const deadline = setTimeout(() => socket.terminate(), ADMISSION_MS);
    let connection: PageConnection | undefined;
    socket.on("message", (data: Buffer) => {
      const message = data.toString("utf8");
      if (connection) {
        connection.receive(message).catch(() => socket.terminate());
        return;
      }
      const { kind, body: key } = readMessage(message);
      const target = this.#keys.get(key);
      const page = target && this.#pages.get(target);
      // A message that shows no valid key is ignored, and the deadline keeps running.
      if (kind !== "key" || !page) return;
      clearTimeout(deadline);
      this.#keys.delete(key);
      connection = new PageConnection(target, socket, this.requests, page.scriptListeners);
      // Set in the same turn as the key is accepted, so the next message already finds the
      // connection.
      page.connection = connection;
      this.#connections.set(key, connection);
      socket.on("close", () => {
        this.#connections.delete(key);
        // A reloaded page may have connected anew before its old socket closes, and the newer
        // connection must stay.
        if (page.connection === connection) page.connection = undefined;
      });
    });
    socket.on("close", () => clearTimeout(deadline));
    // With three windows open, three keys are made. The socket shows one of them, and the other
    // two expire after 30 seconds.
    for (const target of this.#pages.keys()) this.#giveKey(target).catch(() => undefined);
  }
}
