import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { text } from "node:stream/consumers";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { WebSocket, WebSocketServer } from "ws";
import { PageGoneError, type Dispose, type ShellWindowOptions } from "../interface.ts";
import { Admission } from "./admission.ts";
import { decode, encode } from "./codec.ts";
import { messageOf, PageConnection, type ScriptListener } from "./connection.ts";
import { findFilePaths, provideFilePaths } from "./filePaths.ts";
import { readMessage } from "./message.ts";
import { PageFiles } from "./pageFiles.ts";
import { PageRequests } from "./pageRequests.ts";
import { SCHEME_DOMAIN } from "./schemeAddresses.ts";
import { PageSchemes } from "./schemes.ts";
import { bridgeScript } from "./shellScript.ts";
import type { PageTransport, PageTarget } from "./types.ts";

/**
 * A fixed host name, whatever the port: the pages' storage is keyed by it. The desktop shows it as the sender
 * of notifications.
 */
const HOST = "corvane.localhost";
/**
 * Has no port because `hostRules` maps port 80 to the real one. The browser's Host and Origin
 * headers therefore carry none either, and the exact comparisons below hold on every launch.
 */
const ORIGIN = `http://${HOST}`;

/** The bridge's own context in the page. */
const BRIDGE_WORLD = "Corvane bridge";

interface Page {
  /**
   * Kept with the page, not with a connection, so listeners registered in `admit` also serve the
   * connection made after a reload.
   */
  readonly scriptListeners: Map<string, Set<ScriptListener>>;
  /** Absent while the page loads. */
  connection: PageConnection | undefined;
}

export function createPageTransport(): PageTransport {
  return new LoopbackTransport();
}

/** Loaded after the browser has been spawned, which needs it much later. */
async function createSocketServer(): Promise<WebSocketServer> {
  // Gives up the turn, so `listen` registers its handler and starts binding before the import
  // begins.
  await nextTurn();
  const { WebSocketServer } = await import("ws");
  return new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    skipUTF8Validation: true,
    maxPayload: 512 * 1024 * 1024,
  });
}

