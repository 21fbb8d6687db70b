/*
 * Runs one local HTTP server that joins three imitated messengers and the phone page around a
 * single store. A request passes the host check and is then offered to the page and each messenger
 * in turn, until one takes it. WebSocket upgrades go by path to WeCom or Feishu. The phone's
 * requests and the returned `scan` and `write` end in the same two functions, so a program can do
 * what a person does on the page. `origin` is filled in once the server listens, and the
 * messengers read it through a function.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { isRecord, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { isFromOwnUser } from "@corvane/node/socketUser.ts";
import { WebSocketServer } from "ws";
import { feishuMessenger } from "./feishu.ts";
import { readJsonBody, Refusal, sendJson, textIn, type Route } from "./http.ts";
import { PAGE_POLICY, PHONE_SCRIPT, phonePage } from "./page.ts";
import { MessengerStore, people, type PendingScan } from "./state.ts";
import { wecomMessenger } from "./wecom.ts";
import { weixinMessenger } from "./weixin.ts";

/**
 * Stands for WeCom, WeChat and Feishu on this computer: it speaks their bots' protocols, and shows a phone that
 * scans codes and writes. For people who try the product, and for tests.
 */

export interface MessengerOptions {
  /** Where it keeps its data; without it nothing outlives the server. */
  readonly folder?: string | undefined;
  /**
   * Left out, it is 0, and the system picks a free port, which `origin` then shows.
   */
  readonly port?: number;
}

export interface Messengers {
  readonly origin: string;
  readonly store: MessengerStore;
  /** As the phone does. */
  readonly scan: (code: string, personId?: string, verify?: boolean) => void;
  readonly write: (botId: string, text: string, options?: WriteOptions) => void;
  /**
   * Resolves when the server has closed, with its open connections cut.
   */
  readonly close: () => Promise<void>;
}

interface WriteOptions {
  readonly personId?: string;
  readonly file?: { readonly name: string; readonly bytes: Uint8Array };
  /** The number of an earlier message. */
  readonly quotes?: number;
}

/**
 * Any port will do, but the name must match whole: `localhost:8080` passes and `localhost.test`
 * doesn't.
 */
const OWN_HOSTS = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/;

