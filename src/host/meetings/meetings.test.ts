/*
 * Runs desktop meeting capture against a test control plane and checks that recorded sound arrives
 * byte for byte, whatever interrupts it. Each sample's value follows from its position, so a lost,
 * doubled or misplaced chunk shows when the result is compared with the same count made afresh.
 * Desktops created in one test share a folder, so a later one finds what an earlier one left on
 * disk, as after a restart. The usual path is to start, feed chunks, finish, have the saved sound
 * sent with finishSaved, and read the audio back. Other tests cover transcripts, minutes, lost
 * responses and the journal's own files.
 */
import { hash } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket as SilentSocket } from "ws";
import { startModel } from "../../../platform/agent-runtime/testing/model.ts";
import { meetings } from "../../../platform/control-plane/meetings/meetings.ts";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../../../platform/control-plane/models/testing/providerServer.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { MeetingCaptureJournal } from "./captureJournal.ts";
import { countedSamples, meetingDesktop } from "./testing/desktop.ts";

/**
 * Samples take two bytes, so a full chunk is 16,384 bytes of sound before base64.
 */
const CHUNK_SAMPLES = 8192;

function temporaryFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-meetings-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

async function start() {
  const started = await startTestWorkspace();
  const folder = temporaryFolder();
  // The folder is the same for all desktops of a test, whichever scope they sign in with. That is
  // how one run picks up the recording of another.
  const desktopOf = (scope = started.scope, options = {}) =>
    meetingDesktop(started.plane.baseUrl(), scope, folder, options);
  return { ...started, folder, desktopOf };
}

type Desktop = ReturnType<typeof meetingDesktop>;

/**
 * Counts in chunks, not samples: from 5 with 3 chunks sends samples 40,960 to 65,535. Waiting for
 * each answer keeps the chunks in order.
 */
async function speak({ capture }: Desktop, from: number, chunks: number): Promise<void> {
  for (let at = 0; at < chunks; at += 1) {
    const audio = countedSamples((from + at) * CHUNK_SAMPLES, CHUNK_SAMPLES).toString("base64");
    await capture({ action: "audio", audio });
  }
}

/**
 * Builds a chunk for writing straight into the journal, past the capture. The hash and the length
 * are those of the raw bytes, not of the base64 text.
 */
function countedChunk(seq: number, sampleStart: number, samples = CHUNK_SAMPLES): MeetingAudioChunk {
  const sound = countedSamples(sampleStart, samples);
  const [audio, sha256] = [sound.toString("base64"), hash("sha256", sound)];
  return { seq, sampleStart, bytes: sound.length, audio, sha256 };
}

/**
 * The address carries the workspace and account of the desktop that asks, so another member's
 * request differs in its account too.
 */
async function soundOf({ service, login }: Desktop, id: string, range?: string): Promise<Response> {
  const url = `cvn-file://meeting-audio/${login.workspaceId}/${login.actorId}/${id}`;
  return service.audio(new Request(url, range ? { headers: { Range: range } } : {}));
}

