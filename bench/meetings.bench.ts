/**
 * Recording: what saving a chunk costs, what four hours without a server cost in memory, how fast an hour that was
 * saved that way reaches the server, and how soon a meeting's window has new text.
 */
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { mkdir, open, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { AddressInfo } from "node:net";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { WebSocketServer } from "ws";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { announceMeeting, findMeeting } from "../platform/control-plane/meetings/store.ts";
import { subscribeToEvents } from "../platform/control-plane/events/eventLog.ts";
import { MeetingCaptureJournal } from "../src/host/meetings/captureJournal.ts";
import { countedSamples, meetingDesktop } from "../src/host/meetings/testing/desktop.ts";
import { median, report } from "./report.ts";

/**
 * Runs three benches against one control plane and one temporary folder: saving chunks to the
 * journal, recording offline and uploading afterwards, and fetching new text after an event. Apart
 * from memory, each figure is held against a yardstick measured in the same run that does the bare
 * minimum of the same work, so the limits move with the machine. The offline recording has to come
 * before the text bench, which needs the id of its meeting.
 */
const CHUNK_SAMPLES = 8192;
/**
 * 57,600,000 samples an hour in chunks of 8,192 make 7,031.25, rounded up to 7,032. A chunk lasts
 * 0.512 s.
 */
const CHUNKS_PER_HOUR = Math.ceil((3600 * 16_000) / CHUNK_SAMPLES);
const HOURS = 4;
const ROUNDS = 200;

// Removed when the module ends, which is after the control plane has closed its files in there.
using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-bench-"));
const plane = await startControlPlane({ dataRoot: path.join(folder.path, "server") });
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "ada@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
const scope = { tenantId, workspaceId, actorId, accessToken };
/**
 * Encoded once and used for every chunk, so that making the sound doesn't count towards any
 * measurement.
 */
const audio = countedSamples(0, CHUNK_SAMPLES).toString("base64");

const timed = async (act: () => Promise<unknown>): Promise<number> => {
  const start = performance.now();
  await act();
  return performance.now() - start;
};

/** Alternately, so that both meet the same machine. */
async function savingAChunk(): Promise<void> {
  const journal = new MeetingCaptureJournal(path.join(folder.path, "chunks"));
  const id = crypto.randomUUID();
  const chunkOf = (seq: number) => ({
    seq,
    sampleStart: 0,
    bytes: CHUNK_SAMPLES * 2,
    audio,
    sha256: "0".repeat(64),
  });
  // The yardstick writes as many bytes as a chunk has as JSON. A seq of 1000 is at most three
  // characters longer than those of the 200 rounds.
  const size = JSON.stringify(chunkOf(1000)).length;
  const content = Buffer.alloc(size, 65);
  const bare = path.join(folder.path, "bare");
  await mkdir(bare);
  const [ours, yardstick]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    ours.push(await timed(() => journal.append(id, chunkOf(round))));
    yardstick.push(
      await timed(async () => {
        const file = path.join(bare, String(round));
        // Flushes a temporary file and then renames it, so the yardstick pays for a durable write
        // as well and not just for filling a cache.
        await writeFile(`${file}.tmp`, content, { flush: true });
        await rename(`${file}.tmp`, file);
      }),
    );
  }
  // With a bare write of 4 ms, saving a chunk may take 6 ms.
  report("saving a chunk", median(ours), "ms", 1.5 * median(yardstick));
}

/** The frames of our own protocol, as a server takes them that does nothing but write and flush. */
async function bareUpload(chunks: number): Promise<number> {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  const file = await open(path.join(folder.path, "bare-sound"), "w");
  server.on("connection", (socket) => {
    let stored = Promise.resolve();
    socket.on("message", (frame: Buffer) => {
      // Each frame waits for the one before it, so frames are written in order and an
      // acknowledgement goes out only after its own frame is flushed.
      stored = stored.then(async () => {
        await file.write(frame);
        await file.datasync();
        socket.send("ack");
      });
    });
  });
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  await once(socket as never, "open");
  const part = { seq: 1, sampleStart: 1, bytes: CHUNK_SAMPLES * 2, sha256: "0".repeat(64), audio };
  const frame = JSON.stringify({ type: "audio_batch", parts: Array.from({ length: 8 }, () => part) });
  // Four hours are 28,128 chunks, which makes 3,516 frames of eight.
  const frames = Math.ceil(chunks / 8);
  const elapsed = await timed(async () => {
    // Settled by the last acknowledgement. With no chunks at all nothing would be sent and it
    // would wait forever.
    const done = Promise.withResolvers<void>();
    let [sent, acknowledged] = [0, 0];
    const send = () => {
      // Keeps at most four frames on the way. Each acknowledgement makes room for one more, and
      // the first call fills all four places.
      while (sent < frames && sent - acknowledged < 4) {
        socket.send(frame);
        sent += 1;
      }
    };
    socket.addEventListener("message", () => {
      acknowledged += 1;
      if (acknowledged === frames) done.resolve();
      else send();
    });
    send();
    await done.promise;
  });
  socket.close();
  server.close();
  await file.close();
  return elapsed;
}

