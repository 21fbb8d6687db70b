/*
 * Runs the recorder service against a real temporary folder and checks what ends up on disk as
 * well as what the calls return. A helper hands out services that share one root but no memory, so
 * creating another one plays a restart of the application or another member on the same computer.
 * The scenarios follow a recording from start to publishing, then break it: writes that fail
 * halfway, a lost process, a vanished page, reached limits, a full disk and deleted owners. Some
 * of them edit the stored record or the data files directly to set up a state that would be slow
 * or impossible to reach through calls.
 */
import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import { sha256Bytes } from "../files/digests.ts";
import { DesktopWorkflowRecorderService, type WorkflowRecorderOptions } from "./recorderService.ts";

const WORKSPACE = "11111111-1111-4111-8111-111111111111";
/**
 * The capital letters matter: publishing stores the id in lower case, and the first test could not
 * see that with digits alone.
 */
const SKILL = "ABCDEF11-1111-4111-8111-111111111111";

function openRecorder() {
  const folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-recorder-"));
  onTestFinished(() => folder.remove());
  const root = path.join(folder.path, "recordings");
  // Read again at each check through `availableBytes`, so a test can fill the disk between two
  // calls by assigning `free`. It starts at 2^40 bytes, which leaves nothing to reclaim.
  const disk = { free: 2n ** 40n };
  /** Each is a run of the application. */
  const run = (member = "ann", options?: WorkflowRecorderOptions) =>
    new DesktopWorkflowRecorderService(root, {
      ...options,
      // Stands after the spread, so `member` and `disk` win over anything in `options`.
      ownerKey: async () => member,
      availableBytes: async () => disk.free,
    });
  // With an empty `name`, `file` gives the folder of the recording itself.
  return { root, disk, run, file: (id: string, name: string) => path.join(root, id, name) };
}

const task = { title: " Report ", objective: "", microphoneEnabled: true, speechRecognitionEnabled: false };
const bytes = (text: string) => new TextEncoder().encode(text);
const marker = (text: string) => ({ timestampMs: 1, kind: "marker", text }) as const;

const analysis: WorkflowRecorderAnalysis = {
  title: "Send the report",
  description: "Sends the weekly report.",
  prerequisites: [],
  steps: [
    {
      title: "Open",
      instruction: "Open the page.",
      expectedResult: "",
      evidenceRefs: ["event-1"],
      assumptions: [],
      origin: "recorded",
      confidence: 0.9,
      inputPolicy: "none",
      requiresConfirmation: false,
    },
  ],
  successCriteria: [],
};