test("a recording arrives whole, plays from anywhere, and is its owner's alone", async () => {
  const { desktopOf, addMember, scope, client } = await start();
  const desktop = desktopOf();
  const { session, localBuffer } = (await desktop.capture({ action: "start", locale: "en-US" }))!;
  expect(localBuffer).toBe(true);
  await expect(desktop.capture({ action: "start", locale: "en-US" })).rejects.toThrow(
    "MEETING_STATE_CONFLICT",
  );
  await speak(desktop, 0, 5);
  await desktop.capture({ action: "pause" });
  // The refused chunk must leave no trace: the same one is sent again after the resume, and the
  // total still comes to eight.
  await expect(speak(desktop, 5, 1)).rejects.toThrow("MEETING_STATE_CONFLICT");
  // A resume that names an epoch already past is answered without an error and without effect; the
  // one without an epoch does the work.
  expect(await desktop.capture({ action: "resume", epoch: 0 })).toBe("ignored");
  await desktop.capture({ action: "resume" });
  await speak(desktop, 5, 3);
  // Finishing ends the capture, but the meeting stays listed as syncing until finishSaved has gone
  // through.
  expect(await desktop.capture({ action: "finish" })).toEqual({ syncingMeetingId: session.id });
  expect(await desktop.capture({ action: "status" })).toEqual({ syncingMeetingId: session.id });
  await desktop.capture({ action: "finishSaved", meetingId: session.id });
  expect(await desktop.capture({ action: "status" })).toBeUndefined();

  const meeting = await desktop.ask<"read">({ action: "read", id: session.id });
  // The pause adds no samples, so eight chunks make 65,536. Neither a speech provider nor a model
  // is connected in this test, and both are named as missing.
  expect(meeting).toMatchObject({
    captureState: "STOPPED",
    samples: 8 * CHUNK_SAMPLES,
    missing: ["speech", "model"],
  });
  expect(meeting).not.toHaveProperty("analysisState");
  const sound = Buffer.from(await (await soundOf(desktop, session.id)).arrayBuffer());
  // The sound follows a WAV header of 44 bytes.
  expect(sound.subarray(44).equals(countedSamples(0, 8 * CHUNK_SAMPLES))).toBe(true);
  // Both ends of a byte range are included, so this asks for 69,900 bytes, and subarray needs
  // 70,001 as its open end. The start lies in the middle of a sample, which must not shift
  // anything.
  const part = await soundOf(desktop, session.id, "bytes=101-70000");
  expect([part.status, part.headers.get("Content-Range")]).toEqual([206, `bytes 101-70000/${sound.length}`]);
  expect(Buffer.from(await part.arrayBuffer()).equals(sound.subarray(101, 70_001))).toBe(true);
  const save = vi.fn(async () => true);
  const { workspaceId, actorId } = scope;
  const { service } = desktopOf(scope, { save });
  await service.downloadAudio(workspaceId, actorId, session.id, "Budget 3/5: plan");
  // The slash and the colon of the title can't stand in a file name everywhere, and each becomes
  // an underscore.
  expect(save).toHaveBeenCalledWith("Budget 3_5_ plan.wav", expect.any(Response));

  // Even an administrator of the same workspace sees nothing: reading reports no such meeting, the
  // list is empty and the sound is refused.
  const other = desktopOf({ ...scope, ...addMember("ADMIN") });
  await expect(other.ask<"read">({ action: "read", id: session.id })).rejects.toThrow("MEETING_NOT_FOUND");
  expect((await other.ask<"list">({ action: "list", page: 1, pageSize: 10 })).total).toBe(0);
  expect((await soundOf(other, session.id)).status).toBe(403);
  expect((await desktop.ask<"list">({ action: "list", page: 1, pageSize: 10 })).total).toBe(1);

  // It was recorded before, and had to wait for a connection. Its title tells the time as its owner's clock does.
  await client.reportTimeZoneV1(scope.workspaceId, { timeZone: "Asia/Tokyo" }, scope.accessToken);
  // Tokyo is nine hours ahead of UTC, so 18:05 on March 1 is 03:05 on March 2 there, and the title
  // has to show the later day.
  const startedAt = "2026-03-01T18:05:00.000Z";
  await desktop.capture({ action: "start", locale: "en-US", startedAt });
  const { items } = await desktop.ask<"list">({ action: "list", page: 1, pageSize: 10 });
  expect(items).toMatchObject([
    { id: session.id },
    { createdAt: startedAt, title: expect.stringContaining("Mar 2, 2026") },
  ]);
});

