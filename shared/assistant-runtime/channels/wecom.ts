/*
 * Connects a WeCom bot: a scanned code is polled over HTTP until it yields credentials, and from
 * then on messages pass through the SDK's socket client. `tell` opens a client for one message and
 * closes it again, while `connect` keeps one open and reports its state and messages to `events`.
 * File references, uploaded files and reply contexts travel as JSON strings that are written and
 * parsed only here, so each writer must change together with its reader.
 */
import { setTimeout as sleep } from "node:timers/promises";
import {
  ASSISTANT_CONNECTION_TAKEN,
  ASSISTANT_SIGN_IN_EXPIRED,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { WSClient, WsFrame } from "@wecom/aibot-node-sdk";
import type { MessengerAddresses } from "./addresses.ts";
import { readable, unfitFile, type BotProtocol, type ReceivedMessage } from "./bot.ts";
import type { WeComCredential } from "./credentials.ts";
import { callJson, recordIn, requireText, textIn, timeIn, type JsonRecord } from "./http.ts";
import { namedFile } from "./receivedFiles.ts";

const SOURCE = "wecom_cli_external";
const POLL_MS = 3000;
/**
 * Counted on the local clock from the moment the code was fetched.
 */
const SCAN_MS = 5 * 60_000;
const TELL_MS = 15_000;
/** A little less than how long the service lets an answer be written under its question. */
const STREAM_MS = 5 * 60_000;
/** 20,480 bytes; a character takes up to three. */
const MAX_TEXT_LENGTH = 6500;
/** The client sends up to a hundred parts of 512 KB. */
const MAX_FILE_BYTES = 100 * 512 * 1024;
/**
 * Any other platform is sent as 3, see `beginScan`.
 */
const PLATFORMS: Readonly<Record<string, number>> = { darwin: 1, win32: 2 };

/** The client's own log holds what people write. */
const silent = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };

/** The client rejects with the service's answer, which is no error. */
const refusalOf = (answer: unknown): unknown =>
  answer instanceof Error
    ? answer
    : Object.assign(new Error(`ASSISTANT_MESSENGER_REQUEST_FAILED:${textIn(answer, "errcode")}`), {
        isRefused: true,
      });

/**
 * Lets callers rely on a real `Error`, and on `isRefused` to tell the service's refusal from a
 * failure such as a lost connection.
 */
async function sent(sending: Promise<unknown>): Promise<void> {
  try {
    await sending;
  } catch (failure) {
    throw refusalOf(failure);
  }
}

/** A file's address and key, as `download` takes them. */
const fileIn = (item: unknown): string[] => {
  // An item without an address gives an empty list, which vanishes when the lists are joined.
  const url = textIn(item, "url");
  return url ? [JSON.stringify([url, textIn(item, "aeskey")])] : [];
};

/** What a message says, and the files that came with it. Voice arrives as text. */
function readContent(body: JsonRecord): { readonly text: string; readonly files: readonly string[] } {
  // The content lies under the key that the type names: with "text" as `msgtype`, it is read from
  // `body.text`.
  const type = textIn(body, "msgtype");
  const content = recordIn(body, type);
  if (type === "mixed") {
    const items = Array.isArray(content["msg_item"]) ? (content["msg_item"] as JsonRecord[]) : [];
    // Each item carries its own `msgtype`, so it is read like a whole message. Empty texts are
    // dropped before joining, so that they leave no blank lines.
    const parts = items.map(readContent);
    return {
      text: parts.flatMap(({ text }) => text || []).join("\n"),
      files: parts.flatMap(({ files }) => files),
    };
  }
  return { text: textIn(content, "content"), files: fileIn(content) };
}