// The steps depend on each other: each call needs the state that the one before it left, and the
// rejected calls in between must leave the record as it was.
test("a recording goes from its first second to a published skill", async () => {
  const { run, file } = openRecorder();
  const recorder = run();
  const { id, title } = await recorder.start(WORKSPACE, task);
  expect(title).toBe("Report");
  await recorder.appendChunk(WORKSPACE, id, 0, bytes("ab"));
  await recorder.pause(WORKSPACE, id);
  await expect(recorder.pause(WORKSPACE, id)).rejects.toThrow("WORKFLOW_RECORDER_STATE_INVALID");
  // A paused recording still takes chunks; only the second `pause` is refused, because it asks for
  // the state "recording".
  await recorder.appendChunk(WORKSPACE, id, 1, bytes("c"));
  await recorder.resume(WORKSPACE, id);
  await recorder.appendFrame(WORKSPACE, id, 1, 10.5, bytes("jpeg"));
  const capture = { timestampMs: 1, kind: "capture", text: "Start" } as const;
  // Only frame 1 is stored at this point, so an event that points to frame 2 is refused. The
  // refusal uses up no number: the next event is still stored with sequence 1.
  await expect(recorder.appendEvent(WORKSPACE, id, { ...capture, frameSequence: 2 })).rejects.toThrow(
    "WORKFLOW_RECORDER_EVENT_INVALID",
  );
  await recorder.appendEvent(WORKSPACE, id, { ...capture, frameSequence: 1 });
  await expect(recorder.discard("22222222-2222-4222-8222-222222222222", id)).rejects.toThrow(
    "WORKFLOW_RECORDER_WORKSPACE_DENIED",
  );

  // Times are rounded to whole milliseconds: 2500.5 becomes 2501 here, and the frame's 10.5 became
  // 11. The digest covers both chunks joined, "ab" and "c".
  const stopped = await recorder.stop(WORKSPACE, id, 2500.5, "password: hunter22");
  expect(stopped).toMatchObject({
    state: "ready",
    durationMs: 2501,
    transcript: "password: [已隐藏]",
    videoSha256: sha256Bytes("abc"),
    frames: [{ sequence: 1, timestampMs: 11, path: "frames/0001.jpg", sha256: sha256Bytes("jpeg"), size: 4 }],
  });
  expect(readFileSync(file(id, "session.json"), "utf8")).toBe(`${JSON.stringify(stopped, null, 2)}\n`);
  expect(readFileSync(file(id, "events.jsonl"), "utf8")).toBe(
    '{"sequence":1,"timestampMs":1,"kind":"capture","text":"Start","frameSequence":1}\n',
  );

  const evidence = await recorder.prepareAnalysis(WORKSPACE, id, true);
  expect(evidence.files.map(({ name }) => name)).toEqual([
    "recording-timeline.md",
    "recording-frame-0001.jpg",
  ]);
  expect((await recorder.prepareAnalysis(WORKSPACE, id, false)).files).toHaveLength(1);
  // Four bytes as before, so the size still matches and only the digest can tell the difference.
  writeFileSync(file(id, "frames/0001.jpg"), "JPEG");
  await expect(recorder.prepareAnalysis(WORKSPACE, id, true)).rejects.toThrow(
    "WORKFLOW_RECORDER_FRAME_HASH_MISMATCH",
  );

  await recorder.beginAnalysis(WORKSPACE, id, "run-1");
  await expect(recorder.discard(WORKSPACE, id)).rejects.toThrow("WORKFLOW_RECORDER_STATE_INVALID");
  // "timeout" is in lower case and doesn't pass as a failure code, so the general code is stored.
  // The state goes back to "ready", which is what lets the second analysis begin.
  expect(await recorder.failAnalysis(WORKSPACE, id, "timeout", "{")).toMatchObject({
    state: "ready",
    failureCode: "WORKFLOW_RECORDER_ANALYSIS_FAILED",
    analysisRawResponse: "{",
  });
  await recorder.beginAnalysis(WORKSPACE, id, "run-2");
  // The failure of the first run must be gone from the record, not merely set to undefined.
  const reviewed = await recorder.saveAnalysis(WORKSPACE, id, analysis, "{}");
  expect(reviewed).not.toHaveProperty("failureCode");
  await recorder.markPublished(WORKSPACE, id, SKILL);
  // A fresh service has nothing in memory, so this proves that the result was stored. "published"
  // is a settled state and is listed unchanged.
  expect(await run().list(WORKSPACE)).toMatchObject([
    { state: "published", analysis, publishedSkillId: SKILL.toLowerCase() },
  ]);

  await recorder.discard(WORKSPACE, id);
  expect(existsSync(file(id, ""))).toBe(false);
});