class LoopbackTransport implements PageTransport {
  readonly requests = new PageRequests();
  readonly schemes = new PageSchemes(ORIGIN);
  /**
   * Takes `schemes`, so it must be initialized after that field.
   */
  readonly #files = new PageFiles(ORIGIN, this.schemes);
  readonly #admission = new Admission();
  readonly #pages = new Map<PageTarget, Page>();
  /** By admission key, which also authenticates requests outside the main socket. */
  readonly #connections = new Map<string, PageConnection>();
  // The browser may find a connection closed that it has just chosen for a request.
  readonly #server = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    this.#handleRequest(request, response).catch(() => response.destroy());
  });
  /**
   * Held as a promise, so upgrades that arrive early wait for the module, and `close` can wait for
   * it too.
   */
  #sockets: Promise<WebSocketServer> | undefined;

  async listen(): Promise<void> {
    this.#sockets = createSocketServer();
    this.#server.on("upgrade", (request, socket, head) => void this.#upgrade(request, socket, head));
    await new Promise<void>((resolve, reject) => {
      this.#server.once("error", reject);
      // Port 0 lets the system pick a free port; a failure to bind rejects through the "error"
      // listener.
      this.#server.listen(0, "127.0.0.1", resolve);
    });
  }

  get hostRules(): string {
    const { port } = this.#server.address() as AddressInfo;
    const own = [HOST, `*.${SCHEME_DOMAIN}`].map((host) => `MAP ${host}:80 127.0.0.1:${port}`);
    // The browser would try IPv6 first, where nobody listens, and Windows takes its time to say so.
    return [...own, "MAP *.localhost 127.0.0.1"].join(",");
  }

  address(options: ShellWindowOptions): { entry: string; url: string } {
    return this.#files.address(options);
  }

  applicationAddress(url: string): string {
    return this.schemes.addresses.fromLoopback(url);
  }

  async admit(target: PageTarget): Promise<void> {
    const { session } = target;
    // Must precede the `onShellScript` calls below, which throw `PageGoneError` for an
    // unregistered target.
    this.#pages.set(target, { scriptListeners: new Map(), connection: undefined });
    session.on("detached", () => {
      this.#pages.get(target)?.connection?.close();
      this.#pages.delete(target);
    });
    this.schemes.attach(session);
    const expectFiles = provideFilePaths(session, () => this.sendToShellScript(target, "file-paths"));
    this.onShellScript(target, "file-paths", expectFiles);
    // The reply repeats the id so that it can be matched to its question. A failed lookup answers
    // with an empty list, and the last catch covers a page that went away in the meantime, for
    // which sending throws.
    this.onShellScript(target, "find-file-paths", (id) => {
      findFilePaths(session, BRIDGE_WORLD, id)
        .catch(() => [])
        .then((paths) => this.sendToShellScript(target, "found-file-paths", { id, paths }))
        .catch(() => undefined);
    });
    // Scheme requests that carry this secret are held in `PageSchemes.serve` until this call; an
    // unknown secret is ignored.
    this.onShellScript(target, "schemes", (secret) => this.schemes.admit(secret));
    const source = bridgeScript({
      bridge: await this.#files.bridge(target.entry),
      entry: target.entry,
      windowKey: this.#admission.createKey(target),
      linkName: this.#files.linkName,
    });
    // Here and in each later document, where it runs before the page's scripts.
    await session.send("Page.addScriptToEvaluateOnNewDocument", {
      source,
      worldName: BRIDGE_WORLD,
      runImmediately: true,
    });
  }

  send(target: PageTarget, channel: string, payload: unknown): void {
    this.#page(target).connection?.send("send", channel, payload);
  }

  /**
   * Does not throw for a page that is gone. Without a connection the result is -Infinity, so the
   * time since the last message computes as Infinity.
   */
  lastMessageAt(target: PageTarget): number {
    return this.#pages.get(target)?.connection?.lastMessageAt ?? -Infinity;
  }

  sendToShellScript(target: PageTarget, name: string, value?: unknown): void {
    this.#page(target).connection?.send("shell", name, value);
  }

  onShellScript(target: PageTarget, name: string, listener: ScriptListener): Dispose {
    const { scriptListeners } = this.#page(target);
    const listeners = scriptListeners.get(name) ?? new Set();
    // `add` returns the set itself. Registering the same function twice under a name keeps one
    // entry, which either disposer removes.
    scriptListeners.set(name, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  async close(): Promise<void> {
    // Upgraded sockets are not covered by `closeAllConnections`, so they are ended here first.
    for (const socket of (await this.#sockets)?.clients ?? []) socket.terminate();
    // The callback comes only once open connections have ended, so awaiting it before
    // `closeAllConnections` could hang on a long request.
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  #page(target: PageTarget): Page {
    const page = this.#pages.get(target);
    if (!page) throw new PageGoneError("The page is gone");
    return page;
  }

  async #handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The host is checked first, so a scheme address with the path `/.shell/sync` still goes to
    // its scheme handler.
    if (request.headers.host !== HOST) return this.schemes.serve(request, response);
    if (request.url === "/.shell/sync") return this.#handleSyncRequest(request, response);
    return this.#files.serve(request, response);
  }

  async #handleSyncRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const connection = this.#connections.get(String(request.headers["x-shell-key"]));
    if (!connection) {
      response.writeHead(403).end("The page has not been let in");
      return;
    }
    const { name, body } = readMessage(await text(request));
    // Errors from here on reach the page as a 500 with their message; a body that cannot be read
    // rejects earlier, and the response is destroyed.
    try {
      const result = await this.requests.receive(name, decode(body).finish([]), connection.target);
      response.end(encode(result, Infinity).text);
    } catch (error) {
      response.writeHead(500).end(messageOf(error));
    }
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { host, origin } = request.headers;
    // The first path segment is skipped: `/a/b/c/d` gives direction "b", id "c" and key "d".
    // Absent segments become empty strings.
    const [, , direction = "", id = "", key = ""] = (request.url ?? "").split("/");
    const connection = this.#connections.get(key);
    // A "messages" socket may come without a known key, because `#join` identifies it through
    // admission. Any other direction needs the key of an existing connection.
    if (host !== HOST || origin !== ORIGIN || (direction !== "messages" && !connection)) {
      socket.destroy();
      return;
    }
    // A client that disconnects while the module is still loading ends only this connection.
    socket.on("error", () => undefined);
    const sockets = await this.#sockets;
    sockets?.handleUpgrade(request, socket, head, (client) => {
      client.on("error", () => undefined);
      if (connection) connection.buffers.connect(client, direction, id);
      else void this.#join(client, socket);
    });
  }

  async #join(socket: WebSocket, stream: Duplex): Promise<void> {
    const { key, target } = await this.#admission.wait(socket, stream);
    const page = this.#pages.get(target);
    // The page may have detached while admission was pending.
    if (!page) return socket.terminate();
    const connection = new PageConnection(target, socket, this.requests, page.scriptListeners);
    page.connection = connection;
    this.#connections.set(key, connection);
    socket.on("close", () => {
      this.#connections.delete(key);
      // After a reload, the old socket can close late; the comparison keeps it from clearing its
      // successor.
      if (page.connection === connection) page.connection = undefined;
    });
  }
}
