/*
 * Checks the routing between channels and runtime without any process. setUp puts a list in the
 * runtime's place, say plays a client that writes to its channel, and runtimeSends plays the
 * runtime. Everything runs synchronously, so a test can fix the exact order in which requests,
 * responses and notifications cross. What matters throughout is who receives a message, under
 * which id, and whether a message without a recipient is dropped, answered or thrown back.
 */
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { ChannelRouting } from "./channelRouting.ts";
import { VirtualAcpProcess } from "./virtualAcpProcess.ts";

const AMBIGUOUS = "WORKBENCH_RUNTIME_MESSAGE_ROUTE_AMBIGUOUS";
/**
 * The routing tests never write to a channel's stdin, so the host behind the channels has nothing
 * to do.
 */
const noHost = { write: () => undefined, closeChannel: () => undefined, terminate: () => undefined };

/** A routing with open channels, whose messages are read as they arrive. */
function setUp(...ids: number[]) {
  const sent: ValueRecord[] = [];
  // Generation 2 shows up in the ids sent to the runtime, as in "desktop-2-1", and leaves
  // generation 1 free to stand for an earlier runtime.
  const routing = new ChannelRouting(() => ({ generation: 2, send: (line) => sent.push(JSON.parse(line)) }));
  const channels = ids.map((id) => new VirtualAcpProcess(noHost, id));
  for (const channel of channels) routing.channels.set(channel.channelId, channel);
  return {
    routing,
    channels,
    sent,
    say: (channel: VirtualAcpProcess | undefined, message: object) =>
      routing.forwardChannelLine(channel!, JSON.stringify({ jsonrpc: "2.0", ...message })),
    runtimeSends: (message: object) =>
      routing.routeRuntimeMessage(JSON.stringify({ jsonrpc: "2.0", ...message })),
    received: (channel: VirtualAcpProcess | undefined): ValueRecord[] => {
      let text = "";
      // Reading drains the stream, so each call returns only what has arrived since the last one.
      for (let read = channel?.stdout.read(); read; read = channel?.stdout.read()) text += read;
      // Every message ends in a newline, so the last piece is empty: two messages split into three
      // pieces. Without any output the result is an empty list.
      const lines = text.split("\n").slice(0, -1);
      return lines.map((line) => JSON.parse(line) as ValueRecord);
    },
  };
}

const update = (sessionId: string) => ({ method: "session/update", params: { sessionId } });

test("every channel numbers its own requests and gets its own responses", () => {
  const { channels, sent, say, runtimeSends, received } = setUp(3, 4);
  const [one, other] = channels;
  say(one, { id: 1, method: "initialize" });
  say(other, { id: 1, method: "initialize" });
  // Both clients used id 1. A common counter tells their requests apart, and each response gets
  // its client's own id back.
  expect(sent.map(({ id }) => id)).toEqual(["desktop-2-1", "desktop-2-2"]);
  runtimeSends({ id: "desktop-2-2", result: "other" });
  runtimeSends({ id: "desktop-2-1", result: "one" });
  // Its generation is no longer current, so it is dropped without an error and must not be taken
  // for request 1 of this runtime.
  runtimeSends({ id: "desktop-1-1", result: "of an earlier runtime" });
  expect(received(one)).toEqual([{ jsonrpc: "2.0", id: 1, result: "one" }]);
  expect(received(other)).toEqual([{ jsonrpc: "2.0", id: 1, result: "other" }]);
});

test("a session's messages go to the channel that opened it, also before it is named", () => {
  const { channels, say, runtimeSends, received } = setUp(1, 2, 3);
  const [fresh, loaded, idle] = channels;
  say(fresh, { id: 1, method: "session/new" });
  say(loaded, { id: 1, method: "session/load", params: { sessionId: "old" } });
  // This update overtakes the response that names the session. The one session/new still pending
  // shows whose it must be.
  runtimeSends(update("new"));
  runtimeSends(update("old"));
  runtimeSends({ id: "desktop-2-1", result: { sessionId: "new" } });
  runtimeSends(update("new"));
  // The undefined in the middle is the response, which has no method.
  expect(received(fresh).map(({ method }) => method)).toEqual([
    "session/update",
    undefined,
    "session/update",
  ]);
  expect(received(loaded)).toHaveLength(1);
  expect(received(idle)).toEqual([]);
  // No session/new is pending any more and three channels are open, so nothing tells whose these
  // messages are.
  for (const message of [update("unknown"), { method: "note" }]) {
    expect(() => runtimeSends(message)).toThrow(AMBIGUOUS);
  }
});

test("a sole channel receives messages without a session id; with none, they are dropped", () => {
  const { routing, channels, runtimeSends, received } = setUp(1);
  runtimeSends({ method: "note" });
  expect(received(channels[0])).toEqual([{ jsonrpc: "2.0", method: "note" }]);
  routing.close(channels[0]!);
  expect(() => runtimeSends({ method: "note" })).toThrow(AMBIGUOUS);
});