test("what was recorded without a server, and before a crash, is continued and finished later", async () => {
  const { plane, desktopOf, folder } = await start();
  let isOffline = false;
  // Fails the way Node's own fetch does when there is no connection, from the moment the flag is
  // set.
  const fetchImpl: typeof fetch = async (...request) => {
    if (isOffline) throw new TypeError("fetch failed");
    return fetch(...request);
  };
  const sockets: WebSocket[] = [];
  // The sockets are collected so that the test can cut the live connection itself; making fetch
  // fail wouldn't touch one that is already open.
  const createSocket = async (url: string) => {
    const socket = new WebSocket(url);
    sockets.push(socket);
    return socket;
  };
  const before = desktopOf(undefined, { fetchImpl, createSocket });
  const { session } = (await before.capture({ action: "start", locale: "zh-CN" }))!;
  await speak(before, 0, 2);
  await before.capture({ action: "pause" });
  isOffline = true;
  for (const socket of sockets) socket.close();
  before.login.isOnline = false;
  await before.capture({ action: "resume" });
  // Chunks 0 and 1 went out online; 2 to 21 are recorded with no server in reach.
  await speak(before, 2, 20);
  // A tail of two samples, far shorter than a chunk, must count as well. It makes the total
  // 180,226 samples.
  expect(
    await before.capture({
      action: "audio",
      audio: countedSamples(22 * CHUNK_SAMPLES, 2).toString("base64"),
    }),
  ).toMatchObject({ delayed: true });

  // The next account on this computer gets nothing of it.
  const [name = ""] = await readdir(folder);
  expect(await readdir(path.join(folder, name))).toContain(`${session.id}.21.json`);
  before.login.isSignedIn = false;
  await expect(speak(before, 22, 1)).rejects.toThrow("DESKTOP_AUTH_REQUIRED");

  // The first desktop is never released, as in a crash. The new one answers the bare id, which
  // stands for a recording that can be continued, unlike the object given while a finished one
  // syncs.
  const after = desktopOf();
  expect(await after.capture({ action: "status" })).toBe(session.id);
  const continued = (await after.capture({ action: "start", locale: "zh-CN", meetingId: session.id }))!;
  expect(continued.session).toMatchObject({ id: session.id, samples: 22 * CHUNK_SAMPLES + 2 });
  // Lets go of the recording without finishing it, so that yet another run can.
  after.service.releaseCapture();

  const last = desktopOf();
  await last.capture({ action: "finishSaved", meetingId: session.id });
  const sound = Buffer.from(await (await soundOf(last, session.id)).arrayBuffer());
  expect(sound.subarray(44).equals(countedSamples(0, 22 * CHUNK_SAMPLES + 2))).toBe(true);
  // The chunks and the checkpoint are gone once the server has everything; the file with the
  // owner's key stays.
  expect(await readdir(path.join(folder, name))).toEqual(["capture-owner.json"]);
  expect(plane.baseUrl()).toBeTruthy();
});

test("a server that doesn't answer a pause keeps no sound from the disk", async () => {
  const { desktopOf, folder } = await start();
  // The first promise tells that the server has dealt with the pause, the second holds its answer
  // back from the desktop for as long as the test likes.
  const asked = Promise.withResolvers<void>();
  const answering = Promise.withResolvers<void>();
  const fetchImpl: typeof fetch = async (...request) => {
    const answer = await fetch(...request);
    if (!answer.url.endsWith("/pause")) return answer;
    asked.resolve();
    await answering.promise;
    return answer;
  };
  const desktop = desktopOf(undefined, { fetchImpl });
  const { session } = (await desktop.capture({ action: "start", locale: "en-US" }))!;
  await speak(desktop, 0, 2);
  // Not awaited, since it can't settle before the answer is let through. Resuming and speaking
  // happen while it hangs.
  const paused = desktop.capture({ action: "pause" });
  await asked.promise;
  await desktop.capture({ action: "resume" });
  await speak(desktop, 2, 3);
  const [name = ""] = await readdir(folder);
  // The numbering goes on after chunks 0 and 1, and the new ones are on disk although the pause is
  // still unanswered. Other files may lie beside them.
  expect(await readdir(path.join(folder, name))).toEqual(
    expect.arrayContaining([2, 3, 4].map((seq) => `${session.id}.${seq}.json`)),
  );
  answering.resolve();
  await paused;
  await speak(desktop, 5, 1);
  await desktop.capture({ action: "finish" });
  await desktop.capture({ action: "finishSaved", meetingId: session.id });
  const sound = Buffer.from(await (await soundOf(desktop, session.id)).arrayBuffer());
  // Two chunks before the pause, three during it and one after make six, with none lost or sent
  // twice.
  expect(sound.subarray(44).equals(countedSamples(0, 6 * CHUNK_SAMPLES))).toBe(true);
});