test("a write that failed halfway neither blocks nor doubles the next one", async () => {
  const { run, root, file } = openRecorder();
  const recorder = run();
  const { id } = await recorder.start(WORKSPACE, task);
  // Each takes a number counted from 0. Chunks use it as it is, frames are counted from 1 and
  // therefore get one more, and events are numbered by the service.
  const writes = [
    (sequence: number) => recorder.appendChunk(WORKSPACE, id, sequence, bytes(`<${sequence}>`)),
    (sequence: number) => recorder.appendFrame(WORKSPACE, id, sequence + 1, 0, bytes(`frame ${sequence}`)),
    (sequence: number) => recorder.appendEvent(WORKSPACE, id, marker(`event ${sequence}`)),
  ];
  for (const write of writes) await write(0);

  // The record can't be replaced for a while: what it should name is written, but doesn't count.
  const [record, away] = [file(id, "session.json"), path.join(root, "away")];
  // A folder with something in it takes the place of session.json, so the data is written but the
  // record that would count it is not. The service goes on from the record it holds in memory,
  // which still has the old counts.
  for (const write of writes) {
    renameSync(record, away);
    mkdirSync(path.join(record, "full"), { recursive: true });
    await expect(write(1)).rejects.toThrow();
    rmdirSync(path.join(record, "full"));
    rmdirSync(record);
    renameSync(away, record);
    // Half-written tails are added to both files that grow, whichever kind of write has just
    // failed. The repeated write has to cut them off before it adds its own data.
    appendFileSync(file(id, "recording.webm"), "half a chunk");
    appendFileSync(file(id, "events.jsonl"), '{"sequence":2,');
    // The same number again is accepted, since the failed attempt was never counted. Had it been,
    // a chunk or frame would be refused as out of sequence.
    await write(1);
  }

  const stopped = await recorder.stop(WORKSPACE, id, 0, "");
  expect(stopped).toMatchObject({ state: "ready", videoSha256: sha256Bytes("<0><1>") });
  const { events, files } = await recorder.prepareAnalysis(WORKSPACE, id, true);
  expect(events.map(({ sequence, text }) => [sequence, text])).toEqual([
    [1, "event 0"],
    [2, "event 1"],
  ]);
  // The timeline and two frames; the repeated frame isn't listed twice.
  expect(files).toHaveLength(3);
  // Nothing may be left over from the failed attempts to replace the record.
  expect(readdirSync(file(id, "")).toSorted()).toEqual([
    "events.jsonl",
    "frames",
    "recording.webm",
    "session.json",
  ]);
});

test("what was recorded when the application died can be analysed", async () => {
  const { run, root, file } = openRecorder();
  const first = run();
  const { id } = await first.start(WORKSPACE, task);
  await first.appendChunk(WORKSPACE, id, 0, bytes("video"));
  await first.appendEvent(WORKSPACE, id, { timestampMs: 2400, kind: "speech", text: "Then I send it" });
  appendFileSync(file(id, "recording.webm"), "half");
  appendFileSync(file(id, "events.jsonl"), '{"sequence":2,"tim');
  // A folder with a valid name but no record in it: it must not keep the list from showing the
  // other recording.
  mkdirSync(path.join(root, crypto.randomUUID()));

  const second = run();
  const interrupted = {
    id,
    state: "failed",
    failureCode: "WORKFLOW_RECORDER_INTERRUPTED",
    durationMs: 2400,
    transcript: "Then I send it",
  };
  // Has to come before the list of the second run. That one rewrites the record as failed, while
  // the first still knows the recording as its own and leaves it alone.
  expect(await first.list(WORKSPACE)).toMatchObject([{ id, state: "recording" }]);
  expect(await second.list(WORKSPACE)).toMatchObject([interrupted]);
  expect(JSON.parse(readFileSync(file(id, "session.json"), "utf8"))).toMatchObject(interrupted);
  expect(readFileSync(file(id, "recording.webm"), "utf8")).toBe("video");
  // Only the complete line is left, as listing has cut the torn one off. A failed recording can be
  // analysed but takes no more chunks.
  expect((await second.prepareAnalysis(WORKSPACE, id, false)).events).toHaveLength(1);
  await expect(second.appendChunk(WORKSPACE, id, 1, bytes("more"))).rejects.toThrow(
    "WORKFLOW_RECORDER_STATE_INVALID",
  );
});

