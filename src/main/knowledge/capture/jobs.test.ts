/*
 * Drives `KnowledgeCapture` through its `request` method with a fake capture and a fake control
 * plane. `openCapture` builds the service for one test and returns helpers that start a job and
 * read its status. A started job goes on in the background, so the tests poll its status until the
 * state they expect has come. Timers and the clock are faked, which lets them step over timeouts
 * and lifetimes at once.
 */
import { createHash } from "node:crypto";
import {
  captureResources as resources,
  type CaptureJobStatus,
} from "@corvane/client-sdk/knowledge/capture.ts";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { KnowledgeCapture } from "./jobs.ts";
import type { Capture, CaptureOutput, CaptureScope } from "./ports.ts";

/**
 * Has exactly the 43 characters that a source token needs; with any other length a finished
 * capture would end as `sourceUnavailable`.
 */
const TOKEN = "t".repeat(43);
const scope: CaptureScope = { base: "/v1/a", actorId: "ann", sessionId: "login" };
const start = { url: "https://example.com/", libraryId: "library", maintenance: false, folderId: "f" };

/**
 * The digest is taken from the bytes that are passed in, so an output is consistent until a test
 * swaps its bytes afterwards.
 */
const outputOf = (filename = "Page.docx", bytes = Buffer.from("PK\u0003\u0004...")): CaptureOutput => ({
  filename,
  bytes,
  metadata: {
    title: "Page",
    finalUrl: start.url,
    extractorVersion: "1",
    capturedAt: "",
    contentDigest: createHash("sha256").update(bytes).digest("hex"),
  },
  result: { title: "Page", finalUrl: start.url, renderMode: "HTTP", quality: "ACCEPT", warnings: [] },
});

function openCapture(capture: Capture) {
  // Gives the same answer to the check before the capture and to the authorisation after it; only
  // the second answer is read for its token.
  const remote = vi.fn(async (_resource: string, _body: unknown): Promise<unknown> => ({
    sourceToken: TOKEN,
  }));
  // A holder instead of a plain value: `current` reads it at each call, so a test can change the
  // account while a job runs.
  const signedIn = { scope };
  const jobs = new KnowledgeCapture(undefined, capture);
  onTestFinished(() => jobs.close());
  // `from` is the scope that the request claims, while `signedIn.scope` is what the host finds
  // when it asks again. The two can differ on purpose.
  const ask = (resource: string, body?: unknown, from = scope) =>
    jobs.request(resource, body, from, remote, async () => signedIn.scope);
  const begin = async () => ((await ask(resources.start, start)) as CaptureJobStatus).id;
  const statusOf = async (id: string) => (await ask(resources.job(id))) as CaptureJobStatus;
  return { ask, begin, statusOf, remote, signedIn };
}

/**
 * Never resolves. It rejects with the abort's reason, so a job stays `RUNNING` until something
 * aborts it.
 */
const untilAborted: Capture = (_url, signal) =>
  new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));

test("a page becomes a document with an upload token, until its job expires", async () => {
  const output = outputOf();
  const { ask, begin, statusOf, remote } = openCapture(async (_url, _signal, progress) => {
    progress("FETCHING");
    progress("https://internal.example/");
    return output;
  });
  const id = await begin();
  await vi.waitUntil(async () => (await statusOf(id)).state === "READY");
  // The version is 1 at the start, 2 after the one accepted stage and 3 at `READY`. The address
  // that was reported as a stage has changed nothing.
  expect(await statusOf(id)).toMatchObject({ stage: "READY", version: 3, result: output.result });
  expect(remote.mock.calls.map(([, body]) => body)).toEqual([
    { ...start, checkOnly: true },
    { ...start, metadata: output.metadata },
  ]);
  // Preparing doesn't use the result up: the bytes can still be fetched after it.
  expect(await ask(resources.prepare(id))).toEqual({ filename: "Page.docx", sourceToken: TOKEN });
  expect(await ask(resources.artifact(id))).toEqual(output.bytes);

  // Neither another workspace nor another login sees it, and the latter ends it.
  await expect(ask(resources.job(id), undefined, { ...scope, base: "/v1/b" })).rejects.toThrow(
    "previewExpired",
  );
  // The request from the other workspace had the same actor and login, so the sweep left the job
  // alone.
  expect(await statusOf(id)).toMatchObject({ id });
  // Equals the lifetime of a job, which counts as over at the very millisecond of its expiry.
  vi.advanceTimersByTime(900_000);
  await expect(statusOf(id)).rejects.toThrow("previewExpired");
});