export async function startMessengers({ folder, port = 0 }: MessengerOptions = {}): Promise<Messengers> {
  const store = new MessengerStore(folder);
  let origin = "";
  const wecom = wecomMessenger(store, () => origin);
  const weixin = weixinMessenger(store, () => origin);
  const feishu = feishuMessenger(store, () => origin);

  function scan(code: string, personId: string = people[0].id, verify = false): void {
    const found = store.scans.get(code);
    // A scan that has already moved on is refused just like an unknown code.
    if (!found || found.state !== "waiting") throw new Refusal(404, "No such code");
    // The result lies between 1000 and 9999, so it has four digits and no leading zero. A random
    // 0.5 gives 5500.
    if (verify) store.askForDigits(found, personId, String(Math.floor(1000 + Math.random() * 9000)));
    else store.confirm(found, personId);
  }

  function write(
    botId: string,
    text: string,
    { personId = people[0].id, file, quotes }: WriteOptions = {},
  ): void {
    // A file and a text become two messages, the file first, and a quote belongs to the text.
    // Blank text adds no message.
    const fileId = file && store.addFile(file.name, file.bytes).id;
    const said = { botId, personId, isFromBot: false };
    if (fileId !== undefined) store.add({ ...said, text: "", fileId });
    if (text.trim()) store.add({ ...said, text, ...(quotes !== undefined && { quotes }) });
  }

  // Returns a list of one or none, so that `flatMap` drops the scans that are over.
  const describe = ({ code, messenger, state, digits }: PendingScan) =>
    state === "waiting" || state === "verifying" ? [{ code, messenger, digits }] : [];

  /** What the phone writes makes somebody's assistant act, so other users of the computer don't get it. */
  async function phone(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    // This comes before the paths are looked at, so it covers the script and the files as well as
    // the actions.
    if (!(await isFromOwnUser(request.socket)))
      throw new Refusal(403, "Only for whoever started this server");
    if (url.pathname === "/app/phone.js")
      return void response.writeHead(200, { "Content-Type": "text/javascript" }).end(PHONE_SCRIPT);
    if (url.pathname === "/app/file") {
      const file = ownValue(store.state.files, url.searchParams.get("id") ?? "");
      if (!file) throw new Refusal(404, "Not found");
      // The encoding lets names with Chinese characters, quotes or line breaks pass through a
      // header. `attachment` makes the browser save the file instead of opening it.
      const name = `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`;
      response.writeHead(200, { "Content-Type": "application/octet-stream", "Content-Disposition": name });
      return void response.end(Buffer.from(file.base64, "base64"));
    }
    const { bots, messages, files } = store.state;
    if (url.pathname === "/app/state")
      return sendJson(response, {
        bots: bots.map(({ id, messenger }) => ({ id, messenger })),
        scans: [...store.scans.values()].flatMap(describe),
        messages: messages.map(({ fileId, key: _key, ...message }) => {
          // The state carries only a file's id and name. It is fetched again and again, and the
          // contents would make it large; they come from `/app/file`.
          const file = fileId === undefined ? undefined : ownValue(files, fileId);
          return { ...message, file: file && { id: file.id, name: file.name } };
        }),
      });
    // What follows changes the store. Browsers put the page's origin on a POST, so it has to match
    // the host that was asked. A request without an origin is refused too.
    const isOwnPage = request.headers.origin === `http://${request.headers.host}`;
    if (request.method !== "POST" || !isOwnPage) throw new Refusal(403, "Not from another site");
    const body = await readJsonBody(request);
    // An unknown person becomes undefined, for which `scan` and `write` take the first of
    // `people`.
    const personId = people.find(({ id }) => id === body["personId"])?.id;
    if (url.pathname === "/app/scan") scan(String(body["code"]), personId, body["verify"] === true);
    else if (url.pathname === "/app/remove") store.removeBot(String(body["botId"]));
    else if (url.pathname === "/app/send") {
      const { file } = body;
      write(String(body["botId"]), textIn(body, "text"), {
        ...(personId !== undefined && { personId }),
        ...(isRecord(file) && {
          file: { name: String(file["name"]), bytes: Buffer.from(String(file["base64"]), "base64") },
        }),
      });
    } else throw new Refusal(404, "Not found");
    response.writeHead(204).end();
  }

  const page: Route = (url, request, response) => {
    if (url.pathname.startsWith("/app/")) return phone(url, request, response);
    if (url.pathname !== "/" && !url.pathname.startsWith("/scan/")) return undefined;
    // Only the first language counts: `zh-CN,en` gives the Chinese page and `en,zh` the English
    // one.
    const isChinese = request.headers["accept-language"]?.toLowerCase().startsWith("zh") ?? false;
    response.writeHead(200, {
      "Content-Type": "text/html; charset=utf-8",
      "Content-Security-Policy": PAGE_POLICY,
      "Cache-Control": "no-store",
    });
    return Promise.resolve(void response.end(phonePage(isChinese)));
  };

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Another site's name that leads here must not make its pages part of this one.
    if (!OWN_HOSTS.test(request.headers.host ?? "")) throw new Refusal(403, "Only on this computer");
    const url = new URL(request.url ?? "/", origin);
    for (const route of [page, wecom.route, weixin.route, feishu.route]) {
      // A route returns undefined at once when the path isn't its own. Otherwise its promise is
      // passed on, so that a failure inside it reaches the handler in `createServer`.
      const answer = route(url, request, response);
      if (answer) return answer;
    }
    throw new Refusal(404, "Not found");
  }

  const server = createServer((request, response) => {
    respond(request, response).catch((failure: unknown) => {
      // Once the headers are out the status can't change, so cutting the connection is the only
      // way to show the failure.
      if (response.headersSent) return void response.destroy();
      const status = failure instanceof Refusal ? failure.status : 500;
      if (status === 500) console.error("[messengers]", failure);
      response.writeHead(status).end(failure instanceof Refusal ? failure.message : "");
    });
  });
  const sockets = new WebSocketServer({ noServer: true });
  server.on("upgrade", (request, socket, head) => {
    const url = new URL(request.url ?? "/", origin);
    // WeChat has no socket here, and upgrades on other paths are dropped.
    const accept = { "/wecom": wecom.accept, "/feishu": feishu.accept }[url.pathname];
    // Programs send no origin; a page has nothing to do here.
    if (!accept || request.headers.origin !== undefined) return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, (opened) => accept(opened, url));
  });
  await once(server.listen(port, "127.0.0.1"), "listening");
  // With port 0 the real port is known only after listening, so this can't come earlier.
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    store,
    scan,
    write,
    async close() {
      feishu.close();
      // `closeAllConnections` doesn't reach upgraded sockets, and the server wouldn't finish
      // closing while they are open.
      for (const client of sockets.clients) client.terminate();
      // The wait for "close" is set up before the connections are cut, so the event can't be
      // missed.
      const closed = once(server.close(), "close");
      server.closeAllConnections();
      await closed;
    },
  };
}
