/*
 * Imitates the Feishu bot service on top of the shared store: app registration, tokens, the
 * message API and the WebSocket that brings messages to a bot. A bot registers by device code,
 * exchanges its id and secret for a ticket in `connect`, and opens its socket with that ticket in
 * `accept`. From then on `deliver` sends it what is undelivered, on each store change and once a
 * second, until `receive` sees the acknowledgement. The bot's answers come back over HTTP through
 * `api` and `say`. Messages and files live in the store, while tickets, tokens and open sockets
 * are kept in memory here.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";
import busboy from "busboy";
import { isRecord, ownValue, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { WebSocket } from "ws";
import { readBody, readJsonBody, Refusal, sendJson, textIn, type Route } from "./http.ts";
import { decodeFrame, encodeFrame, type Frame } from "./feishuFrames.ts";
import type { Bot, ChatMessage, MessengerStore } from "./state.ts";

const ACKNOWLEDGE_MS = 3000;
const AUTH_FAILED = 514;
const CONTROL = 0;
const DATA = 1;
/** What the service tells its clients, in seconds. */
const CLIENT_CONFIG = { PingInterval: 30, ReconnectCount: -1, ReconnectInterval: 2, ReconnectNonce: 1 };

const WITHDRAWN = { code: 230011, msg: "The message was withdrawn." };

const recordOf = (value: unknown): ValueRecord => (isRecord(value) ? value : {});

/**
 * Gathers a multipart form in memory. Without a file the bytes are empty, and of several files the
 * last one counts.
 */
async function readUpload(request: IncomingMessage) {
  const parser = busboy({ headers: request.headers });
  const fields: Record<string, string> = {};
  let bytes = Promise.resolve(Buffer.alloc(0));
  parser.on("field", (name, value) => void (fields[name] = value));
  parser.on("file", (_name, stream) => {
    // Reading starts at once, because busboy doesn't emit "close" while a file stream is left
    // unread, and `done` would then stay pending.
    bytes = buffer(stream) as Promise<Buffer<ArrayBuffer>>;
  });
  const done = Promise.withResolvers<void>();
  parser.on("close", () => done.resolve()).on("error", done.reject);
  request.pipe(parser);
  await done.promise;
  return { fields, bytes: await bytes };
}

/** Text as people see it, whichever way the bot has sent it. */
function textOf(type: unknown, content: ValueRecord): string {
  if (type === "text") return textIn(content, "text");
  const rows = recordOf(content["zh_cn"])["content"];
  // A rich message is a list of rows, each a list of parts. Rows of ["a", "b"] and ["c"] give
  // three lines, since `flat` joins the rows first. Images and files have no such rows and give an
  // empty text.
  return Array.isArray(rows)
    ? rows
        .flat()
        .map((part) => textIn(part, "text"))
        .join("\n")
    : "";
}

