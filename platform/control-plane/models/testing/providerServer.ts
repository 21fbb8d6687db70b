/*
 * Runs a local HTTP and WebSocket server that plays a model provider. An HTTP request passes the
 * checks of path, key and model, and its route's result decides the content type of the response.
 * Chats take their words from a script that a test can replace between requests. Speech arrives
 * over WebSocket, either with the key in a header or at an address that carries a signature.
 * Disposing of the returned object cuts the open connections and stops the server.
 */
import { createHmac, hash } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { WebSocketServer, type WebSocket } from "ws";

export const TEST_PROVIDER_KEY = "sk-test-0123456789abcdef";

/** One transparent pixel. */
export const TEST_IMAGE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==",
  "base64",
);

/** The header of an MP4 file. */
export const TEST_VIDEO = Buffer.from("\0\0\0\x10ftypisom\0\0\0\x01");

/**
 * Both signed speech servers expect this form: HMAC-SHA1 under the test key, written in base64.
 */
const sign = (text: string) => createHmac("sha1", TEST_PROVIDER_KEY).update(text).digest("base64");

/** Speech servers that take a signed address and report a wrong one in their greeting. */
const signedSpeechServers: Record<string, (socket: WebSocket, url: URL) => void> = {
  "/iflytek"(socket, { searchParams: query }) {
    // The data field is a string, so a result is JSON within JSON and has to be parsed twice.
    const send = (action: string, code: string, data = "") =>
      socket.send(JSON.stringify({ action, code, data }));
    // What is signed is the hexadecimal MD5 of the two parameters joined without a separator: for
    // appid "a" and ts "1", that of "a1".
    if (query.get("signa") !== sign(hash("md5", `${query.get("appid")}${query.get("ts")}`)))
      return send("error", "10110");
    send("started", "0");
    socket.on("message", (content: Buffer) => {
      if (valueAt(parseJson(content.toString()), "end") === true) return socket.close(1000);
      // Each frame comes back twice with the same words, first as type "1" and then as "0", so a
      // client that adds up both would show them double.
      for (const type of ["1", "0"]) {
        const st = { type, rt: [{ ws: [{ cw: [{ w: content.toString() }] }] }] };
        send("result", "0", JSON.stringify({ cn: { st } }));
      }
    });
  },
  "/tencent/app-1"(socket, url) {
    const send = (fields: object) => socket.send(JSON.stringify({ code: 0, ...fields }));
    const signature = url.searchParams.get("signature");
    // A signature can't cover itself, so it is taken out first. Sorting the rest by name makes the
    // signed text independent of the order in the address.
    url.searchParams.delete("signature");
    url.searchParams.sort();
    const isSigned = signature === sign(url.host + url.pathname + url.search);
    if (!isSigned || url.searchParams.get("secretid") !== "id-1") return send({ code: 4002 });
    send({});
    socket.on("message", (content: Buffer, isBinary) => {
      // A text frame ends the speech; binary frames are the sound.
      if (!isBinary) return send({ final: 1 });
      for (const type of [1, 2]) send({ result: { slice_type: type, voice_text_str: content.toString() } });
    });
  },
};

/**
 * A request's own url holds just path and query, so the host header completes it. The second
 * signed server needs that host for its check.
 */
const urlOf = ({ url = "", headers }: IncomingMessage) => new URL(url, `http://${headers.host}`);

/**
 * Takes the second word whatever the scheme before it, so "Bearer" and "Token" work alike.
 */
const hasKey = ({ headers }: IncomingMessage) => headers.authorization?.split(" ")[1] === TEST_PROVIDER_KEY;

/** What a model says to a question: a text, or the whole message with how it ends. */
export interface ScriptedAnswer {
  readonly content: string;
  readonly finishReason?: "stop" | "length" | "content_filter";
  readonly refusal?: string;
  /** Refuses the request in place of an answer. */
  readonly failure?: { readonly status: number; readonly code: string };
}

export type ChatScript = (
  messages: readonly { readonly role: string; readonly content: string }[],
) => ScriptedAnswer | string | undefined | Promise<ScriptedAnswer | string | undefined>;

/**
 * A provider for tests and benchmarks: chat, model list, embeddings, reranking, images, video, search and speech in
 * their public protocols. Responses describe their requests, so a test can tell what arrived.
 */