/**
 * Starts a meeting online, cuts the connection, records on and lets a second desktop finish the
 * upload. The id it returns belongs to a meeting that the server knows.
 */
async function recordingOffline(): Promise<string> {
  let isOffline = false;
  const sockets: WebSocket[] = [];
  const recordings = path.join(folder.path, "desktop");
  const desktop = meetingDesktop(plane.baseUrl(), scope, recordings, {
    fetchImpl: async (...request) => {
      // The same kind of error that fetch throws when the network is gone.
      if (isOffline) throw new TypeError("fetch failed");
      return fetch(...request);
    },
    createSocket: async (url) => {
      const socket = new WebSocket(url);
      // Kept so that the open connections can be cut when the server is to vanish.
      sockets.push(socket);
      return socket;
    },
  });
  const started = await desktop.capture({ action: "start", locale: "en-US" });
  const id = started?.session.id ?? "";
  // Set before the sockets close, so that any fetch which the closing sets off fails already.
  isOffline = true;
  for (const socket of sockets) socket.close();
  const speak = async (from: number, chunks: number) => {
    for (let at = from; at < from + chunks; at += 1) await desktop.capture({ action: "audio", audio });
  };
  // What the first sounds load stays loaded, and the heap takes a while to find its size.
  const settled = Math.ceil(CHUNKS_PER_HOUR / 4);
  await speak(0, settled);
  const before = process.memoryUsage().rss;
  await speak(settled, HOURS * CHUNKS_PER_HOUR);
  const mebibytes = (bytes: number) => bytes / 1024 / 1024;
  // The limit is a tenth of the raw sound. 28,128 chunks of 16,384 bytes are 439.5 MiB, so about
  // 44 MiB may stay in memory, and keeping the whole recording there would go far beyond it.
  report(
    "memory of four hours without a server",
    mebibytes(process.memoryUsage().rss - before),
    "MiB",
    mebibytes(HOURS * CHUNKS_PER_HOUR * CHUNK_SAMPLES * 2) / 10,
  );
  // The first desktop lets go of the recording before a second one opens the same folder.
  desktop.service.releaseCapture();
  isOffline = false;

  // Made without the overrides, so it uses its ordinary connections and has only the files on the
  // disk to go by.
  const again = meetingDesktop(plane.baseUrl(), scope, recordings);
  const ours = await timed(() => again.capture({ action: "finishSaved", meetingId: id }));
  const yardstick = await bareUpload(HOURS * CHUNKS_PER_HOUR);
  report("an hour that was saved reaches the server", ours / HOURS, "ms", (2 * yardstick) / HOURS);
  return id;
}

/** The event that says so, and the request that it causes. */
async function newText(id: string): Promise<void> {
  const desktop = meetingDesktop(plane.baseUrl(), scope, folder.path);
  const meeting = findMeeting(plane, id);
  if (!meeting) throw new Error("The meeting is gone.");
  const [ours, yardstick]: [number[], number[]] = [[], []];
  // Times an event and the request after it as one span. Both sides go through this, so they
  // differ only in the request.
  const after = (act: () => Promise<unknown>) =>
    timed(async () => {
      const heard = Promise.withResolvers<void>();
      // Subscribes before the announcement, or the event could pass unheard and the wait would
      // never end.
      const stop = subscribeToEvents(plane, () => heard.resolve());
      announceMeeting(plane, meeting, "transcript.changed");
      await heard.promise;
      // Ends the subscription before the request, so that listeners don't pile up over the 400
      // calls and later events don't reach old ones.
      stop();
      await act();
    });
  for (let round = 0; round < ROUNDS; round += 1) {
    ours.push(await after(() => desktop.ask<"transcript">({ action: "transcript", id, after: 0 })));
    yardstick.push(await after(() => client.getMeetingCapabilitiesV2(tenantId, workspaceId, accessToken)));
  }
  report("new text after its event", median(ours), "ms", 2 * median(yardstick));
}

await savingAChunk();
await newText(await recordingOffline());
await plane.close();