export function feishuMessenger(store: MessengerStore, origin: () => string) {
  const sockets = new Map<WebSocket, Bot>();
  const tickets = new Map<string, Bot>();
  const tokens = new Map<string, Bot>();
  /** Messages that a bot has been sent and has not acknowledged yet, until when. */
  const sent = new Map<number, number>();

  // `begin` opens a scan and hands out its code. Other calls count as polls with that code, which
  // stay pending until the scan has a bot and then return the bot's id and secret.
  async function register(request: IncomingMessage, response: Parameters<Route>[2]): Promise<void> {
    const form = new URLSearchParams((await readBody(request)).toString("utf8"));
    if (form.get("action") === "begin") {
      const { code } = store.openScan("feishu");
      return sendJson(response, {
        device_code: code,
        verification_uri_complete: `${origin()}/scan/${code}`,
        expires_in: 600,
        interval: 1,
      });
    }
    const scan = store.scans.get(form.get("device_code") ?? "");
    if (!scan) return sendJson(response, { error: "access_denied" }, 400);
    const { bot } = scan;
    if (!bot) return sendJson(response, { error: "authorization_pending" }, 400);
    const user = { open_id: bot.ownerId, tenant_brand: "feishu" };
    sendJson(response, { client_id: bot.id, client_secret: bot.secret, user_info: user });
  }

  function connect(body: ValueRecord): ValueRecord {
    const bot = store.findBot("feishu", body["AppID"], body["AppSecret"]);
    if (!bot) return { code: AUTH_FAILED, msg: "auth failed", data: {} };
    const ticket = randomUUID();
    tickets.set(ticket, bot);
    // `http` becomes `ws`, and `https` would become `wss`. `origin` is called here and not at
    // setup, when the port isn't known yet.
    const address = `${origin().replace(/^http/, "ws")}/feishu?device_id=${ticket}&service_id=1`;
    return { code: 0, msg: "ok", data: { URL: address, ClientConfig: CLIENT_CONFIG } };
  }

  // Feishu's ids are the store's numbers with a prefix, so `om_12` is message 12. The bot is
  // compared too, so a bot doesn't find messages from another bot's chats.
  const find = (bot: Bot, messageId: string) =>
    store.state.messages.find(({ botId, number }) => botId === bot.id && `om_${number}` === messageId);

  function read(bot: Bot, messageId: string): ValueRecord {
    const found = find(bot, messageId);
    if (!found) return WITHDRAWN;
    const { type, content } = contentOf(found);
    const items = [{ message_id: messageId, msg_type: type, body: { content } }];
    return { code: 0, msg: "success", data: { items } };
  }

  function say(bot: Bot, personId: string, body: ValueRecord): ValueRecord {
    // The content is a JSON string inside the JSON body, so it has to be parsed a second time.
    const content = recordOf(parseJson(String(body["content"])));
    // Both keys hold the id of a stored file: an upload gets the same kind of id under either
    // name.
    const fileId = content["file_key"] ?? content["image_key"];
    const reply = store.add({
      botId: bot.id,
      personId,
      isFromBot: true,
      text: textOf(body["msg_type"], content),
      ...(typeof fileId === "string" && { fileId }),
      ...(typeof body["uuid"] === "string" && { key: body["uuid"] }),
    });
    return { code: 0, msg: "success", data: { message_id: `om_${reply.number}` } };
  }

  async function api(url: URL, request: IncomingMessage, response: Parameters<Route>[2]): Promise<void> {
    const { pathname } = url;
    // This call comes before the token check because it is how a bot gets its token.
    if (pathname.startsWith("/open-apis/auth/v3/tenant_access_token")) {
      const body = await readJsonBody(request);
      const bot = store.findBot("feishu", body["app_id"], body["app_secret"]);
      if (!bot) return sendJson(response, { code: 10014, msg: "app secret invalid" });
      const token = `t-${randomUUID()}`;
      tokens.set(token, bot);
      return sendJson(response, { code: 0, msg: "ok", tenant_access_token: token, expire: 7200 });
    }
    const owner = tokens.get((request.headers.authorization ?? "").replace(/^Bearer /, ""));
    // The bot is looked up again on each call, so a token stops working once the store no longer
    // finds its bot.
    const bot = owner && store.findBot("feishu", owner.id);
    if (!bot) return sendJson(response, { code: 99991663, msg: "Invalid access token" }, 400);
    if (pathname === "/open-apis/im/v1/images" || pathname === "/open-apis/im/v1/files") {
      const { fields, bytes } = await readUpload(request);
      // An image upload may bring no name. The default ends in `.png`, by which `contentOf` later
      // knows it as an image.
      const { id } = store.addFile(fields["file_name"] ?? "image.png", bytes);
      const data = pathname.endsWith("images") ? { image_key: id } : { file_key: id };
      return sendJson(response, { code: 0, msg: "success", data });
    }
    if (pathname === "/open-apis/im/v1/messages") {
      const body = await readJsonBody(request);
      return sendJson(response, say(bot, String(body["receive_id"]), body));
    }
    // `om_5` alone has no action and is read, `om_5/reply` answers it, and `om_5/resources/<id>`
    // fetches a file. A path that doesn't match leaves the id empty and the action undefined, and
    // so ends in the 404 below.
    const [, messageId = "", action, fileId = ""] =
      /^\/open-apis\/im\/v1\/messages\/([^/]+)(?:\/(reply|resources)(?:\/([^/]+))?)?$/.exec(pathname) ?? [];
    if (messageId && !action) return sendJson(response, read(bot, messageId));
    if (action === "reply") {
      const asked = find(bot, messageId);
      const body = await readJsonBody(request);
      // A reply names no recipient. It goes to the person of the message that it answers.
      return sendJson(response, asked ? say(bot, asked.personId, body) : WITHDRAWN);
    }
    const file = action && ownValue(store.state.files, decodeURIComponent(fileId));
    if (!file) throw new Refusal(404, "Not found");
    response
      .writeHead(200, { "Content-Type": "application/octet-stream" })
      .end(Buffer.from(file.base64, "base64"));
  }

  const route: Route = (url, request, response) => {
    if (url.pathname === "/oauth/v1/app/registration") return register(request, response);
    if (url.pathname === "/callback/ws/endpoint")
      return readJsonBody(request).then((body) => sendJson(response, connect(body)));
    return url.pathname.startsWith("/open-apis/") ? api(url, request, response) : undefined;
  };

  // Chooses the message type by the file's extension: `photo.JPG` is sent as an image, `note.ogg`
  // as audio, `report.pdf` as a file. Without a file, or when the store no longer has it, the text
  // is sent.
  function contentOf({ text, fileId }: ChatMessage) {
    const file = fileId === undefined ? undefined : ownValue(store.state.files, fileId);
    const as = (type: string, content: ValueRecord) => ({ type, content: JSON.stringify(content) });
    if (!file) return as("text", { text });
    if (/\.(?:png|jpe?g|gif|webp)$/i.test(file.name)) return as("image", { image_key: file.id });
    // What people record on their phone.
    if (file.name.endsWith(".ogg")) return as("audio", { file_key: file.id, duration: 2000 });
    return as("file", { file_key: file.id, file_name: file.name });
  }

  function eventOf(bot: Bot, written: ChatMessage): ValueRecord {
    const { number, personId, sentAt, quotes } = written;
    const { type, content } = contentOf(written);
    const message = {
      message_id: `om_${number}`,
      create_time: String(sentAt),
      chat_id: `oc_${personId}`,
      chat_type: "p2p",
      message_type: type,
      content,
      ...(quotes !== undefined && { parent_id: `om_${quotes}` }),
    };
    // Each sending gets a new event id. What stays the same when a message is repeated is its
    // `message_id`.
    const header = { event_id: randomUUID(), event_type: "im.message.receive_v1", app_id: bot.id, token: "" };
    return { schema: "2.0", header, event: { sender: { sender_id: { open_id: personId } }, message } };
  }

  /** Again and again, until the bot has acknowledged it. */
  function deliver(): void {
    for (const [socket, bot] of sockets) {
      // The bot may have been removed while its socket was open.
      if (!store.findBot("feishu", bot.id)) {
        socket.close();
        continue;
      }
      for (const message of store.undelivered(bot.id)) {
        // The deadline keeps the frequent calls from repeating a message at once. One sent at 0 ms
        // is skipped at 1000 and 2000 ms, and sent again by the first call from 3000 ms on, unless
        // it has been acknowledged.
        if ((sent.get(message.number) ?? 0) > Date.now()) continue;
        sent.set(message.number, Date.now() + ACKNOWLEDGE_MS);
        const headers = {
          type: "event",
          message_id: String(message.number),
          sum: "1",
          seq: "0",
          trace_id: "t",
        };
        const payload = Buffer.from(JSON.stringify(eventOf(bot, message)));
        socket.send(encodeFrame({ service: 1, method: DATA, headers, payload }));
      }
    }
  }

  function receive(socket: WebSocket, { method, headers, payload }: Frame): void {
    // Any control frame is answered as a ping, and the pong carries the client settings again.
    if (method === CONTROL) {
      const pong = Buffer.from(JSON.stringify(CLIENT_CONFIG));
      socket.send(encodeFrame({ service: 1, method: CONTROL, headers: { type: "pong" }, payload: pong }));
      return;
    }
    // The header holds the bare number that `deliver` put there, without the `om_` prefix.
    const message = store.state.messages.find(({ number }) => String(number) === headers["message_id"]);
    const { code } = recordOf(parseJson(Buffer.from(payload).toString("utf8")));
    // Any other code leaves the message undelivered, so it is sent again after its deadline.
    if (message && code === 200) store.delivered(message);
  }

  function accept(socket: WebSocket, url: URL): void {
    const ticket = url.searchParams.get("device_id") ?? "";
    const bot = tickets.get(ticket);
    if (!bot) return socket.close();
    // A ticket opens one connection. To reconnect, a bot must call `connect` again.
    tickets.delete(ticket);
    sockets.set(socket, bot);
    socket.on("message", (data: Buffer) => receive(socket, decodeFrame(data)));
    socket.on("close", () => sockets.delete(socket));
    // Messages that were written while the bot was away go out now, without waiting for the timer.
    deliver();
  }

  store.events.on("changed", deliver);
  // `unref` keeps this timer from holding the process open by itself.
  const redelivery = setInterval(deliver, 1000).unref();
  return { route, accept, close: () => clearInterval(redelivery) };
}
