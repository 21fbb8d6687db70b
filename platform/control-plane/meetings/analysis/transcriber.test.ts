/*
 * Runs the transcriber of a test workspace against local speech providers that refuse, break, stay
 * silent or restart, and checks which passages still become text. The sound encodes its own
 * expected transcript: a second of volume 3 comes back as "3", so the texts show what was lost and
 * in which order the rest was stored. Each test starts a provider first and hands its address to
 * `transcribe`, which records a meeting, wakes the transcriber and polls the stored meeting until
 * it is complete or has failed for good.
 */
import { once } from "node:events";
import { createServer, type RequestListener, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { isPassingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { actAs } from "../../executions/queue.ts";
import { connectTestModel, type TestModel } from "../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { createMeeting, getMeeting, meetingSounds, utterancesOf } from "../store.ts";
import { transcriptions } from "./services.ts";

const RATE = 16_000;

/** Each number is a second of speech, which the provider recognises by its loudness, and a second of silence. */
function speechOf(volumes: readonly number[]): Buffer {
  // The array starts as zeros, so the second half of each two-second slot stays silent. That
  // second is longer than the 700 ms pause that ends a passage, which makes every number a passage
  // of its own.
  const samples = new Int16Array(2 * RATE * volumes.length);
  for (const [index, volume] of volumes.entries())
    for (let at = 0; at < RATE; at += 1)
      samples[2 * RATE * index + at] = Math.round(volume * 1000 * Math.sin(at / 3));
  return Buffer.from(samples.buffer);
}

/**
 * `count` and `taken` are numbers of requests, not of passages: a passage that is sent again uses
 * up another one.
 */
interface Refusals {
  readonly status: number;
  readonly volumes: readonly number[];
  /** An outage ends after so many requests. */
  readonly count?: number;
  /** It works for so many before. */
  readonly taken?: number;
  /** What it refuses ends it, and it starts again for so long. */
  readonly restartMs?: number;
}

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  onTestFinished(() => {
    // A request left without an answer keeps its connection open, and `close` alone would wait for
    // it.
    server.closeAllConnections();
    server.close();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
}

/** Hears how loud it is. */
async function startSpeechProvider({
  status,
  volumes,
  count = Infinity,
  taken = 0,
  restartMs = 0,
}: Refusals) {
  let isAway = false;
  let [left, requests] = [count, 0];
  const answer = (body: Buffer, response: ServerResponse) => {
    // The upload wraps a WAV file: its samples start after the 44 bytes of header and stop before
    // the last boundary.
    const sound = body.subarray(body.indexOf("RIFF") + 44, body.lastIndexOf("\r\n--"));
    let loudest = 0;
    for (let at = 0; at + 1 < sound.length; at += 2) loudest = Math.max(loudest, sound.readInt16LE(at));
    // Volume 3 was written with an amplitude of 3000, so a peak slightly below that still rounds
    // to 3.
    const volume = Math.round(loudest / 1000);
    requests += 1;
    // `requests` already includes this one: with `taken` at 1 the first request passes and the
    // second can be refused. While the server is away, the volume doesn't matter.
    const isRefused = isAway || (requests > taken && left > 0 && volumes.includes(volume));
    if (isRefused && !isAway && restartMs > 0) {
      isAway = true;
      setTimeout(() => (isAway = false), restartMs);
    }
    if (isRefused) left -= 1;
    response
      .writeHead(isRefused ? status : 200, { "Content-Type": "application/json" })
      .end(JSON.stringify(isRefused ? { error: { message: "No valid audio." } } : { text: `${volume}` }));
  };
  return serve((request, response) => {
    void buffer(request).then((body) => answer(body, response));
  });
}

/** Refuses the second that it hears, before its end; says how long the others are. */
async function startStreamingProvider() {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  onTestFinished(() => server.close());
  let count = 0;
  server.on("connection", (socket) => {
    // Counts connections, not passages: when the refused passage is sent again it gets a new
    // connection, which is accepted.
    const isRefused = (count += 1) === 2;
    let length = 0;
    socket.on("message", (content: Buffer, isBinary) => {
      if (isBinary) length += content.length;
      if (isRefused && isBinary) socket.send(JSON.stringify({ error_code: 400, error_message: "No." }));
      // An empty message marks the end of the sound. The number of bytes received serves as the
      // text, so a passage sent only in part would show.
      if (content.length === 0)
        socket.send(JSON.stringify({ tokens: [{ text: `${length}`, is_final: true }], finished: true }));
    });
  });
  await once(server, "listening");
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** What becomes of some passages, or why nothing does. */
async function transcribe(model: Omit<TestModel, "models" | "capability">, said = [3, 4, 5]) {
  const { plane, scope } = await startTestWorkspace();
  connectTestModel(plane, scope, { ...model, models: ["swift"], capability: "SPEECH" });
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  // The meeting is already stopped, so the transcriber works through to the end of the sound and
  // doesn't wait for more.
  const { id } = createMeeting(plane, caller, {
    actorId: scope.actorId,
    captureKeyHash: "",
    title: "Budget",
    isTitled: false,
    locale: "en-US",
    epoch: 1,
    captureState: "STOPPED",
    transcribedSamples: 0,
    utteranceCount: 0,
    noteCount: 0,
    resultVersion: 0,
  });
  await plane
    .service(meetingSounds)
    .of(id)
    .append([{ seq: 0, content: speechOf(said) }]);
  const meeting = () => getMeeting(plane, caller, id);
  plane.service(transcriptions).wake(meeting());
  const ended = () => {
    const { transcriptFailure, transcribedSamples } = meeting();
    // A passing failure is stored too, while the transcriber goes on trying, so only a lasting one
    // ends the wait.
    if (transcriptFailure && !isPassingModelFailure(transcriptFailure)) return true;
    // Storing the last passage doesn't reach this yet: of three, it ends after 5.7 of 6 seconds,
    // at 91,200 of 96,000 samples. Only the final update sets the whole length, after the doubtful
    // passages are settled.
    return transcribedSamples === 2 * said.length * RATE;
  };
  await expect.poll(ended).not.toBe(false);
  return {
    failure: meeting().transcriptFailure ?? undefined,
    texts: utterancesOf(plane, id).map(({ text }) => text),
  };
}

// Each row has what gets lost, how the provider refuses, the expected texts and the lasting
// failure. A refused passage is tried again once another is taken, up to three times after a
// status of 500, so a `count` of 3 runs out before the attempts do. If the provider no longer
// takes even what it took before, the run fails instead of dropping passages.
test.each([
  ["the first", { status: 400, volumes: [3] }, "4 5", undefined],
  ["the last", { status: 400, volumes: [5] }, "3 4", undefined],
  ["all of them", { status: 400, volumes: [3, 4, 5] }, "", "MODEL_PROVIDER_REQUEST_REJECTED"],
  ["none, by one that works again", { status: 400, volumes: [4], count: 1 }, "3 4 5", undefined],
  [
    "all of them from then on",
    { status: 400, volumes: [3, 4, 5], taken: 1 },
    "3",
    "MODEL_PROVIDER_REQUEST_REJECTED",
  ],
  ["one that it breaks on", { status: 500, volumes: [4] }, "3 5", undefined],
  ["the last, that it breaks on", { status: 500, volumes: [5] }, "3 4", undefined],
  ["none, after an outage", { status: 500, volumes: [3, 4, 5], count: 2 }, "3 4 5", undefined],
  ["none, by a busy one", { status: 500, volumes: [4], count: 3 }, "3 4 5", undefined],
])(
  "a passage that a provider refuses keeps no other from becoming text: %s",
  async (_, refused, text, failure) => {
    const baseUrl = await startSpeechProvider(refused);
    const result = await transcribe({ baseUrl, settings: { speechMode: "BATCH" } });
    // Splitting an empty text gives one empty string, which the filter removes.
    expect(result).toEqual({ failure, texts: text.split(" ").filter(Boolean) });
  },
);

test("long noise at the beginning keeps no speech from becoming text", async () => {
  const baseUrl = await startSpeechProvider({ status: 400, volumes: [9] });
  // Eight refusals are more than the five after which the provider is checked, but with nothing
  // heard yet there is no passage to check it with. The run has to go on to the 3.
  const said = [9, 9, 9, 9, 9, 9, 9, 9, 3, 4];
  const result = await transcribe({ baseUrl, settings: { speechMode: "BATCH" } }, said);
  expect(result).toEqual({ failure: undefined, texts: ["3", "4"] });
});

test("a passage that a provider leaves without an answer is sent again", async () => {
  let count = 0;
  const baseUrl = await serve((request, response) => {
    count += 1;
    request.resume();
    // Five minutes exceed the three that an answer may take, so the limit set for this request
    // fires at once and aborts it.
    if (count === 2) vi.advanceTimersByTime(5 * 60_000);
    else response.writeHead(200, { "Content-Type": "application/json" }).end('{"text":"Yes."}');
  });
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  const { texts } = await transcribe({ baseUrl, settings: { speechMode: "BATCH" } });
  expect(texts).toHaveLength(3);
});

test("a passage that ends a server, which then starts again, holds up no other for good", async () => {
  const baseUrl = await startSpeechProvider({ status: 502, volumes: [4], restartMs: 10_000 });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // `setInterval` stays real: every 50 ms the faked clock jumps 20 seconds, which covers both the
  // restart of the server and the transcriber's wait for it.
  const clock = setInterval(() => vi.advanceTimersByTime(20_000), 50);
  onTestFinished(() => {
    clearInterval(clock);
    vi.useRealTimers();
  });
  const result = await transcribe({ baseUrl, settings: { speechMode: "BATCH" } });
  expect(result).toEqual({ failure: undefined, texts: ["3", "5"] });
});

test("a passage that a streaming provider refuses before its end is heard again as a whole", async () => {
  const { texts } = await transcribe({ baseUrl: await startStreamingProvider(), provider: "SONIOX" });
  expect(texts).toHaveLength(3);
  // The first passage has no silence before it and is shorter, so the second is compared with the
  // third, which has the same length. Had only its remainder been sent again, the number would be
  // smaller.
  expect(texts[1]).toBe(texts[2]);
});