test("a recording ends without its computer, which can still add what only it has", async () => {
  const { desktopOf, folder } = await start();
  const lost = desktopOf();
  const { session } = (await lost.capture({ action: "start", locale: "en-US" }))!;
  const { id } = session;
  await speak(lost, 0, 2);
  await lost.capture({ action: "pause" });
  lost.service.releaseCapture();
  const [name = ""] = await readdir(folder);
  // Writes chunk 2 behind the capture's back: sound that lies on this computer and that the server
  // has never heard of.
  const journal = new MeetingCaptureJournal(path.join(folder, name));
  const chunk = countedChunk(2, 2 * CHUNK_SAMPLES);
  await journal.append(id, chunk);

  const other = desktopOf();
  const finish = () => other.ask<"requestStop">({ action: "requestStop", id, stop: "finish" });
  // The first request is just noted, and the recording stays paused. The second ends it with the
  // two chunks that the server has.
  expect(await finish()).toMatchObject({ captureState: "PAUSED", requestedStop: "finish" });
  expect(await finish()).toMatchObject({ captureState: "STOPPED", samples: 2 * CHUNK_SAMPLES });

  const back = desktopOf();
  await back.capture({ action: "finishSaved", meetingId: id });
  const sound = Buffer.from(await (await soundOf(back, id)).arrayBuffer());
  // The meeting had already stopped at two chunks, and the third is still taken in.
  expect(sound.subarray(44).equals(countedSamples(0, 3 * CHUNK_SAMPLES))).toBe(true);
  expect(await other.ask<"read">({ action: "read", id })).toMatchObject({ captureState: "STOPPED" });
  await other.ask<"delete">({ action: "delete", id });

  // Sound of a meeting that is gone keeps nobody from recording the next one.
  await journal.append(id, chunk);
  // Together with the chunk, this checkpoint makes the deleted meeting look like a recording that
  // was left open.
  await journal.save({ id, epoch: 3 });
  await expect(back.capture({ action: "finishSaved", meetingId: id })).rejects.toThrow("MEETING_NOT_FOUND");
  expect((await back.capture({ action: "start", locale: "en-US" }))?.session.id).not.toBe(id);
});

test("a computer that vanished counts as interrupted after half a minute, and its recording ends elsewhere", async () => {
  const { desktopOf } = await start();
  const sockets: SilentSocket[] = [];
  const createSocket = async (url: string) => {
    // Its system still holds the connection open, and nobody is there.
    const socket = new SilentSocket(url, { autoPong: false });
    sockets.push(socket);
    // The ws socket and the global WebSocket have different types, hence the cast by way of
    // unknown.
    return socket as unknown as WebSocket;
  };
  const lost = desktopOf(undefined, { createSocket });
  // The named clocks alone are faked, so network traffic runs as usual while minutes could pass at
  // once. Date isn't among them.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const { id } = (await lost.capture({ action: "start", locale: "en-US" }))!.session;
  await speak(lost, 0, 2);
  const other = desktopOf();
  const read = () => other.ask<"read">({ action: "read", id });
  const state = async () => (await read()).captureState;
  // Asks again without a pause until both chunks have arrived, because a delay by setTimeout would
  // wait on the faked clock.
  while ((await read()).samples < 2 * CHUNK_SAMPLES);
  // Listening starts before time moves, or the close could pass unnoticed and the wait would never
  // end.
  const closed = once(sockets[0]!, "close");
  await vi.advanceTimersByTimeAsync(20_000);
  await closed;
  // After 20 seconds the silent connection has been closed, but the recording isn't given up yet.
  // Ten more seconds make the half minute.
  expect(await state()).toBe("RECORDING");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await state()).toBe("INTERRUPTED");
  // One request is enough for an interrupted recording, where a paused one needs two.
  await other.ask<"requestStop">({ action: "requestStop", id, stop: "finish" });
  expect(await state()).toBe("STOPPED");
});

