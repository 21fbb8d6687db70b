/*
 * Registers a Feishu bot by a scanned code, then receives its private messages over a socket and
 * sends the replies. The scan yields the credential from which `tell` and `connect` each build
 * their own client. An incoming event is parsed, completed with what it quotes, and handed to
 * `events.received` in order of arrival; its message id comes back as `replyContext`, to which
 * replies are addressed. The functions inside `connect` share the bot's recent texts, the queue of
 * messages, those still being stored and the reconnection delay. A file has to go through `upload`
 * first, since `sendFile` parses the string returned there.
 */
import { buffer } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import {
  ASSISTANT_CONNECTION_REFUSED,
  ASSISTANT_SIGN_IN_EXPIRED,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { MessengerAddresses } from "./addresses.ts";
import { readable, unfitFile, type BotProtocol, type ReceivedMessage, type SendTarget } from "./bot.ts";
import type { FeishuCredential } from "./credentials.ts";
import { readContent } from "./feishuContent.ts";
import { callJson, recordIn, requireText, textIn, timeIn } from "./http.ts";
import { namedFile } from "./receivedFiles.ts";
import { RecentMessages } from "./recentMessages.ts";

const REGISTRATION = "/oauth/v1/app/registration";
const MAX_TEXT_LENGTH = 10_000;
/** An event has to be acknowledged within three seconds. */
const QUOTATION_MS = 1500;
const MAX_FILE_BYTES = 30 * 1024 * 1024;
const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const IMAGE = /\.(?:png|jpe?g|gif|webp|bmp)$/i;
/** How the client reports the service's "forbidden" and "auth failed". */
const SIGN_IN_REFUSED = /\bcode=(?:403|514)\b/;
const RETRY_MS = 5000;
const MAX_RETRY_MS = 5 * 60_000;
/** The client takes no others. */
const APP_ID = /^cli_[0-9a-fA-F]{16}$/;

/** What the new bot may do and has to be told, as its landing page reads it. */
const ADDONS = gzipSync(
  JSON.stringify({
    // For the messages that others quote.
    scopes: { tenant: ["im:message:readonly"] },
    events: { items: { tenant: ["im.message.receive_v1"] } },
  }),
).toString("base64url");

/**
 * A refusal that carries an `error` text is returned like any answer, so that `next` can tell
 * waiting from an end. Other failures, such as a lost connection, are thrown.
 */
async function register(accounts: string, values: Readonly<Record<string, string>>, signal: AbortSignal) {
  try {
    return await callJson(accounts + REGISTRATION, {
      signal,
      body: new URLSearchParams(values).toString(),
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
    });
  } catch (failure) {
    // "authorization_pending" comes with status 400.
    const answer = recordIn(failure, "answer");
    if (textIn(answer, "error")) return answer;
    throw failure;
  }
}

function readMessage(event: unknown): ReceivedMessage | undefined {
  const message = recordIn(event, "message");
  // Only private chats are read; a message from a group yields undefined and is dropped by the
  // dispatcher.
  if (message["chat_type"] !== "p2p") return undefined;
  const id = requireText(message, "message_id");
  return {
    id,
    senderId: requireText(recordIn(recordIn(event, "sender"), "sender_id"), "open_id"),
    ...readContent(id, message["message_type"], textIn(message, "content"), message["mentions"]),
    sentAt: timeIn(message, "create_time"),
    replyContext: id,
  };
}

const silent = { error() {}, warn() {}, info() {}, debug() {}, trace() {} };

/**
 * A post with one paragraph and one `md` element, so that the service renders the text's Markdown.
 */
const asPost = (text: string) => ({ zh_cn: { title: "", content: [[{ tag: "md", text }]] } });

/**
 * An answer may arrive and still carry a non-zero code, which means a refusal. Without this check
 * a refused message would count as sent. Zero or no code passes.
 */
function requireDone({ code }: { readonly code?: number | undefined }): void {
  if (code) throw new Error(`ASSISTANT_MESSENGER_REQUEST_FAILED:${code}`);
}

/** Their own log holds what people write. */
async function clientOptions({ feishu: domain }: MessengerAddresses, credential: FeishuCredential) {
  // Loaded on first use, so that importing this module doesn't load the client as well.
  const sdk = await import("@larksuiteoapi/node-sdk");
  const { appId, appSecret } = credential;
  return { sdk, options: { appId, appSecret, domain, logger: silent, loggerLevel: sdk.LoggerLevel.fatal } };
}

export const feishuProtocol: BotProtocol<FeishuCredential> = {
  provider: "FEISHU",
  botId: ({ appId }) => appId,
  boundSender: ({ boundSenderId }) => boundSenderId,
  // The binding is only in the returned copy; the given credential stays as it is.
  bind: (credential, boundSenderId) => ({ ...credential, boundSenderId }),

  async beginScan({ feishuAccounts }, signal) {
    const begin = await register(
      feishuAccounts,
      {
        action: "begin",
        archetype: "PersonalAgent",
        auth_method: "client_secret",
        request_user_info: "open_id",
      },
      signal,
    );
    const url = new URL(requireText(begin, "verification_uri_complete"));
    // `set` escapes the values and leaves the address's other parameters, which come from the
    // service, in place.
    for (const [name, value] of [
      ["from", "sdk"],
      ["source", "node-sdk/corvane"],
      ["tp", "sdk"],
      ["addons", ADDONS],
    ] as const)
      url.searchParams.set(name, value);
    const deviceCode = requireText(begin, "device_code");
    // A missing, zero or unreadable number falls back: 600 seconds until expiry, and 5 seconds
    // between polls.
    const expiresAt = Date.now() + (Number(begin["expires_in"]) || 600) * 1000;
    let interval = (Number(begin["interval"]) || 5) * 1000;
    return {
      url: url.href,
      expiresAt,
      // Polls until the code is scanned, refused or expired. Aborting `until` ends the request as
      // well as the pause, and makes this reject instead of answering "expired".
      async next(until) {
        while (Date.now() < expiresAt) {
          const answer = await register(
            feishuAccounts,
            { action: "poll", device_code: deviceCode },
            until,
          ).catch(() => undefined);
          // The catch above makes a failed poll count as no answer yet, but it hides an abort too,
          // which is raised again here.
          until.throwIfAborted();
          const appId = textIn(answer, "client_id");
          if (appId) {
            if (!APP_ID.test(appId)) throw new Error("ASSISTANT_MESSENGER_ANSWER_INVALID");
            const appSecret = requireText(answer, "client_secret");
            return {
              kind: "signedIn",
              credential: { appId, appSecret, connectedAt: new Date().toISOString() },
            };
          }
          const problem = textIn(answer, "error");
          // The longer pause stays for all later polls: from 5 seconds, one "slow_down" leads to
          // 10, a second to 15. A poll without any answer just waits for the next; any other
          // problem ends the scan.
          if (problem === "slow_down") interval += 5000;
          else if (problem && problem !== "authorization_pending") return { kind: "expired" };
          await sleep(interval, undefined, { signal: until });
        }
        return { kind: "expired" };
      },
    };
  },

  // Needs no socket, so it also works while nothing is being received. It addresses the person
  // instead of answering a message, and does nothing while no one is bound.
  async tell(addresses, credential, text) {
    const { boundSenderId } = credential;
    if (boundSenderId === undefined) return;
    const { sdk, options } = await clientOptions(addresses, credential);
    requireDone(
      await new sdk.Client(options).im.message.create({
        params: { receive_id_type: "open_id" },
        data: { receive_id: boundSenderId, msg_type: "post", content: JSON.stringify(asPost(text)) },
      }),
    );
  },

  // Returns without waiting for the socket to open; its state is reported through `events`.
  async connect(addresses, credential, events) {
    const { sdk, options } = await clientOptions(addresses, credential);
    const { EventDispatcher, LoggerLevel, WSClient } = sdk;
    const client = new sdk.Client(options);
    /** What the bot has said. The service would give it in another form. */
    const recent = new RecentMessages();
    // Settles within 1.5 seconds and doesn't reject when the request fails: a failed or slow
    // reading gives empty content, and a result that comes later is ignored.
    function readEarlier(id: string) {
      const reading = client.im.message.get({ path: { message_id: id } }).then(({ data }) => {
        const [message] = data?.items ?? [];
        return readContent(id, message?.msg_type, message?.body?.content ?? "", message?.mentions);
      });
      const unread = { text: "", files: [] };
      return Promise.race([
        // Whatever goes wrong with it, the message itself goes on, and those after it.
        reading.catch(() => unread),
        sleep(QUOTATION_MS, unread, { ref: false }),
      ]);
    }
    /** An event only names the message that it quotes. */
    async function readQuotation(event: unknown): Promise<Pick<ReceivedMessage, "quoted" | "files">> {
      const id = textIn(recordIn(event, "message"), "parent_id");
      if (!id) return { files: [] };
      const { text, files } = recent.find(id) ?? (await readEarlier(id));
      // Empty text with files leaves `quoted` undefined, since the files stand for the quotation.
      // Empty text without files stays "", which says that something was quoted but couldn't be
      // read.
      return { quoted: text || files.length === 0 ? text : undefined, files };
    }
    /** Messages go on in the order of their arrival, whichever has to wait for what it quotes. */
    let previous: Promise<unknown> = Promise.resolve();
    // The quotation is read at once and only the handing over waits its turn. If A needs a second
    // for its quotation and B needs none, B still follows A, but several quotations load side by
    // side.
    function receive(message: ReceivedMessage, event: unknown): Promise<void> {
      const reading = readQuotation(event);
      const turn = previous.then(() => reading);
      // The queue holds the turn, not the result of `events.received`, so a failure to store one
      // message doesn't stop those after it.
      previous = turn;
      return turn.then(({ quoted, files }) =>
        events.received({ ...message, quoted, files: [...message.files, ...files] }),
      );
    }
    /** The service delivers again what it has not seen acknowledged within three seconds. */
    const storing = new Map<string, Promise<void>>();
    const dispatcher = new EventDispatcher({ logger: silent, loggerLevel: LoggerLevel.fatal }).register({
      "im.message.receive_v1": async (event: unknown) => {
        const message = readable(() => readMessage(event), events);
        if (!message) return;
        const known = storing.get(message.id);
        // A second delivery during storing waits for the same promise instead of passing the
        // message on twice. The entry goes away on failure too, so that a later delivery can try
        // again.
        const stored = known ?? receive(message, event).finally(() => storing.delete(message.id));
        if (!known) storing.set(message.id, stored);
        // The handler settles only after storing, so that the event isn't acknowledged before the
        // message is kept.
        await stored;
      },
    });
    let retry: NodeJS.Timeout | undefined;
    let delay = RETRY_MS;
    const connected = () => {
      // The next outage starts again from the shortest delay.
      delay = RETRY_MS;
      events.connected();
    };
    const socket = new WSClient({
      ...options,
      onReady: connected,
      onReconnecting: () => events.reconnecting(),
      onReconnected: connected,
      onError({ message }) {
        // No retry here: the same credential would be refused again.
        if (SIGN_IN_REFUSED.test(message)) return events.ended(ASSISTANT_SIGN_IN_EXPIRED);
        // The client gives up for reasons that pass, such as a busy service.
        events.ended(ASSISTANT_CONNECTION_REFUSED);
        // `unref` keeps a waiting retry from holding the process open.
        retry = setTimeout(() => void socket.start({ eventDispatcher: dispatcher }), delay).unref();
        // Successive failures wait 5, 10, 20, 40, 80 and 160 seconds, then 300 each time.
        delay = Math.min(delay * 2, MAX_RETRY_MS);
      },
      handshakeTimeoutMs: 15_000,
      wsConfig: { pingTimeout: 10 },
    });
    void socket.start({ eventDispatcher: dispatcher });
    const reply = async ({ replyContext, key }: SendTarget, type: string, content: unknown) => {
      const answer = await client.im.message.reply({
        path: { message_id: replyContext },
        // The service sends a reply with a known uuid only once.
        data: { msg_type: type, content: JSON.stringify(content), uuid: key },
      });
      requireDone(answer);
      return textIn(answer.data, "message_id");
    };
    return {
      maxTextLength: MAX_TEXT_LENGTH,
      // `file` is a JSON array, and the service needs the message's id along with the file's key.
      // The whole file is read into memory.
      async download(file) {
        const [messageId, key, type, fileName] = JSON.parse(file) as [string, string, string, string];
        const resource = await client.im.messageResource.get({
          path: { message_id: messageId, file_key: key },
          params: { type },
        });
        return namedFile(fileName, new Uint8Array(await buffer(resource.getReadableStream())));
      },
      // Returns the message type and content as JSON, ready for `sendFile`. An empty file or one
      // above 30 MiB fails before any request.
      async upload(_senderId, { fileName, bytes }) {
        if (bytes.length === 0 || bytes.length > MAX_FILE_BYTES) throw unfitFile();
        const content = Buffer.from(bytes);
        // A picture is recognized by its name alone. One of 12 MiB skips this branch and goes out
        // as an ordinary file.
        if (IMAGE.test(fileName) && bytes.length <= MAX_IMAGE_BYTES) {
          const image = await client.im.image
            .create({ data: { image_type: "message", image: content } })
            .catch((failure: unknown) => {
              // One with too many pixels is taken as a file.
              if (failureField(failure, "status") !== 400) throw failure;
              return undefined;
            });
          if (image) return JSON.stringify(["image", { image_key: requireText(image, "image_key") }]);
        }
        const file = await client.im.file.create({
          data: { file_type: "stream", file_name: fileName, file: content },
        });
        return JSON.stringify(["file", { file_key: requireText(file, "file_key") }]);
      },
      async sendText(target, text) {
        // Kept only once the reply has succeeded, under the id that a later message names as its
        // `parent_id`.
        recent.keep(await reply(target, "post", asPost(text)), { text, files: [] });
      },
      async sendFile(target, fileId) {
        const [type, content] = JSON.parse(fileId) as [string, unknown];
        await reply(target, type, content);
      },
      close() {
        // Without this a waiting retry would open the socket again after closing.
        clearTimeout(retry);
        socket.close({ force: true });
      },
    };
  },
};