function readMessage({ headers, body }: WsFrame): ReceivedMessage | undefined {
  const message = body as JsonRecord;
  // Messages from anything but a one-to-one chat are dropped here.
  if (message["chattype"] !== "single") return undefined;
  const { text, files } = readContent(message);
  // A quotation has the form of a message. If it holds only files, `quoted` stays undefined and
  // the files speak for it; if it holds neither text nor files, `quoted` is the empty text, which
  // `withQuotation` shows as "…".
  const quotation = isRecord(message["quote"]) ? readContent(message["quote"]) : undefined;
  return {
    id: requireText(message, "msgid"),
    senderId: requireText(recordIn(message, "from"), "userid"),
    text,
    files: [...files, ...(quotation?.files ?? [])],
    quoted: quotation && (quotation.text || quotation.files.length === 0) ? quotation.text : undefined,
    sentAt: timeIn(message, "create_time"),
    replyContext: JSON.stringify([headers.req_id, Date.now()]),
  };
}

async function createClient(
  { wecomSocket: wsUrl }: MessengerAddresses,
  { botId, secret }: WeComCredential,
  maxReconnectAttempts: number,
): Promise<WSClient> {
  // Imported on demand, so the SDK is loaded only when a first client is needed.
  const { WSClient: Client } = await import("@wecom/aibot-node-sdk");
  return new Client({ botId, secret, wsUrl, maxReconnectAttempts, logger: silent });
}

/**
 * The listeners go first, so that a deliberate disconnect isn't reported to `events` as a loss or
 * an end.
 */
function close(client: WSClient): void {
  client.removeAllListeners();
  // The socket may still report that it was cut off.
  client.on("error", () => undefined);
  client.disconnect();
}