test("the runtime's requests get one response each, under its own ids", () => {
  const { channels, sent, say, runtimeSends, received } = setUp(1, 2);
  const [one, other] = channels;
  say(one, { id: 1, method: "session/load", params: { sessionId: "s" } });
  runtimeSends({ id: 7, method: "ask", params: { sessionId: "s" } });
  runtimeSends({ method: "$/cancel_request", params: { requestId: 7 } });
  // The text "7" is another id than the number 7, so this cancels nothing and isn't passed on.
  runtimeSends({ method: "$/cancel_request", params: { requestId: "7" } });
  const [request, cancelled, ...more] = received(one);
  expect(request).toMatchObject({ id: "runtime-1-1", method: "ask" });
  expect(cancelled).toMatchObject({ params: { requestId: "runtime-1-1" } });
  expect(more).toEqual([]);

  const response = { id: "runtime-1-1", result: true };
  // An answer from the wrong channel is refused and leaves the request open, as the right answer
  // below still goes through.
  expect(() => say(other, response)).toThrow("WORKBENCH_RUNTIME_SERVER_REQUEST_NOT_FOUND");
  say(one, response);
  // The runtime gets its own id back as the number 7 that it sent.
  expect(sent.at(-1)).toEqual({ jsonrpc: "2.0", id: 7, result: true });
  expect(() => say(one, response)).toThrow("WORKBENCH_RUNTIME_SERVER_REQUEST_NOT_FOUND");

  // The runtime cancelled while the response was in flight.
  runtimeSends({ method: "$/cancel_request", params: { sessionId: "s", requestId: 7 } });
  // The request is already answered, so the late cancellation is dropped, although its session is
  // known.
  expect(received(one)).toEqual([]);
});

test("what a closed session still says reaches nobody, and stops nobody", () => {
  const { routing, channels, sent, say, runtimeSends, received } = setUp(1, 2);
  const [closed, open] = channels;
  say(closed, { id: 1, method: "session/load", params: { sessionId: "old" } });
  say(closed, { id: 2, method: "session/new" });
  expect(routing.close(closed!)).toBe(true);
  expect(routing.close(closed!)).toBe(false);
  // Answers the session/new that was pending when its channel closed. The routing must still learn
  // the session's name from it, or the update that follows would count as unknown or go to the
  // wrong channel.
  runtimeSends({ id: "desktop-2-2", result: { sessionId: "unwanted" } });
  runtimeSends(update("unwanted"));
  runtimeSends(update("old"));
  runtimeSends({ id: 5, method: "ask", params: { sessionId: "old" } });
  // Only one channel is left, yet it doesn't receive these as the sole channel would, because they
  // name sessions that were closed.
  expect(received(open)).toEqual([]);
  // A request can't just be dropped like an update: the runtime gets an error, so it isn't left
  // waiting.
  expect(sent.at(-1)).toMatchObject({ id: 5, error: { message: "WORKBENCH_RUNTIME_CHANNEL_CLOSED" } });

  // Loading the session again makes it live, now on this channel.
  say(open, { id: 1, method: "session/load", params: { sessionId: "old" } });
  runtimeSends(update("old"));
  expect(received(open)).toHaveLength(1);
});

// Each row gives a line, then the error when the runtime sends it and the error when a channel
// does. JSON and message errors name the side at fault; a bad id has the same code on both. Null
// and fractions are refused as ids.
test.each([
  ["{", "WORKBENCH_RUNTIME_HOST_JSON_INVALID", "WORKBENCH_RUNTIME_CHANNEL_JSON_INVALID"],
  ["[]", "WORKBENCH_RUNTIME_HOST_MESSAGE_INVALID", "WORKBENCH_RUNTIME_CHANNEL_MESSAGE_INVALID"],
  [`{"id":1}`, "WORKBENCH_RUNTIME_HOST_MESSAGE_INVALID", "WORKBENCH_RUNTIME_CHANNEL_MESSAGE_INVALID"],
  [
    `{"jsonrpc":"2.0","id":null}`,
    "WORKBENCH_RUNTIME_REQUEST_ID_INVALID",
    "WORKBENCH_RUNTIME_REQUEST_ID_INVALID",
  ],
  [
    `{"jsonrpc":"2.0","id":1.5,"method":"a"}`,
    "WORKBENCH_RUNTIME_REQUEST_ID_INVALID",
    "WORKBENCH_RUNTIME_REQUEST_ID_INVALID",
  ],
])("%s is no message", (line, fromRuntime, fromChannel) => {
  const { routing, channels } = setUp(1);
  expect(() => routing.routeRuntimeMessage(line)).toThrow(fromRuntime);
  expect(() => routing.forwardChannelLine(channels[0]!, line)).toThrow(fromChannel);
});
