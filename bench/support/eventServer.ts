/** A program that streams long answers in the providers' protocols, so that sending them costs the reader nothing. */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as tick } from "node:timers/promises";

/**
 * The blank at the end gives a ninth, empty entry: word(8) is a lone blank, and word(9) begins
 * again with "the ".
 */
const WORDS = "the report lists 三 more findings than before ".split(" ");

const word = (index: number) => `${WORDS[index % WORDS.length]} `;

const chunk = (delta: object, finish: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason: finish }],
});

/**
 * Keyed by the whole request URL, query included, so a key matches only when the query is the same
 * too. The opening and end events are sent once, around the numbered pieces.
 */
const STREAMS: Readonly<
  Record<string, { opening: object[]; piece(index: number): object; end: readonly object[] }>
> = {
  "/v1/responses": {
    opening: [{ type: "response.created", response: {} }],
    piece: (index) => ({
      type: "response.output_text.delta",
      item_id: "msg_0123456789abcdef",
      output_index: 1,
      content_index: 0,
      sequence_number: index,
      logprobs: [],
      delta: word(index),
    }),
    end: [{ type: "response.completed", response: { usage: { input_tokens: 1, output_tokens: 1 } } }],
  },
  "/v1/messages": {
    opening: [
      { type: "message_start", message: { usage: { input_tokens: 1 } } },
      { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
    ],
    piece: (index) => ({
      type: "content_block_delta",
      index: 0,
      delta: { type: "text_delta", text: word(index) },
    }),
    end: [
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: 1 } },
      { type: "message_stop" },
    ],
  },
  "/v1beta/models/m:streamGenerateContent?alt=sse": {
    opening: [],
    piece: (index) => ({
      candidates: [{ content: { parts: [{ text: word(index) }], role: "model" }, index: 0 }],
      usageMetadata: { promptTokenCount: 1, totalTokenCount: 2 },
      modelVersion: "m",
      responseId: "0123456789abcdef",
    }),
    end: [{ candidates: [{ finishReason: "STOP" }] }],
  },
  "/v1/chat/completions": {
    opening: [],
    // The finish reason stays null until the end event, which carries "stop" with an empty delta.
    piece: (index) => chunk({ content: word(index) }),
    end: [chunk({}, "stop")],
  },
};

async function answer(response: ServerResponse, path: string, pieces: number): Promise<void> {
  const stream = STREAMS[path];
  if (!stream) return void response.writeHead(404).end();
  response.writeHead(200, { "content-type": "text/event-stream" });
  // Returns what write returns: false once the response's buffer is full. The loop then waits for
  // "drain", so a slow reader doesn't make the pieces pile up in memory.
  const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`);
  stream.opening.forEach(send);
  for (let index = 0; index < pieces; index += 1) {
    // As a model does it: each piece is sent on its own.
    if (!send(stream.piece(index))) await once(response, "drain");
    // Gives the event loop a turn after each piece, so that it goes out by itself and other
    // requests are served in between.
    await tick();
  }
  stream.end.forEach(send);
  response.end();
}

/**
 * Without an argument this is NaN, no index is below it, and an answer has just its opening and
 * end.
 */
const pieces = Number(process.argv[2]);
const server = createServer((request, response) => {
  const path = request.url ?? "";
  // The body is read and thrown away. Without resume, "end" would not come and nothing would be
  // answered.
  request.resume().on("end", () => void answer(response, path, pieces));
}).listen(0, "127.0.0.1");
await once(server, "listening");
// The port is printed once the server listens, so whoever reads it can connect at once.
process.stdout.write(`${(server.address() as AddressInfo).port}\n`);
