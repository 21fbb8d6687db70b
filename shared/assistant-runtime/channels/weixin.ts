/*
 * Connects a WeChat bot over plain HTTP: a scanned code yields a token, and a long poll then
 * fetches messages until the channel is closed or the token is stale. Each batch is handed to
 * `events` before its cursor is stored, so a failure in between makes the same batch come again.
 * `RecentMessages` is shared by receiving and sending within one connection, so that a quotation
 * that only names a message can be filled in from either side. Replies need the context token that
 * came with a user's message.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { ASSISTANT_SIGN_IN_EXPIRED } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { readable, type BotEvents, type BotProtocol, type ReceivedMessage, type SendTarget } from "./bot.ts";
import { weixinApiOrigin, type WeixinCredential } from "./credentials.ts";
import {
  callJson,
  recordIn,
  requireText,
  textIn,
  timeIn,
  type CallOptions,
  type JsonRecord,
} from "./http.ts";
import { RecentMessages } from "./recentMessages.ts";
import { MAX_MESSAGE_LENGTH } from "./text.ts";
import { downloadFile, fileInItem, uploadFile } from "./weixinFiles.ts";

/** The service wants the version of its own plugin first, then who really calls. */
const CLIENT = { channel_version: "2.4.9/corvane-1.0", bot_agent: "corvane/1.0" };
/**
 * The version from `CLIENT` as one number, a byte for each of the last two places: 2 × 65536 + 4 ×
 * 256 + 9 = 132105. Both must change together.
 */
const CLIENT_VERSION = (2 << 16) | (4 << 8) | 9;
const SCAN_MS = 8 * 60_000;
const POLL_PAUSE_MS = 1000;
/** The service answers a poll after 35 s at the latest. */
const POLL_TIMEOUT_MS = 45_000;
const STALE_TOKEN = -14;
const RETRY_MS = 2000;
const LONG_RETRY_MS = 30_000;

const clientHeaders = {
  "iLink-App-Id": "bot",
  "iLink-App-ClientVersion": String(CLIENT_VERSION),
};

/**
 * The UIN is a new random 32-bit number for each request, written in decimal and then in Base64.
 * Without a token, as before sign-in, there is no Authorization header.
 */
const requestHeaders = (token?: string) => ({
  ...clientHeaders,
  "Content-Type": "application/json",
  AuthorizationType: "ilink_bot_token",
  "X-WECHAT-UIN": Buffer.from(String(randomBytes(4).readUInt32BE())).toString("base64"),
  ...(token !== undefined && { Authorization: `Bearer ${token}` }),
});

/**
 * The first code that isn't zero counts: `ret` 0 with `errcode` -14 gives -14. Missing or
 * non-numeric codes count as 0, which is success.
 */
const codeOf = ({ ret, errcode }: JsonRecord): number => Number(ret) || Number(errcode) || 0;

