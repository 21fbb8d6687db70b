/** One computer that records a meeting for `meetings.ts`, and is killed meanwhile. Its arguments are JSON. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import { MeetingCaptureJournal } from "../../src/host/meetings/captureJournal.ts";
import {
  countedSamples,
  meetingDesktop,
  type MeetingTestScope,
} from "../../src/host/meetings/testing/desktop.ts";
import { createRandom } from "../../src/host/testing/random.ts";

interface Recording {
  readonly baseUrl: string;
  readonly scope: MeetingTestScope;
  readonly folder: string;
  readonly seed: number;
  readonly samples: number;
  /** After which the connection is cut once: a message of the live protocol, or a request's path. */
  readonly cutAfter: string;
}

const { baseUrl, scope, folder, seed, samples, cutAfter } = JSON.parse(process.argv[2] ?? "{}") as Recording;
const { below } = createRandom(seed);
/**
 * One or two cuts in this process. A restarted recorder gets another seed and draws again.
 */
let cuts = 1 + below(2);
/**
 * The counter falls only on a match, so asking is itself a step: ask once for each message. With
 * `cuts` at 2, the first two matches leave 1 and 0 and are cut, the third leaves -1 and passes.
 */
const isCut = (message: string) => message === cutAfter && (cuts -= 1) >= 0;

/** The request arrives, and its response doesn't. */
const fetchImpl: typeof fetch = async (url, init) => {
  const response = await fetch(url, init);
  const { pathname } = new URL(url instanceof Request ? url.url : url);
  // A path that ends in the meeting's ID and `/pause` gives `pause`; one with no action after the
  // ID, or no ID, falls back to `create`. A GET counts as `read` below, whatever its path.
  const [, action = "create"] = /\/meetings(?:\/[\da-f-]{36}(?:\/([\w-]+))?)?$/.exec(pathname) ?? [];
  const isRead = init?.method === "GET";
  if (!isCut(isRead ? "read" : action)) return response;
  // The server has already answered here, so its work is done and only the caller doesn't know it.
  // The unread body is cancelled to let go of the connection.
  await response.body?.cancel();
  throw new TypeError("fetch failed");
};

async function createSocket(url: string): Promise<WebSocket> {
  const socket = new WebSocket(url);
  // Bound before `send` is replaced below; otherwise the new function would call itself.
  const send = socket.send.bind(socket);
  const isLast = (message: unknown) =>
    typeof message === "string" && isCut(String(valueAt(JSON.parse(message), "type")));
  socket.send = (data) => {
    send(data);
    // The message goes out first, and the socket closes up to 2 ms later, so the cut falls at
    // varying points of the server's answer.
    if (isLast(data)) setTimeout(() => socket.close(), below(3));
  };
  socket.addEventListener("message", ({ data }) => {
    if (isLast(data as unknown)) socket.close();
  });
  return socket;
}

/** Has no space for a while. */
class FullingJournal extends MeetingCaptureJournal {
  /**
   * One process in four refuses 20 chunks; the others refuse none.
   */
  #refused = below(4) === 0 ? 20 : 0;
  override async append(meetingId: string, chunk: MeetingAudioChunk): Promise<void> {
    // Chunks up to number 5 pass without using up a refusal, so a recording gets under way before
    // its disk is full.
    if (chunk.seq > 5 && (this.#refused -= 1) >= 0)
      throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
    return super.append(meetingId, chunk);
  }
}

const { service, capture } = meetingDesktop(baseUrl, scope, folder, {
  fetchImpl,
  createSocket,
  openJournal: (name) => new FullingJournal(path.join(folder, name)),
});

/** As the page does: what can't be done now is done a moment later. */
async function insist<Value>(act: () => Promise<Value>): Promise<Value> {
  for (;;) {
    try {
      return await act();
    } catch (failure) {
      // Only failures of the connection, the server or the storage are tried again, and without
      // limit. Anything else is a real error and ends the process.
      if (!/MEETING_(?:STREAM|AUDIO_SAVE|STORAGE|HTTP_5)|fetch failed|abort|Timeout/i.test(String(failure)))
        throw failure;
      await delay(10 + below(40));
    }
  }
}

/**
 * Writes the ID, the saved position and then each new position as lines of their own, which
 * `follow` in `meetings.ts` reads.
 */
async function record(meetingId: string | undefined): Promise<string> {
  const started = await insist(() =>
    capture({ action: "start", locale: "en-US", ...(meetingId && { meetingId }) }),
  );
  if (!started) throw new Error("Nothing was started.");
  const { id, samples: saved } = started.session;
  process.stdout.write(`${id}\n${saved}\n`);
  // A continued meeting goes on from what was saved, and `countedSamples` makes the sound from the
  // position, so no sample is left out or sent twice after a kill.
  let position = saved;
  while (position < samples) {
    // One piece in twenty has a random length from 1 to 8192. The rest is capped too: at position
    // 16384 of 20000, at most 3616 samples are sent.
    const length = Math.min(below(20) === 0 ? 1 + below(8192) : 8192, samples - position);
    const audio = countedSamples(position, length).toString("base64");
    const answer = await insist(() => capture({ action: "audio", audio }));
    position += length;
    process.stdout.write(`${position}\n`);
    // Not awaited, so that recovery runs while the next audio comes in. The empty catch keeps its
    // failure from ending the process as an unhandled rejection.
    if (valueAt(answer, "delayed") === true && below(3) === 0)
      capture({ action: "recover" }).catch(() => undefined);
    if (below(30) === 0) {
      await insist(() => capture({ action: "pause" }));
      await insist(() => capture({ action: "resume" }));
    }
    await delay(below(6));
  }
  await insist(() => capture({ action: "finish" }));
  return id;
}

const saved = await capture({ action: "status" });
/**
 * An object means that the recording is over and only has to be synchronised. Otherwise `saved` is
 * the meeting to continue, or undefined for a new one.
 */
const id = typeof saved === "object" ? saved.syncingMeetingId : await record(saved);
await insist(async () => {
  // Another start may have finished it before its answer was lost.
  const pending = await capture({ action: "status" });
  if (pending !== undefined) await capture({ action: "finishSaved", meetingId: id });
});
service.releaseCapture();
process.stdout.write("finished\n");
process.exit(0);