test("a recording whose page is gone is over at once, and an analysis is not", async () => {
  const { run } = openRecorder();
  const recorder = run();
  const analyzed = await recorder.start(WORKSPACE, task);
  await recorder.stop(WORKSPACE, analyzed.id, 0, "");
  await recorder.beginAnalysis(WORKSPACE, analyzed.id, "run");
  const { id } = await recorder.start(WORKSPACE, task);
  await recorder.appendChunk(WORKSPACE, id, 0, bytes("video"));
  // Ends captures only. The first recording was already stopped and is merely held as being
  // analysed, so it stays "analyzing". The other has one chunk and no events, which makes its
  // duration the length of one chunk, 1000 ms.
  recorder.abandonCaptures();
  const listed = await recorder.list(WORKSPACE);
  expect(listed.find((each) => each.id === id)).toMatchObject({ state: "failed", durationMs: 1000 });
  expect(listed.find((each) => each.id === analyzed.id)).toMatchObject({ state: "analyzing" });
});

test("a recording that reached its limits still stops and keeps what it has", async () => {
  const { run, file } = openRecorder();
  const { id } = await run().start(WORKSPACE, task);
  const record = file(id, "session.json");
  const event = JSON.stringify({ sequence: 1, ...marker("x") });
  const frame = { sequence: 1, timestampMs: 0, path: "frames/0001.jpg", sha256: "", size: 52_428_800 };
  // One byte below the video limit, and exactly at the limits for events and for the total size of
  // frames. The record is edited instead of making thousands of calls.
  const full = { chunkCount: 1, videoBytes: 262_143_999, eventCount: 2000, frameCount: 1, frames: [frame] };
  writeFileSync(record, JSON.stringify({ ...JSON.parse(readFileSync(record, "utf8")), ...full }));
  writeFileSync(file(id, "recording.webm"), "");
  // Lengthens the empty file to the size that the record names, without writing that much data.
  truncateSync(file(id, "recording.webm"), full.videoBytes);
  writeFileSync(file(id, "events.jsonl"), `${event}\n`.repeat(2000));

  // A new run, because the first one would go on using the record it has in memory. Nothing is
  // listed here, so the recording isn't settled as interrupted and still takes data.
  const recorder = run();
  await expect(recorder.appendChunk(WORKSPACE, id, 1, bytes("ab"))).rejects.toThrow(
    "WORKFLOW_RECORDER_VIDEO_LIMIT",
  );
  // 262,143,999 + 1 is exactly the limit and fits, where two bytes would have been one too many.
  await recorder.appendChunk(WORKSPACE, id, 1, bytes("a"));
  await expect(recorder.appendFrame(WORKSPACE, id, 2, 0, bytes("a"))).rejects.toThrow(
    "WORKFLOW_RECORDER_FRAME_LIMIT",
  );
  await expect(recorder.appendEvent(WORKSPACE, id, marker("x"))).rejects.toThrow(
    "WORKFLOW_RECORDER_EVENT_LIMIT",
  );
  expect(await recorder.stop(WORKSPACE, id, 0, "")).toMatchObject({
    state: "ready",
    videoBytes: 262_144_000,
    eventCount: 2000,
  });
});

test("another member never sees a recording, but making room counts it", async () => {
  const { run, disk, root } = openRecorder();
  const ann = run("ann");
  const { id } = await ann.start(WORKSPACE, task);
  await ann.stop(WORKSPACE, id, 0, "");

  const bob = run("bob");
  expect(await bob.list(WORKSPACE)).toEqual([]);
  for (const act of [
    () => bob.prepareAnalysis(WORKSPACE, id, true),
    () => bob.updateDetails(WORKSPACE, id, "Mine", "", "", ""),
    () => bob.discard(WORKSPACE, id),
  ]) {
    await expect(act()).rejects.toThrow("WORKFLOW_RECORDER_WORKSPACE_DENIED");
  }
  const kept = await bob.start(WORKSPACE, task);
  // With no room left, the next start removes Ann's stopped recording although Bob can't see it.
  // `kept` stays because Bob's service is still capturing it.
  disk.free = 0n;
  const last = await bob.start(WORKSPACE, task);
  expect(readdirSync(root).toSorted()).toEqual([kept.id, last.id].toSorted());
});