const records = (value: unknown): readonly JsonRecord[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

const refused = (code: number) => new Error(`ASSISTANT_MESSENGER_REQUEST_FAILED:${code}`);

/**
 * Returns the answer without looking at its code, because `receive` must tell a stale token from
 * other refusals. `request` is for callers to whom any code but 0 is a failure.
 */
async function post(
  { baseUrl, token }: Pick<WeixinCredential, "baseUrl" | "token">,
  path: string,
  body: JsonRecord,
  options: Pick<CallOptions, "signal" | "timeoutMs"> = {},
): Promise<JsonRecord> {
  const headers = requestHeaders(token);
  return callJson(baseUrl + path, {
    ...options,
    headers,
    body: JSON.stringify({ ...body, base_info: CLIENT }),
  });
}

/** HTTP 200 alone says nothing. */
async function request(credential: WeixinCredential, path: string, body: JsonRecord): Promise<JsonRecord> {
  const answer = await post(credential, path, body);
  if (codeOf(answer) !== 0) throw refused(codeOf(answer));
  return answer;
}

const textInItem = (item: JsonRecord): string =>
  textIn(recordIn(item, "text_item"), "text") || textIn(recordIn(item, "voice_item"), "text");

const readItems = (items: readonly JsonRecord[]) => ({
  text: items.flatMap((item) => textInItem(item) || []).join("\n"),
  files: items.flatMap(fileInItem),
});

/** Newer phones name the quoted message without its content. */
function readQuotation(
  items: readonly JsonRecord[],
  recent: RecentMessages,
): Pick<ReceivedMessage, "quoted" | "files"> {
  // Only the first item with a quotation counts.
  const quotation = items.map((item) => item["ref_msg"]).find(isRecord);
  if (!quotation) return { files: [] };
  const item = recordIn(quotation, "message_item");
  const given = readItems([item]);
  // The two sources rank differently: for text, what was remembered comes before what was
  // delivered, with the title last; for files, the delivered ones come first.
  const known = recent.find(textIn(quotation, "svr_id") || textIn(item, "msg_id"));
  const text = known?.text || given.text || textIn(quotation, "title");
  const files = given.files.length > 0 ? given.files : (known?.files ?? []);
  // Undefined if the quotation holds only files, but the empty text if nothing at all is known of
  // it.
  return { quoted: text || files.length === 0 ? text : undefined, files };
}

function readMessage(message: JsonRecord, recent: RecentMessages): ReceivedMessage | undefined {
  // 1 is a user; the bot's own messages come back too.
  if (message["message_type"] !== 1) return undefined;
  const items = records(message["item_list"]);
  const { quoted, files } = readQuotation(items, recent);
  // Stands in when the message has no ID of its own.
  const itemId = items.map((item) => textIn(item, "msg_id")).find(Boolean);
  const id = textIn(message, "message_id") || requireText({ itemId }, "itemId");
  const own = readItems(items);
  // Kept without what it quotes, so that quoting this message later brings back its own words and
  // files only.
  recent.keep(id, own);
  return {
    id,
    senderId: requireText(message, "from_user_id"),
    text: own.text,
    files: [...own.files, ...files],
    quoted,
    sentAt: timeIn(message, "create_time_ms"),
    replyContext: textIn(message, "context_token"),
  };
}

async function sendItem(
  credential: WeixinCredential,
  { senderId, replyContext, key }: SendTarget,
  item: JsonRecord,
  recent?: RecentMessages,
): Promise<void> {
  // Type 2 marks the bot's side; `readMessage` takes only type 1, so this message isn't read as a
  // user's when it comes back.
  const msg = {
    from_user_id: "",
    to_user_id: senderId,
    client_id: key,
    message_type: 2,
    message_state: 2,
    context_token: replyContext,
    item_list: [item],
  };
  const answer = await request(credential, "/ilink/bot/sendmessage", { msg });
  // Remembered under the service's ID, so that a user can quote what the bot said. `tell` has no
  // connection and passes no `recent`.
  recent?.keep(textIn(answer, "message_id"), readItems([item]));
}

const textItem = (text: string): JsonRecord => ({ type: 1, text_item: { text } });

/** Receives until the signal is aborted or the token has become stale. */
async function receive(
  initial: WeixinCredential,
  events: BotEvents<WeixinCredential>,
  recent: RecentMessages,
  signal: AbortSignal,
): Promise<void> {
  // This copy moves on with cursor and reply context. Sending keeps the initial credential, of
  // which it uses only the address and the token, and these don't change here.
  let credential = initial;
  let failures = 0;
  while (!signal.aborted) {
    try {
      const body = { get_updates_buf: credential.cursor ?? "" };
      const options = { signal, timeoutMs: POLL_TIMEOUT_MS };
      const answer = await post(credential, "/ilink/bot/getupdates", body, options);
      const code = codeOf(answer);
      // Ends the loop for good, as polling again with the same token would not help.
      if (code === STALE_TOKEN) return events.ended(ASSISTANT_SIGN_IN_EXPIRED);
      if (code !== 0) throw refused(code);
      events.connected();
      let { replyContext } = credential;
      // One after another, in the order given. If `received` throws, the cursor stays where it
      // was, so messages already taken from this batch may be handed over again.
      for (const each of records(answer["msgs"])) {
        const message = readable(() => readMessage(each, recent), events);
        if (message) await events.received(message);
        // Only the bound user's context is kept, the latest in the batch winning, because `tell`
        // writes to that user. It is stored together with the cursor.
        if (message?.senderId === credential.userId) replyContext = message.replyContext;
      }
      const cursor = textIn(answer, "get_updates_buf");
      if (cursor && cursor !== credential.cursor) {
        // The cursor acknowledges, so it moves on only when all messages before it are stored.
        credential = { ...credential, cursor, ...(replyContext && { replyContext }) };
        await events.store(credential);
      }
      failures = 0;
    } catch (failure) {
      if (signal.aborted) return;
      // A quiet poll may also end like this.
      if ((failure as Error).name === "TimeoutError") continue;
      events.reconnecting();
      // The first two failures in a row wait 2 s each, later ones 30 s, until a poll succeeds. An
      // abort during the wait is swallowed, and the loop condition then ends the loop.
      await sleep(++failures < 3 ? RETRY_MS : LONG_RETRY_MS, undefined, { signal }).catch(() => undefined);
    }
  }
}

export const weixinProtocol: BotProtocol<WeixinCredential> = {
  provider: "WEIXIN",
  botId: ({ botId }) => botId,
  boundSender: ({ userId }) => userId,
  bind: (credential, userId) => ({ ...credential, userId }),

  async beginScan({ weixin }, signal) {
    const begin = await callJson(`${weixin}/ilink/bot/get_bot_qrcode?bot_type=3`, {
      signal,
      headers: requestHeaders(),
      body: JSON.stringify({ local_token_list: [] }),
    });
    const code = encodeURIComponent(requireText(begin, "qrcode"));
    const expiresAt = Date.now() + SCAN_MS;
    // Outlives a single call of `next`: after a redirect, all further polls go to the new host,
    // which also becomes the credential's address if the answer names none.
    let origin = weixin;
    return {
      url: requireText(begin, "qrcode_img_content"),
      expiresAt,
      async next(until, verificationCode) {
        let digits =
          verificationCode === undefined ? "" : `&verify_code=${encodeURIComponent(verificationCode)}`;
        while (Date.now() < expiresAt) {
          const answer = await callJson(`${origin}/ilink/bot/get_qrcode_status?qrcode=${code}${digits}`, {
            signal: until,
            headers: clientHeaders,
            timeoutMs: POLL_TIMEOUT_MS,
          }).catch(() => undefined);
          // The catch above swallows an abort too, so it is raised again here.
          until.throwIfAborted();
          // The digits are repeated until some answer arrives, then dropped, so that a lost
          // response doesn't lose them and an answered code isn't submitted twice.
          if (answer) digits = "";
          const status = textIn(answer, "status");
          if (status === "confirmed") {
            return {
              kind: "signedIn",
              credential: {
                botId: requireText(answer, "ilink_bot_id"),
                token: requireText(answer, "bot_token"),
                userId: requireText(answer, "ilink_user_id"),
                baseUrl: weixinApiOrigin(textIn(answer, "baseurl") || origin),
                connectedAt: new Date().toISOString(),
              },
            };
          }
          // Hands control back to the caller, who calls `next` again with the digits; the deadline
          // keeps running meanwhile.
          if (status.includes("need_verifycode")) return { kind: "verification" };
          if (["expired", "verify_code_blocked", "binded_redirect"].includes(status))
            return { kind: "expired" };
          if (status === "scaned_but_redirect")
            origin = weixinApiOrigin(`https://${requireText(answer, "redirect_host")}`);
          await sleep(POLL_PAUSE_MS, undefined, { signal: until });
        }
        return { kind: "expired" };
      },
    };
  },

  async tell(_addresses, credential, text) {
    const { userId: senderId, replyContext } = credential;
    // Until a message from the bound user has been stored with its context, there is nothing to
    // reply to, and the text is dropped.
    if (replyContext === undefined) return;
    await sendItem(credential, { senderId, replyContext, key: randomUUID() }, textItem(text));
  },

  connect({ weixinFiles }, credential, events) {
    const abort = new AbortController();
    const recent = new RecentMessages();
    // Only tells the service that somebody listens.
    const notify = (what: string) =>
      post(credential, `/ilink/bot/msg/${what}`, {}, { timeoutMs: 3000 }).catch(() => undefined);
    // The first poll may be silent for long.
    void notify("notifystart").then((answer) => {
      if (answer && codeOf(answer) === 0 && !abort.signal.aborted) events.connected();
    });
    // Runs beside the returned connection and isn't awaited until `close`.
    const receiving = receive(credential, events, recent, abort.signal);
    return {
      maxTextLength: MAX_MESSAGE_LENGTH,
      download: (file) => downloadFile(file, weixinFiles),
      async upload(senderId, file) {
        const item = await uploadFile(file, senderId, weixinFiles, (path, body) =>
          request(credential, path, body),
        );
        // The whole item serves as the file ID; `sendFile` parses it and sends it as it stands.
        return JSON.stringify(item);
      },
      sendText: (target, text) => sendItem(credential, target, textItem(text), recent),
      sendFile: (target, fileId) => sendItem(credential, target, JSON.parse(fileId) as JsonRecord, recent),
      // The abort comes first and cuts off a waiting poll or pause. Awaiting the loop lets a
      // message or cursor that is just being stored finish before the channel counts as closed;
      // the stop notice isn't waited for.
      async close() {
        abort.abort();
        void notify("notifystop");
        await receiving;
      },
    };
  },
};
