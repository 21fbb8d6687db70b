/*
 * Plays the service's side of the WeCom messenger: HTTP routes for scanning a code and fetching
 * encrypted files, and a WebSocket over which bots sign in, get messages and answer. A socket
 * given to accept has to subscribe before its other commands are handled. A change in the store
 * makes deliver push what is still undelivered, and the bot's answers go through handle back into
 * the store. Sockets, request ids, download keys and unfinished uploads live in memory; bots,
 * messages and files live in the shared store.
 */
import { createCipheriv, randomBytes, randomUUID } from "node:crypto";
import { isRecord, ownValue, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { WebSocket } from "ws";
import { Refusal, sendJson, type Route } from "./http.ts";
import type { Bot, ChatMessage, MessengerStore } from "./state.ts";

const UNKNOWN_REQUEST = 846605;
const SIGN_IN_REFUSED = 40001;
const BLOCK = 32;
const OPEN = 1;

/** The way in which the service encrypts files: its padding fills up to 32 bytes, not 16. */
function encrypt(bytes: Uint8Array, key: Buffer): Buffer {
  // Between 1 and 32 bytes, each holding the count, so the reader can strip them by the last byte:
  // 45 bytes get 19 and become 64, and 64 bytes get a whole block of 32.
  const padding = BLOCK - (bytes.length % BLOCK);
  // The IV is the key's first 16 bytes, so aeskey is all that the bot needs. Node's own padding
  // has to be off, or it would add 16 more bytes after these.
  const cipher = createCipheriv("aes-256-cbc", key, key.subarray(0, 16)).setAutoPadding(false);
  return Buffer.concat([
    cipher.update(Buffer.concat([bytes, Buffer.alloc(padding, padding)])),
    cipher.final(),
  ]);
}

const recordOf = (value: unknown): ValueRecord => (isRecord(value) ? value : {});

export function wecomMessenger(store: MessengerStore, origin: () => string) {
  const sockets = new Map<string, WebSocket>();
  /** The person whom a request's answer goes to. */
  const requests = new Map<string, string>();
  // The connection that a message last went out on. It stops a second push while the pong is
  // outstanding, yet lets a new connection get the message again.
  const sent = new WeakMap<ChatMessage, WebSocket>();
  const downloads = new Map<string, { readonly fileId: string; readonly key: Buffer }>();
  const uploads = new Map<string, { readonly name: string; readonly chunks: Buffer[] }>();

  const route: Route = (url, _request, response) => {
    const code = url.searchParams.get("scode") ?? "";
    switch (url.pathname) {
      case "/ai/qc/generate": {
        const scan = store.openScan("wecom");
        const data = { scode: scan.code, auth_url: `${origin()}/scan/${scan.code}` };
        return Promise.resolve(sendJson(response, { data }));
      }
      case "/ai/qc/gen":
        return Promise.resolve(
          void response.writeHead(303, { Location: `/scan/${encodeURIComponent(code)}` }).end(),
        );
      // An unknown code looks the same as one that is not confirmed yet: both give wait.
      case "/ai/qc/query_result": {
        const bot = store.scans.get(code)?.bot;
        const data = bot
          ? { status: "success", bot_info: { botid: bot.id, secret: bot.secret } }
          : { status: "wait" };
        return Promise.resolve(sendJson(response, { data }));
      }
      case "/wecom/file": {
        const download = downloads.get(url.searchParams.get("id") ?? "");
        const file = download && ownValue(store.state.files, download.fileId);
        if (!file) throw new Refusal(404, "Not found");
        const name = `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`;
        response.writeHead(200, { "Content-Type": "application/octet-stream", "Content-Disposition": name });
        return Promise.resolve(void response.end(encrypt(Buffer.from(file.base64, "base64"), download.key)));
      }
      default:
        return undefined;
    }
  };

  // A message with a file goes out as the file alone, without its text. The type doubles as the
  // property name: photo.JPG gives msgtype image and the url and aeskey under image, notes.pdf
  // gives the same under file.
  function contentOf({ text, fileId }: ChatMessage): ValueRecord {
    const file = fileId === undefined ? undefined : ownValue(store.state.files, fileId);
    if (!file) return { msgtype: "text", text: { content: text } };
    const id = randomUUID();
    const key = randomBytes(32);
    downloads.set(id, { fileId: file.id, key });
    const content = { url: `${origin()}/wecom/file?id=${id}`, aeskey: key.toString("base64") };
    const msgtype = /\.(?:png|jpe?g)$/i.test(file.name) ? "image" : "file";
    return { msgtype, [msgtype]: content };
  }

  /** There is no acknowledgement; all that counts is that the connection still holds. */
  function deliver(bot: Bot): void {
    const socket = sockets.get(bot.id);
    if (socket?.readyState !== OPEN) return;
    for (const message of store.undelivered(bot.id)) {
      if (sent.get(message) === socket) continue;
      sent.set(message, socket);
      const requestId = randomUUID();
      // Kept after the first answer, as a streamed answer can come in several frames with the same
      // request id.
      requests.set(requestId, message.personId);
      const quoted = store.quotedBy(message);
      const body = {
        msgid: `wecom-${message.number}`,
        aibotid: bot.id,
        chattype: "single",
        create_time: Math.floor(message.sentAt / 1000),
        from: { userid: message.personId },
        ...contentOf(message),
        ...(quoted && { quote: contentOf(quoted) }),
      };
      socket.send(JSON.stringify({ cmd: "aibot_msg_callback", headers: { req_id: requestId }, body }));
      // The pong counts as the receipt. Saving it is a change, which calls deliver again, and
      // there sent holds back whatever is already on its way.
      socket.once("pong", () => store.delivered(message));
      socket.ping();
    }
  }

  /** Returns the answer's body, or the code of a refusal. */
  function handle(bot: Bot, command: unknown, requestId: string, body: ValueRecord): ValueRecord | number {
    // The content sits under the property that msgtype names; a missing record or a field of the
    // wrong type ends as empty text. With a known key the store replaces the text: frames with
    // stream id s1 saying Hel and then Hello leave one message, Hello.
    const say = (personId: string, key: string | undefined) => {
      const content = recordOf(body[String(body["msgtype"])]);
      const fileId = typeof content["media_id"] === "string" ? content["media_id"] : undefined;
      const text = typeof content["content"] === "string" ? content["content"] : "";
      store.add({
        botId: bot.id,
        personId,
        isFromBot: true,
        text,
        ...(fileId !== undefined && { fileId }),
        ...(key !== undefined && { key }),
      });
      return {};
    };
    switch (command) {
      case "ping":
        return {};
      case "aibot_respond_msg": {
        const personId = requests.get(requestId);
        const stream = recordOf(body["stream"])["id"];
        return personId === undefined
          ? UNKNOWN_REQUEST
          : say(personId, typeof stream === "string" ? stream : undefined);
      }
      case "aibot_send_msg":
        return say(String(body["chatid"]), undefined);
      case "aibot_upload_media_init": {
        const id = randomUUID();
        uploads.set(id, { name: String(body["filename"]), chunks: [] });
        return { upload_id: id };
      }
      case "aibot_upload_media_chunk": {
        const upload = uploads.get(String(body["upload_id"]));
        if (!upload) return UNKNOWN_REQUEST;
        // Placed by index, so chunks may come in any order.
        upload.chunks[Number(body["chunk_index"])] = Buffer.from(String(body["base64_data"]), "base64");
        return {};
      }
      case "aibot_upload_media_finish": {
        const upload = uploads.get(String(body["upload_id"]));
        if (!upload) return UNKNOWN_REQUEST;
        // A second finish is refused. addFile itself does not save; the file reaches the disk with
        // the next change, such as the message that carries its media_id.
        uploads.delete(String(body["upload_id"]));
        return { media_id: store.addFile(upload.name, Buffer.concat(upload.chunks)).id };
      }
      default:
        return UNKNOWN_REQUEST;
    }
  }

  function accept(socket: WebSocket): void {
    let bot: Bot | undefined;
    socket.on("message", (data: Buffer) => {
      const frame = recordOf(parseJson(data.toString("utf8")));
      const requestId = String(recordOf(frame["headers"])["req_id"]);
      const body = recordOf(frame["body"]);
      const answer = (result: ValueRecord | number) =>
        socket.send(
          JSON.stringify(
            typeof result === "number"
              ? { headers: { req_id: requestId }, errcode: result, errmsg: "refused" }
              : { headers: { req_id: requestId }, errcode: 0, errmsg: "ok", body: result },
          ),
        );
      if (frame["cmd"] !== "aibot_subscribe") {
        // A removed bot may say nothing any more.
        const isKnown = bot !== undefined && store.findBot("wecom", bot.id) !== undefined;
        return answer(isKnown && bot ? handle(bot, frame["cmd"], requestId, body) : SIGN_IN_REFUSED);
      }
      bot = store.findBot("wecom", body["bot_id"], body["secret"]);
      answer(bot ? {} : SIGN_IN_REFUSED);
      if (!bot) return;
      const previous = sockets.get(bot.id);
      // A bot has one connection, and the newest wins. The entry changes before the old socket is
      // closed, so the old one's close handler sees a different socket and leaves the new entry
      // alone.
      sockets.set(bot.id, socket);
      if (previous && previous !== socket) {
        const event = { msgtype: "event", event: { eventtype: "disconnected_event" } };
        previous.send(
          JSON.stringify({ cmd: "aibot_event_callback", headers: { req_id: randomUUID() }, body: event }),
        );
        previous.close();
      }
      // Brings what was written while the bot was away, and what the previous socket got without a
      // pong.
      deliver(bot);
    });
    socket.on("close", () => {
      if (bot && sockets.get(bot.id) === socket) sockets.delete(bot.id);
    });
  }

  store.events.on("changed", () => {
    for (const id of sockets.keys()) {
      const bot = store.findBot("wecom", id);
      // Closing is enough for a removed bot, as the close handler drops the entry.
      if (bot) deliver(bot);
      else sockets.get(id)?.close();
    }
  });
  return { route, accept };
}