test("damaged files hold nothing back: silence stands for lost sound, and everything else arrives", async () => {
  const { desktopOf, folder } = await start();
  const lost = desktopOf();
  const { id } = (await lost.capture({ action: "start", locale: "en-US" }))!.session;
  await speak(lost, 0, 2);
  await lost.capture({ action: "pause" });
  lost.service.releaseCapture();
  const [name = ""] = await readdir(folder);
  const file = (each: string) => path.join(folder, name, each);
  const journal = new MeetingCaptureJournal(path.join(folder, name));
  // The third is cut short by a pause; what is lost is 2, 4 to 5 and the last.
  const lengths = [CHUNK_SAMPLES, 1000, CHUNK_SAMPLES, 500, CHUNK_SAMPLES, CHUNK_SAMPLES];
  // Adds up the lengths before each chunk, from where the sent sound ends. The starts are 16,384,
  // 24,576, 25,576, 33,768, 34,268 and 42,460.
  const starts = lengths.map((_length, at) =>
    lengths.slice(0, at).reduce((sum, each) => sum + each, 2 * CHUNK_SAMPLES),
  );
  for (const [at, samples] of lengths.entries())
    await journal.append(id, countedChunk(at + 2, starts[at] ?? 0, samples));
  // The files are spoiled in different ways, starting with an empty one for chunk 2.
  await writeFile(file(`${id}.2.json`), "");
  // Valid JSON whose sound doesn't match its own length and hash: "AAAA" decodes to three bytes
  // instead of 16,384.
  const torn = { ...countedChunk(4, starts[2] ?? 0), audio: "AAAA" };
  await writeFile(file(`${id}.4.json`), JSON.stringify(torn));
  // Nothing is left of chunk 5, so its 500 samples show only as a gap before the start of chunk 6.
  await rm(file(`${id}.5.json`));
  // No later chunk tells where this last one would have ended, yet a full chunk of silence is
  // expected in its place.
  await writeFile(file(`${id}.7.json`), "\0".repeat(100));
  // With the checkpoint and the finishing mark both unreadable, the status still has to name the
  // meeting as syncing.
  await writeFile(file("session.json"), "");
  await writeFile(file("finish.json"), "{");

  const back = desktopOf();
  expect(await back.capture({ action: "status" })).toEqual({ syncingMeetingId: id });
  await back.capture({ action: "finishSaved", meetingId: id });
  const sound = Buffer.from(await (await soundOf(back, id)).arrayBuffer()).subarray(44);
  const total = 2 * CHUNK_SAMPLES + lengths.reduce((sum, each) => sum + each, 0);
  const expected = countedSamples(0, total);
  // Positions 0, 2, 3 and 5 are chunks 2, 4, 5 and 7. Offsets are doubled for two bytes a sample:
  // chunk 5 becomes silence from byte 67,536 up to 68,536.
  for (const at of [0, 2, 3, 5])
    expected.fill(0, (starts[at] ?? 0) * 2, ((starts[at] ?? 0) + (lengths[at] ?? 0)) * 2);
  expect(sound.equals(expected)).toBe(true);
  // Unreadable files are set aside under a new name and not deleted. Chunks 3 and 6 were intact
  // and are gone after sending; chunk 5 had no file to keep.
  expect((await readdir(path.join(folder, name))).toSorted()).toEqual(
    [
      "capture-owner.json",
      ...["finish", "session", `${id}.2`, `${id}.4`, `${id}.7`].map((each) => `${each}.json.damaged`),
    ].toSorted(),
  );
  expect((await back.capture({ action: "start", locale: "en-US" }))?.session.id).not.toBe(id);
});