export const wecomProtocol: BotProtocol<WeComCredential> = {
  provider: "WECOM",
  deliversOnce: true,
  botId: ({ botId }) => botId,
  boundSender: ({ boundSenderId }) => boundSenderId,
  // A fresh scan yields no bound sender; until this adds one, `tell` sends nothing.
  bind: (credential, boundSenderId) => ({ ...credential, boundSenderId }),

  async beginScan({ wecom }, signal) {
    const platform = PLATFORMS[process.platform] ?? 3;
    const answer = await callJson(`${wecom}/ai/qc/generate?source=${SOURCE}&plat=${platform}`, { signal });
    const data = recordIn(answer, "data");
    const code = encodeURIComponent(requireText(data, "scode"));
    // Fixed once per scan, so repeated calls of `next` share one deadline.
    const expiresAt = Date.now() + SCAN_MS;
    return {
      url: requireText(data, "auth_url"),
      page: `${wecom}/ai/qc/gen?source=${SOURCE}&scode=${code}`,
      expiresAt,
      async next(until) {
        while (Date.now() < expiresAt) {
          // A failed query counts as no news and is repeated after the pause. The catch swallows
          // an abort as well, which is why the signal is checked right after it.
          const result = await callJson(`${wecom}/ai/qc/query_result?scode=${code}`, { signal: until }).catch(
            () => undefined,
          );
          until.throwIfAborted();
          const { status, bot_info: bot } = recordIn(result, "data");
          if (status === "success") {
            const botId = requireText(bot, "botid");
            const secret = requireText(bot, "secret");
            return {
              kind: "signedIn",
              credential: { botId, secret, connectedAt: new Date().toISOString() },
            };
          }
          await sleep(POLL_MS, undefined, { signal: until });
        }
        return { kind: "expired" };
      },
    };
  },

  async tell(addresses, credential, text) {
    const { boundSenderId } = credential;
    if (boundSenderId === undefined) return;
    const client = await createClient(addresses, credential, 0);
    try {
      // The listeners are in place before `connect`, so neither outcome can be missed.
      const signedIn = Promise.withResolvers<void>();
      client.on("authenticated", signedIn.resolve).on("error", signedIn.reject);
      client.connect();
      // The timeout rejects the shared promise, whose rejection reaches the race before the
      // timer's own branch can fulfil it. Once the sign-in is settled, a late timeout changes
      // nothing.
      await Promise.race([
        signedIn.promise,
        sleep(TELL_MS).then(() => signedIn.reject(new Error("ASSISTANT_CHANNEL_STOPPED"))),
      ]);
      await sent(client.sendMessage(boundSenderId, { msgtype: "markdown", markdown: { content: text } }));
    } finally {
      close(client);
    }
  },

  async connect(addresses, credential, events) {
    const client = await createClient(addresses, credential, -1);
    client.on("authenticated", () => events.connected());
    client.on("reconnecting", () => events.reconnecting());
    client.on("event.disconnected_event", () => events.ended(ASSISTANT_CONNECTION_TAKEN));
    // Only a sign-in that has finally failed ends the channel; other errors aren't reported from
    // here.
    client.on("error", (failure) => {
      if ((failure as { readonly code?: unknown }).code === "WS_AUTH_FAILURE_EXHAUSTED")
        events.ended(ASSISTANT_SIGN_IN_EXPIRED);
    });
    // Not awaited, so one message that can't be taken yet doesn't hold up those after it.
    client.on("message", (frame) => {
      const message = readable(() => readMessage(frame), events);
      if (message) void receive(message);
    });
    let isOpen = true;
    /** A message has one answer below it; whatever else is to be said follows by itself. */
    const answers = new Map<string, string>();
    /** Until it can be taken: nobody will send it again. */
    async function receive(message: ReceivedMessage) {
      // Waits 500 ms, then 1, 2, 4, 8 and 16 s, then 30 s each time. The timer doesn't keep the
      // process alive, and `close` ends the loop at its next check.
      for (let delay = 500; isOpen; delay = Math.min(delay * 2, 30_000)) {
        try {
          return await events.received(message);
        } catch {
          await sleep(delay, undefined, { ref: false });
        }
      }
    }
    client.connect();
    return {
      maxTextLength: MAX_TEXT_LENGTH,
      async download(file) {
        // Undoes `fileIn`; an empty key is passed on as undefined.
        const [url, key] = JSON.parse(file) as [string, string];
        const { buffer, filename } = await client.downloadFile(url, key || undefined);
        return namedFile(filename ?? "file", new Uint8Array(buffer));
      },
      async upload(_senderId, { fileName, bytes }) {
        if (bytes.length > MAX_FILE_BYTES) throw unfitFile();
        // The name alone decides, in either case of letters: "a.JPG" goes as an image, "a.gif" as
        // a file.
        const type = /\.(?:png|jpe?g)$/i.test(fileName) ? "image" : "file";
        const { media_id: id } = await client
          .uploadMedia(Buffer.from(bytes), { type, filename: fileName })
          .catch((failure: unknown) => {
            // The service's own answer, see `refusalOf`.
            throw failure instanceof Error ? failure : unfitFile();
          });
        return JSON.stringify([type, id]);
      },
      async sendText({ senderId, replyContext, key }, text) {
        const [requestId, receivedAt] = JSON.parse(replyContext) as [string, number];
        // The first key to answer a question claims the place below it. If "a" was sent first, "a"
        // sent again still matches and replaces itself, while "b" finds "a" and goes out as a
        // message of its own. The claim is made before sending, so it stands even if the reply
        // fails.
        const answer = answers.get(requestId) ?? key;
        if (answer === key && Date.now() - receivedAt < STREAM_MS) {
          answers.set(requestId, key);
          // Sent again under the same key it replaces itself, so that a lost response doubles nothing.
          const frame = { headers: { req_id: requestId } };
          try {
            return await sent(client.replyStream(frame, key, text, true));
          } catch (failure) {
            // After a refusal the text goes out as an ordinary message below. Any other failure is
            // thrown, because the reply may have arrived and a second message would repeat it.
            if (!(failure as { readonly isRefused?: true }).isRefused) throw failure;
          }
        }
        await sent(client.sendMessage(senderId, { msgtype: "markdown", markdown: { content: text } }));
      },
      async sendFile({ senderId }, fileId) {
        const [type, id] = JSON.parse(fileId) as ["image" | "file", string];
        await sent(client.sendMediaMessage(senderId, type, id));
      },
      close() {
        isOpen = false;
        close(client);
      },
    };
  },
};