export async function startProviderServer(initialModels: readonly string[] = ["swift", "deep"]) {
  // The routes read this object anew for each request and the caller gets the same object, so a
  // new list of models or a new script holds from the next request on.
  const state = {
    models: initialModels,
    requests: [] as { path: string; body: unknown }[],
    /** Answers the chats that it has a word for. */
    answer: undefined as ChatScript | undefined,
  };
  let videoPolls = 0;

  // A route's result picks its content type: a Buffer goes out as bytes, a string as an event
  // stream and the rest as JSON. A thrown object with a numeric status becomes an error response.
  const routes: Record<string, (body: unknown, raw: Buffer, request: IncomingMessage) => unknown> = {
    "/v1/models": () => ({ data: state.models.map((id) => ({ id })) }),
    "/v1/embeddings": () => ({ data: [{ embedding: [0.6, 0.8] }] }),
    "/v1/rerank": () => ({ results: [{ index: 0, relevance_score: 1 }] }),
    "/v1/images/generations": () => ({ data: [{ b64_json: TEST_IMAGE.toString("base64") }] }),
    "/v1/videos": () => ({ id: "video-1", status: "queued" }),
    "/v1/videos/video-1": () => ({ status: (videoPolls += 1) % 2 === 1 ? "in_progress" : "completed" }),
    "/v1/videos/video-1/content": () => TEST_VIDEO,
    async "/v1/chat/completions"(body) {
      const scripted = await state.answer?.(valueAt(body, "messages") as Parameters<ChatScript>[0]);
      const { failure, refusal, ...answer }: Partial<ScriptedAnswer> =
        typeof scripted === "string" ? { content: scripted } : (scripted ?? {});
      // Thrown so that it skips the success path; the server's rejection handler reads the status
      // and sends the object as the error.
      if (failure) throw failure;
      const { content = `Hello from ${String(valueAt(body, "model"))}.`, finishReason = "stop" } = answer;
      const message = { role: "assistant", content, ...(refusal && { refusal }) };
      if (valueAt(body, "stream") !== true)
        return { choices: [{ index: 0, message, finish_reason: finishReason }] };
      // The stream has a single chunk, which holds both the whole message and the reason for its
      // end.
      return `data: ${JSON.stringify({ choices: [{ index: 0, delta: message, finish_reason: finishReason }] })}\n\ndata: [DONE]\n\n`;
    },
    async "/v1/audio/transcriptions"(_body, raw, { headers }) {
      // Response can parse a multipart form, but needs the request's content type for that,
      // because the boundary between the parts is named there.
      const form = await new Response(new Uint8Array(raw), {
        headers: { "Content-Type": headers["content-type"] ?? "" },
      }).formData();
      const file = form.get("file") as File;
      return { text: `${file.name}\n${file.size} bytes` };
    },
    "/search": (body) => ({
      results: [
        {
          title: `About ${String(valueAt(body, "query"))}`,
          url: "https://example.com/found",
          content: "A snippet.",
        },
      ],
    }),
  };

  async function respond(
    request: IncomingMessage,
  ): Promise<[status: number, type: string, body: string | Buffer]> {
    const raw = await buffer(request);
    const path = request.url ?? "";
    const route = routes[path];
    // Checked before the key: an unknown path gets a web page with status 200, so a client with a
    // wrong base address has to notice it by the content.
    if (!route) return [200, "text/html", "<h1>Welcome</h1>"];
    const error = (status: number, message: string) =>
      [status, "application/json", JSON.stringify({ error: { message } })] as [number, string, string];
    if (!hasKey(request)) return error(401, `Incorrect API key: ${request.headers.authorization}`);
    const body = parseJson(raw.toString());
    // Recorded after the key check but before the model check, so a test also sees requests for a
    // model that doesn't exist.
    state.requests.push({ path, body });
    const model = valueAt(body, "model");
    if (typeof model === "string" && !state.models.includes(model))
      return error(404, `The model ${model} does not exist.`);
    const result = await route(body, raw, request);
    if (Buffer.isBuffer(result)) return [200, "application/octet-stream", result];
    return typeof result === "string"
      ? [200, "text/event-stream", result]
      : [200, "application/json", JSON.stringify(result)];
  }

  const server = createServer((request, response) => {
    respond(request).then(
      ([status, type, body]) => response.writeHead(status, { "Content-Type": type }).end(body),
      (failure: unknown) => {
        const status = valueAt(failure, "status");
        // A failure without a status is an unexpected error. Cutting the connection keeps it from
        // looking like a provider's answer.
        if (typeof status !== "number") return response.destroy();
        response
          .writeHead(status, { "Content-Type": "application/json" })
          .end(JSON.stringify({ error: failure }));
      },
    );
  });
  // "Recognises" each frame as the text that its bytes spell.
  const sockets = new WebSocketServer({
    server,
    // Signed addresses get in without the key, because they judge the signature after connecting
    // and report it in their first message.
    verifyClient: ({ req }: { req: IncomingMessage }) =>
      hasKey(req) || urlOf(req).pathname in signedSpeechServers,
  });
  sockets.on("connection", (socket, request) => {
    const signed = signedSpeechServers[urlOf(request).pathname];
    if (signed) return signed(socket, urlOf(request));
    socket.on("message", (content: Buffer, isBinary) => {
      if (!isBinary) return socket.close(1000);
      socket.send(
        JSON.stringify({
          type: "Results",
          is_final: true,
          channel: { alternatives: [{ transcript: content.toString() }] },
        }),
      );
    });
  });
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return Object.assign(state, {
    origin,
    baseUrl: `${origin}/v1`,
    speechStreamUrl: `${origin.replace("http", "ws")}/v1/listen`,
    [Symbol.dispose]() {
      // Closing the HTTP server doesn't end upgraded sockets, so these are cut one by one.
      for (const socket of sockets.clients) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  });
}