test("speech becomes text while it is recorded; a model writes the minutes and answers questions", async () => {
  const { plane, scope, desktopOf } = await start();
  const provider = await startProviderServer();
  onTestFinished(() => provider[Symbol.dispose]());
  connectTestModel(plane, scope, {
    baseUrl: provider.speechStreamUrl,
    models: ["swift"],
    apiKey: TEST_PROVIDER_KEY,
    provider: "DEEPGRAM",
    capability: "SPEECH",
    settings: { speechMode: "STREAMING" },
  });
  const desktop = desktopOf();
  const { session } = (await desktop.capture({ action: "start", locale: "en-US" }))!;
  // The provider spells the bytes that it gets.
  const words = Buffer.from("We ship on Friday. ".repeat(1600).slice(0, 6000));
  const silence = Buffer.alloc(16_000);
  // The two blocks of words in a row make one line of text, and the three silent blocks part it
  // from the next, so two lines are expected.
  for (const sound of [silence, words, words, silence, silence, silence, words, silence, silence, silence])
    await desktop.capture({ action: "audio", audio: sound.toString("base64") });
  const read = () => desktop.ask<"transcript">({ action: "transcript", id: session.id });
  await vi.waitFor(async () => expect((await read()).total).toBe(2));
  const { items } = await read();
  expect(items[0]?.text).toContain("We ship on Friday.");
  expect(items[0]?.startMs).toBeGreaterThan(200);
  // A missing end time becomes Infinity, which makes the comparison fail instead of letting it
  // pass.
  expect(items[1]?.startMs).toBeGreaterThan(items[0]?.endMs ?? Infinity);
  const id = session.id;
  const found = async (q: string) =>
    (await desktop.ask<"list">({ action: "list", page: 1, pageSize: 10, q })).total;
  // Results pair with the searches by position. Case doesn't matter and a single letter is enough,
  // while an open quote or a NUL character must give a count and not an error.
  const searches = ["SHIP on friday", "fr", "w", "monday", "zz", 'say "friday', "\0ship"];
  expect(await Promise.all(searches.map(found))).toEqual([1, 1, 1, 0, 0, 0, 1]);
  await desktop.capture({ action: "finish" });
  await desktop.capture({ action: "finishSaved", meetingId: id });
  const meeting = () => desktop.ask<"read">({ action: "read", id });
  // Analysis completes without a model; just the minutes have to wait for one.
  await vi.waitFor(async () =>
    expect(await meeting()).toMatchObject({ analysisState: "COMPLETED", missing: ["model"] }),
  );

  // A model that is connected later still gets to write the minutes.
  const minutes = {
    title: "Release",
    summary: "The release ships on Friday.",
    topics: [{ group: "Date", heading: null, text: "Friday suits everybody.", line: 1 }],
    decisions: [{ text: "Ship on Friday", line: 2 }],
    tasks: [{ text: "Write the notes", owner: "Ada", due: null, line: null }],
    speakers: [{ line: 1, name: "Ada" }],
  };
  // The answers are used up in order: a refusal, the minutes, the reply to the question, and the
  // minutes once more for the run after the restart.
  const model = await startModel([
    // It is busy for a moment.
    (response) => response.writeHead(503).end("{}"),
    JSON.stringify(minutes),
    JSON.stringify({ answer: "On Friday.", lines: [2] }),
    JSON.stringify(minutes),
  ]);
  connectTestModel(plane, scope, {
    baseUrl: `${model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL}/chat/completions`,
    models: ["swift"],
  });
  // Nothing asks for the minutes here. Connecting the model has to set them going, and the first
  // refusal has to be followed by another try.
  await vi.waitFor(async () =>
    expect(await meeting()).toMatchObject({ minutesState: "READY", title: "Release" }),
  );
  expect(await desktop.ask<"minutes">({ action: "minutes", id })).toMatchObject({
    resultVersion: 1,
    decisions: [{ text: "Ship on Friday", startMs: items[1]?.startMs }],
  });
  expect((await read()).items[1]).toMatchObject({ speakerLabel: "Ada" });
  await desktop.ask<"ask">({ action: "ask", id, key: crypto.randomUUID(), question: "When do we ship?" });
  await vi.waitFor(async () =>
    expect((await desktop.ask<"questions">({ action: "questions", id })).items).toMatchObject([
      { state: "ANSWERED", answer: "On Friday.", citations: [{ seq: 2 }] },
    ]),
  );

  for (const [kind, beginning] of [
    ["pdf", "%PDF"],
    ["word", "PK"],
    ["image", "\u0089PNG"],
  ] as const) {
    const { files } = await desktop.ask<"export">({ action: "export", id, resultVersion: 1, kind });
    expect(atob(files[0]?.base64 ?? "").startsWith(beginning)).toBe(true);
  }
  const { files } = await desktop.ask<"export">({ action: "export", id, resultVersion: 1, kind: "text" });
  expect(files).toMatchObject([
    { name: "Release.txt", text: expect.stringContaining("Write the notes · Ada") },
  ]);
  // Version 1 is the current one, so an export that names version 0 is refused instead of getting
  // newer text than it asked for.
  await expect(
    desktop.ask<"export">({ action: "export", id, resultVersion: 0, kind: "text" }),
  ).rejects.toThrow("MEETING_SUMMARY_VERSION_CONFLICT");
  expect(
    await desktop.ask<"preview">({ action: "preview", id, resultVersion: 1, kind: "text" }),
  ).toMatchObject({
    content: expect.stringContaining("The release ships on Friday."),
  });

  // The control plane ended while the minutes waited for their model.
  plane.sql.run`UPDATE meetings SET data = json_set(data, '$.minutesState', 'FAILED',
    '$.minutesFailure', 'MODEL_PROVIDER_UNREACHABLE')`;
  // Starting again has to pick up the failed minutes by itself. They are written anew, which
  // raises the version to 2.
  meetings.start?.(plane);
  await vi.waitFor(async () =>
    expect(await meeting()).toMatchObject({ minutesState: "READY", resultVersion: 2 }),
  );
});