test("another login ends the captures of the one before", async () => {
  const { ask, begin, statusOf } = openCapture(untilAborted);
  const id = await begin();
  // The status of the component concerns no job, yet each request sweeps first, and that ends the
  // job of the earlier login.
  await ask(resources.status, undefined, { ...scope, sessionId: "later" });
  await expect(statusOf(id)).rejects.toThrow("previewExpired");
});

test("a capture ends at once when it is cancelled, and fails when it takes too long", async () => {
  const { ask, begin, statusOf } = openCapture(untilAborted);
  const cancelled = await begin();
  expect(await ask(resources.cancel(cancelled))).toMatchObject({ state: "CANCELLED" });
  // The cancel request sets the state itself. The error code follows only when the run has seen
  // the abort, hence the wait.
  await vi.waitUntil(async () => (await statusOf(cancelled)).errorCode === "sourceCancelled");
  const slow = await begin();
  // The run sets its timer before `start` answers, so exactly 120,000 ms reach it, well short of
  // the job's own expiry.
  vi.advanceTimersByTime(120_000);
  await vi.waitUntil(async () => (await statusOf(slow)).state !== "RUNNING");
  expect(await statusOf(slow)).toMatchObject({ state: "FAILED", errorCode: "sourceTimeout" });
});

// The long name has 156 + 5 = 161 characters, one more than allowed. "Another document" keeps a
// valid signature but no longer fits its digest. The message with an address contains spaces and
// so isn't a code, whereas `robotsDenied` is passed on as it stands.
test.each([
  ["a name with a folder", outputOf("a/b.docx"), "sourceComponentInvalid"],
  ["a name that is too long", outputOf(`${"a".repeat(156)}.docx`), "sourceComponentInvalid"],
  ["no archive", outputOf("a.docx", Buffer.from("text")), "sourceComponentInvalid"],
  [
    "another document",
    { ...outputOf(), bytes: outputOf("", Buffer.from("PK\u0003\u0004x")).bytes },
    "sourceComponentInvalid",
  ],
  ["a failure with an address", new Error("connect ECONNREFUSED 10.0.0.1:80"), "sourceUnavailable"],
  ["a refusal", new Error("robotsDenied"), "robotsDenied"],
])("%s fails the job", async (_case, outcome, errorCode) => {
  const { begin, statusOf } = openCapture(async () => {
    if (outcome instanceof Error) throw outcome;
    return outcome;
  });
  const id = await begin();
  await vi.waitUntil(async () => (await statusOf(id)).state !== "RUNNING");
  expect(await statusOf(id)).toMatchObject({ state: "FAILED", errorCode });
});

test("nothing is captured for an account that has signed out, or is authorised for it", async () => {
  const other = { ...scope, actorId: "bob" };
  // Switches the account in the middle of the capture, so the job begins properly and is refused
  // only when its result is to be authorised.
  const capture = vi.fn(async () => {
    signedIn.scope = other;
    return outputOf();
  });
  const { ask, begin, statusOf, signedIn } = openCapture(capture);
  await expect(ask(resources.start, { ...start, maintenance: "no" })).rejects.toThrow("invalidInput");
  // The request still claims the first account, so the comparison fails before a job exists.
  signedIn.scope = other;
  await expect(begin()).rejects.toThrow("accessDenied");
  expect(capture).not.toHaveBeenCalled();
  signedIn.scope = scope;
  const id = await begin();
  await vi.waitUntil(async () => (await statusOf(id)).state === "FAILED");
  expect(await statusOf(id)).toMatchObject({ errorCode: "accessDenied" });
});