test("a deleted member's recordings go, also the one being made, and those of others stay", async () => {
  const { root, run, file } = openRecorder();
  const owner = (actorId: string) => ({ tenantId: "company", workspaceId: WORKSPACE, actorId });
  // The keys are made the way `forget` makes them; plain names would match no owner.
  const [ann, bob] = ["ann", "bob"].map((actorId) => run(workbenchOwnerKey(owner(actorId))));
  const { id: stopped } = await ann!.start(WORKSPACE, task);
  await ann!.stop(WORKSPACE, stopped, 1000, "said");
  const { id: kept } = await bob!.start(WORKSPACE, task);
  const { id: unnamed } = await bob!.start(WORKSPACE, task);
  // Takes the owner out of the record, so that only the workspace tells whose it may be.
  const { ownerKey: _, ...older } = JSON.parse(readFileSync(file(unnamed, "session.json"), "utf8"));
  writeFileSync(file(unnamed, "session.json"), JSON.stringify(older));
  const { id: current } = await ann!.start(WORKSPACE, task);
  // Not awaited, so that `forget` meets a write under way. Whether that write succeeds is left
  // open; what counts is that it doesn't bring the folder back.
  const writing = ann!.appendChunk(WORKSPACE, current, 0, bytes("film"));

  await ann!.forget({ ...owner("ann"), isLastHere: false });
  await writing.catch(() => undefined);
  await expect(ann!.appendChunk(WORKSPACE, current, 1, bytes("film"))).rejects.toThrow();
  expect(readdirSync(root).toSorted()).toEqual([kept, unnamed].toSorted());
  expect(ann!.isCapturing).toBe(false);
  // Cas has made nothing, but is the last member here, so the recording without an owner goes as
  // well. The one that names Bob stays.
  await run().forget({ ...owner("cas"), isLastHere: true });
  expect(readdirSync(root)).toEqual([kept]);
});

test("what analyses were given goes with the recording or its owner, also when the conversations are gone", async () => {
  const { root, disk, run } = openRecorder();
  const owner = { tenantId: "company", workspaceId: WORKSPACE, actorId: "ann" };
  const chosen = path.join(path.dirname(root), "chosen");
  const copies = path.join(chosen, ".corvane-agentic", "attachments");
  const recorder = run(workbenchOwnerKey(owner), {
    async copiesFor(_, sessionId) {
      const folder = path.join(copies, sessionId);
      mkdirSync(folder, { recursive: true });
      writeFileSync(path.join(folder, "recording-frame-0001.jpg"), "film");
      // A record that was tampered with must lead nowhere else.
      return [folder, chosen];
    },
  });
  // Two failed analyses for each recording, each with its own folder of copies. The record has to
  // remember both, not just the latest.
  const analyse = async () => {
    const { id } = await recorder.start(WORKSPACE, task);
    await recorder.stop(WORKSPACE, id, 1000, "");
    for (let attempt = 0; attempt < 2; attempt++) {
      await recorder.beginAnalysis(WORKSPACE, id, randomUUID());
      await recorder.failAnalysis(WORKSPACE, id, "TIMEOUT");
    }
    return id;
  };
  const discarded = await analyse();
  await analyse();
  // Two recordings with two analyses each. Discarding one must take exactly its two folders, and
  // reading `copies` afterwards also shows that `chosen`, which the records name too, wasn't
  // removed.
  expect(readdirSync(copies)).toHaveLength(4);
  await recorder.discard(WORKSPACE, discarded);
  expect(readdirSync(copies)).toHaveLength(2);
  await recorder.forget({ ...owner, isLastHere: true });
  expect(readdirSync(copies)).toEqual([]);

  // The third way for copies to go: making room for a new recording. The analyses have ended, so
  // nothing protects this recording any more.
  await analyse();
  disk.free = 0n;
  await recorder.start(WORKSPACE, task);
  expect(readdirSync(copies)).toEqual([]);
});