test("a meeting whose creation lost its response is the one that is recorded", async () => {
  const { desktopOf } = await start();
  const created: unknown[] = [];
  // The request does reach the server and the meeting is made; what gets lost is the response. The
  // server's side therefore has to cope with the same creation three times.
  const fetchImpl: typeof fetch = async (url, init) => {
    const response = await fetch(url, init);
    const isCreation = typeof url === "string" && url.endsWith("/meetings") && init?.method === "POST";
    if (!isCreation) return response;
    // A body can be read once, so the id is taken from a copy and the caller still gets the
    // response unread.
    created.push(valueAt(await response.clone().json(), "id"));
    if (created.length < 3) throw new TypeError("fetch failed");
    return response;
  };
  const { capture } = desktopOf(undefined, { fetchImpl });
  const record = () => capture({ action: "start", locale: "en-US" });
  for (let lost = 0; lost < 2; lost += 1) await expect(record()).rejects.toThrow("fetch failed");
  const id = (await record())?.session.id;
  // Three creations went out and all were answered with the same id, so the two lost tries left no
  // empty meetings behind.
  expect(created).toEqual([id, id, id]);
});

test("a recording of an earlier run is finished without a connection, and sent later", async () => {
  const { desktopOf } = await start();
  const before = desktopOf();
  const { id } = (await before.capture({ action: "start", locale: "en-US" }))!.session;
  await speak(before, 0, 2);
  before.service.releaseCapture();
  const after = desktopOf();
  after.login.isOnline = false;
  // Found on disk without a connection, and still open at this point, so the bare id comes back.
  expect(await after.capture({ action: "status" })).toBe(id);
  // Sending fails, but the wish to finish is kept: the status then changes from the bare id to
  // syncing.
  await expect(after.capture({ action: "finishSaved", meetingId: id })).rejects.toThrow("UNAVAILABLE");
  expect(await after.capture({ action: "status" })).toEqual({ syncingMeetingId: id });
  const later = desktopOf();
  await later.capture({ action: "finishSaved", meetingId: id });
  const meeting = await later.ask<"read">({ action: "read", id });
  expect(meeting).toMatchObject({ captureState: "STOPPED", samples: 2 * CHUNK_SAMPLES });
});

test("the journal names only its own chunks, in order, and trusts nothing that it can't have written", async () => {
  const folder = path.join(temporaryFolder(), "journal");
  const journal = new MeetingCaptureJournal(folder);
  const id = crypto.randomUUID();
  // Two journals ask at the same moment on a folder that doesn't exist yet, and both must end up
  // with one key.
  const [key, again] = await Promise.all([journal.ownerKey(), new MeetingCaptureJournal(folder).ownerKey()]);
  expect(again).toBe(key);
  // Written in reverse, and with numbers that sort the other way as text, where "10" comes before
  // "9".
  for (const seq of [10, 9]) await journal.append(id, countedChunk(seq, 0, 1));
  // Near misses that must not be listed: an unfinished write, a number that is none, and an id
  // with one character too many.
  for (const name of [`${id}.7.json.tmp`, `${id}.x.json`, `${id}x.7.json`])
    await writeFile(path.join(folder, name), "");
  // With true as second argument the chunks come back without their sound, though a sample was
  // stored in each.
  expect((await journal.chunks(id, true)).map(({ seq, audio }) => [seq, audio])).toEqual([
    [9, ""],
    [10, ""],
  ]);
  const pending = { action: "pause", lastSeq: -1, key: id };
  for (const wrong of [
    { epoch: -1 },
    { pending: { ...pending, action: "stop" } },
    { pending: { ...pending, lastSeq: -2 } },
  ]) {
    // Each case spoils one value of an otherwise complete checkpoint. Nothing but the id is then
    // believed, so neither the epoch nor the pending action is carried on.
    await writeFile(path.join(folder, "session.json"), JSON.stringify({ id, epoch: 1, pending, ...wrong }));
    expect(await journal.checkpoint()).toEqual({ id });
  }
  await journal.markFinishing(id);
  await journal.clear(id);
  // Clearing takes the meeting's chunks, its leftover temporary file and the finishing mark. Names
  // that merely resemble its own stay, and so does the damaged checkpoint.
  expect((await readdir(folder)).toSorted()).toEqual(
    ["capture-owner.json", "session.json.damaged", `${id}.x.json`, `${id}x.7.json`].toSorted(),
  );
  // The key outlives the meeting, and the file still holds the one handed out at the start.
  expect(JSON.parse(await readFile(path.join(folder, "capture-owner.json"), "utf8"))).toEqual({ key });
});
