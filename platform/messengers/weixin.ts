/*
 * Plays the service's side of the Weixin messenger over plain HTTP: a bot's client gets a code,
 * asks for its status until it is confirmed, then uses the token to poll for messages and to send
 * its own. Files travel apart from messages, in both directions: their encrypted bytes sit in one
 * in-memory map under a name, and the message carries the name and the key. Nothing is pushed;
 * long polls wait on the store's changes instead.
 */
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from "node:crypto";
import { isRecord, ownValue, recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { hangUpSignal, readBody, readJsonBody, Refusal, sendJson, textIn, type Route } from "./http.ts";
import type { Bot, ChatMessage, MessengerStore } from "./state.ts";

const POLL_MS = 25_000;
const STALE_TOKEN = -14;
/** Ids are larger than what JavaScript can count, and go out as numbers. */
const FIRST_ID = 9_007_199_254_741_000n;
/**
 * The hash signs mark an id for withIds, which strips them and the quotes. Message 3 goes out as
 * the bare number 9007199254741003, above JavaScript's safe limit; JSON.stringify would throw on a
 * BigInt, and a Number could lose digits.
 */
const idOf = (number: number) => `#${FIRST_ID + BigInt(number)}#`;
const withIds = (answer: ValueRecord) => JSON.stringify(answer).replaceAll(/"#(\d+)#"/g, "$1");
const IMAGE = /\.(?:png|jpe?g|gif|webp)$/i;

const recordOf = (value: unknown): ValueRecord => (isRecord(value) ? value : {});

/** The service's own name for this key in a message: base64 of the hexadecimal text. */
const readKey = (text: unknown) => Buffer.from(Buffer.from(String(text), "base64").toString("latin1"), "hex");

export function weixinMessenger(store: MessengerStore, origin: () => string) {
  /** Encrypted files by the name under which a message refers to them. */
  const encrypted = new Map<string, Buffer<ArrayBuffer>>();

  // Each call makes a new key and name, so a message fetched twice has two encrypted copies. The
  // cipher's padding makes the copy longer than the file, while len tells the plain size: 20 bytes
  // are held as 32, with len 20.
  function itemOf({ text, fileId }: ChatMessage): ValueRecord {
    const file = fileId === undefined ? undefined : ownValue(store.state.files, fileId);
    if (!file) return { type: 1, text_item: { text } };
    const key = randomBytes(16);
    const cipher = createCipheriv("aes-128-ecb", key, null);
    const bytes = Buffer.from(file.base64, "base64");
    const name = randomUUID();
    encrypted.set(name, Buffer.concat([cipher.update(bytes), cipher.final()]));
    const media = {
      encrypt_query_param: name,
      aes_key: Buffer.from(key.toString("hex")).toString("base64"),
      encrypt_type: 1,
    };
    return IMAGE.test(file.name)
      ? { type: 2, image_item: { media, aeskey: key.toString("hex") } }
      : { type: 4, file_item: { media, file_name: file.name, len: String(bytes.length) } };
  }

  /** As newer phones do, which leave the content out. */
  const quotationOf = ({ quotes }: ChatMessage): ValueRecord =>
    quotes === undefined ? {} : { ref_msg: { svr_id: idOf(quotes) } };

  // The client's cursor decides what is new; isDelivered is not touched. With cursor 4 and
  // messages 5 and 7 waiting, both go out with get_updates_buf 7, and the next poll asks for
  // numbers above 7. An empty poll gives the cursor back unchanged.
  async function updates(bot: Bot, cursor: number, signal: AbortSignal): Promise<string> {
    const waiting = () =>
      store.state.messages.filter(
        ({ botId, isFromBot, number }) => botId === bot.id && !isFromBot && number > cursor,
      );
    const until = Date.now() + POLL_MS;
    // Any change in the store ends nextChange, also one for another bot, so the loop checks again
    // and waits only for the time left. Nothing is awaited between the check and the listener, so
    // no message slips by.
    while (waiting().length === 0 && Date.now() < until && !signal.aborted && store.findBot("weixin", bot.id))
      await store.nextChange(until - Date.now(), signal);
    // The bot may have been removed during the wait.
    if (!store.findBot("weixin", bot.id)) return JSON.stringify({ ret: STALE_TOKEN });
    const messages = waiting();
    return withIds({
      ret: 0,
      msgs: messages.map((message) => ({
        message_id: idOf(message.number),
        from_user_id: message.personId,
        message_type: 1,
        context_token: `context-${message.number}`,
        create_time_ms: message.sentAt,
        item_list: [{ ...itemOf(message), ...quotationOf(message) }],
      })),
      get_updates_buf: String(messages.at(-1)?.number ?? cursor),
    });
  }

  /** Returns the id of what it has become. */
  function receive(bot: Bot, message: ValueRecord): string | undefined {
    // The last item decides the id; with no items it stays undefined, and JSON leaves message_id
    // out.
    let id: string | undefined;
    const items = recordsIn(message["item_list"]);
    for (const item of items) {
      const said = { botId: bot.id, personId: String(message["to_user_id"]), isFromBot: true };
      const key = String(message["client_id"]);
      const content = recordOf(item["image_item"] ?? item["file_item"]);
      const media = recordOf(content["media"]);
      const bytes = encrypted.get(String(media["encrypt_query_param"]));
      // Without uploaded bytes under that name the item is read as text.
      if (!bytes) {
        id = idOf(store.add({ ...said, key, text: textIn(item["text_item"], "text") }).number);
        continue;
      }
      const decipher = createDecipheriv("aes-128-ecb", readKey(media["aes_key"]), null);
      const plain = Buffer.concat([decipher.update(bytes), decipher.final()]);
      const name = typeof content["file_name"] === "string" ? content["file_name"] : "image.png";
      // The file has to be stored first: add saves the whole state, and addFile does not.
      id = idOf(store.add({ ...said, key, text: "", fileId: store.addFile(name, plain).id }).number);
    }
    return id;
  }

  async function api(url: URL, request: Parameters<Route>[1], response: Parameters<Route>[2]): Promise<void> {
    const [, action = ""] = /^\/ilink\/bot\/(.+)$/.exec(url.pathname) ?? [];
    if (action === "get_bot_qrcode") {
      const { code } = store.openScan("weixin");
      return sendJson(response, { ret: 0, qrcode: code, qrcode_img_content: `${origin()}/scan/${code}` });
    }
    if (action === "get_qrcode_status") {
      const scan = store.scans.get(url.searchParams.get("qrcode") ?? "");
      if (!scan) return sendJson(response, { status: "expired" });
      const digits = url.searchParams.get("verify_code");
      // Right digits confirm at once, wrong ones lead to need_verifycode again. Only a code in
      // state waiting holds the request, and the state is read afresh below because it may have
      // changed meanwhile.
      if (scan.state === "verifying" && digits !== null && digits === scan.digits)
        store.confirm(scan, scan.personId ?? "");
      else if (scan.state === "waiting") await store.nextChange(POLL_MS, hangUpSignal(response));
      if (scan.state === "verifying") return sendJson(response, { status: "need_verifycode" });
      const { bot } = scan;
      return sendJson(
        response,
        bot
          ? {
              status: "confirmed",
              bot_token: `${bot.id}.${bot.secret}`,
              ilink_bot_id: bot.id,
              ilink_user_id: bot.ownerId,
              baseurl: origin(),
            }
          : { status: "wait" },
      );
    }
    // The token is id and secret with a dot between, and neither holds a dot itself. A missing
    // secret becomes empty text, not undefined, because findBot skips the comparison for
    // undefined.
    const [id, secret = ""] = (request.headers.authorization ?? "").replace(/^Bearer /, "").split(".");
    const bot = store.findBot("weixin", id, secret);
    const body = await readJsonBody(request);
    if (!bot) return sendJson(response, { ret: STALE_TOKEN });
    switch (action) {
      // A missing or unreadable cursor counts as 0, which asks for everything that people wrote to
      // the bot.
      case "getupdates":
        return sendJson(
          response,
          await updates(bot, Number(body["get_updates_buf"]) || 0, hangUpSignal(response)),
        );
      case "sendmessage":
        return sendJson(response, withIds({ ret: 0, message_id: receive(bot, recordOf(body["msg"])) }));
      case "getuploadurl":
        return sendJson(response, { ret: 0, upload_param: randomUUID() });
      case "msg/notifystart":
      case "msg/notifystop":
        return sendJson(response, { ret: 0 });
      default:
        throw new Refusal(404, "Not found");
    }
  }

  const route: Route = (url, request, response) => {
    if (url.pathname.startsWith("/ilink/bot/")) return api(url, request, response);
    const name = url.searchParams.get("encrypted_query_param") ?? "";
    if (url.pathname === "/c2c/upload")
      return readBody(request).then((bytes) => {
        // The name comes from the request and is echoed in the header; receive later finds the
        // bytes by it. A second upload under the same name replaces the first.
        encrypted.set(name, bytes);
        response.writeHead(200, { "x-encrypted-param": name }).end();
      });
    if (url.pathname !== "/c2c/download") return undefined;
    const bytes = encrypted.get(name);
    if (!bytes) throw new Refusal(404, "Not found");
    return Promise.resolve(void response.writeHead(200).end(bytes));
  };
  return { route };
}
