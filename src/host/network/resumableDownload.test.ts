/*
 * Runs downloads against a local server whose answers are scripted one by one, and checks what is
 * left on disk after each. A partial file is written beforehand or left by a failed attempt, and a
 * new download then picks it up through the same path and its JSON record. The recorded request
 * headers show whether it continued, started again or asked for nothing.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { sha256Bytes } from "../files/digests.ts";
import { serve } from "../testing/httpServer.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { ResumableDownload, type DownloadFault, type DownloadOptions } from "./resumableDownload.ts";

const content = Buffer.from("0123456789");
const codes = {
  response: "RESPONSE",
  range: "RANGE",
  length: "LENGTH",
  tooLarge: "TOO_LARGE",
  incomplete: "INCOMPLETE",
  digest: "DIGEST",
} satisfies Record<DownloadFault, string>;

type Answer = (response: ServerResponse, start: number) => unknown;

/**
 * Answers 206 with the remaining bytes when a start is asked for, else 200 with everything. From 4
 * it sends `456789` as `bytes 4-9/10`.
 */
const rest: Answer = (response, start) => {
  const headers = start > 0 && { "Content-Range": `bytes ${start}-9/10` };
  response.writeHead(start > 0 ? 206 : 200, { ETag: '"a"', ...headers }).end(content.subarray(start));
};
/**
 * Ignores the range, so the download must drop its count and overwrite what it has.
 */
const whole: Answer = (response) => response.end(content);

/** Answers one request after the other, and the last answer stays. */
async function prepare(answers: Answer[], left: string, options: Partial<DownloadOptions> = {}) {
  const requests: IncomingMessage["headers"][] = [];
  const url = await serve((request, response) => {
    requests.push(request.headers);
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    // `bytes=4-` gives 4; without a Range header the start is 0.
    answer?.(response, Number(/\d+/.exec(request.headers.range ?? "0")?.[0]));
  });
  const folder = await temporaryFolder();
  const file = path.join(folder, "archive.part");
  if (left) await writeFile(file, left);
  // A new instance for each attempt, since a finished run has aborted its own controller. What
  // carries over is on disk.
  const download = (more?: Partial<DownloadOptions>) =>
    new ResumableDownload({
      url,
      file,
      sha256: sha256Bytes(content),
      size: 10,
      maxBytes: 20,
      codes,
      fetchImpl: fetch,
      ...options,
      ...more,
    });
  return { download, requests, folder, read: () => readFile(file, "utf8").catch(() => "") };
}

test("goes on after a cut connection, if the server still has the same file", async () => {
  let connection: ServerResponse | undefined;
  // Announces ten bytes but sends four. The progress callback cuts the connection once those four
  // are written, so the partial file is certain.
  const cut: Answer = (response) => {
    connection = response.writeHead(200, { "Content-Length": 10, ETag: '"a"' });
    response.write("0123");
  };
  const { download, requests, read } = await prepare([cut, rest], "", { usesEntityTag: true });
  const onProgress = ({ bytes }: ResumableDownload) => {
    if (bytes === 4) connection?.destroy();
  };
  await expect(download({ onProgress }).run()).rejects.toThrow();
  expect(await read()).toBe("0123");

  const seen: number[] = [];
  await download({ onProgress: ({ bytes }) => seen.push(bytes) }).run();
  expect(await read()).toBe("0123456789");
  expect(requests[1]).toMatchObject({ range: "bytes=4-", "if-range": '"a"' });
  // Progress is told before each read and once before verifying: 4 at the start, 10 before the
  // read that finds the end, 10 for the digest.
  expect(seen).toEqual([4, 10, 10]);
});

// A complete file is verified without a request. A damaged one fails that check and is removed,
// and one longer than the expected size is removed before any check.
test.each<[string, string, Answer, number]>([
  ["takes the whole file from a server that ignores the range", "0123", whole, 1],
  ["asks for nothing when all is there", "0123456789", whole, 0],
  ["replaces a damaged file", "01234x6789", rest, 1],
  ["replaces one that is too long", "0123456789abc", rest, 1],
])("%s", async (_, left, answer, count) => {
  const { download, requests, read } = await prepare([answer], left);
  await download().run();
  expect(await read()).toBe("0123456789");
  expect(requests).toHaveLength(count);
});

// Faults found in the headers leave the file untouched, as it is opened after they pass. Later
// ones have already replaced `0123`. For `tooLarge`, `01` remains if it arrived as a chunk of its
// own, and nothing if both writes came together. A wrong digest removes the file in any case.
test.each<[keyof typeof codes, Answer, RegExp]>([
  ["response", (response) => response.writeHead(404).end("?"), /^0123$/],
  ["response", (response) => response.writeHead(200, { "Content-Encoding": "br" }).end("?"), /^0123$/],
  [
    "range",
    (response) => response.writeHead(206, { "Content-Range": "bytes 3-9/10" }).end("3456789"),
    /^0123$/,
  ],
  ["length", (response) => response.writeHead(200, { "Content-Length": 9 }).end("012345678"), /^0123$/],
  ["tooLarge", (response) => void (response.write("01"), response.end("23456789abc")), /^(01)?$/],
  ["incomplete", (response) => void (response.write("01"), response.end("2")), /^012$/],
  ["digest", (response) => response.end("abcdefghij"), /^$/],
])("%s: fails, and keeps what may still be of use", async (fault, answer, kept) => {
  const { download, read } = await prepare([answer], "0123");
  await expect(download().run()).rejects.toThrow(codes[fault]);
  expect(await read()).toMatch(kept);
  // With the fault listed in `discardAfter`, the same failure also removes what the first attempt
  // kept.
  await expect(download({ discardAfter: [fault] }).run()).rejects.toThrow(codes[fault]);
  expect(await read()).toBe("");
});

test("gives up on a silent server, and goes on later", async () => {
  const silent: Answer = (response) => void response.writeHead(200, { "Content-Length": 10 }).write("0123");
  const { download, read } = await prepare([silent, rest], "");
  const first = download({ idleTimeoutMs: 300 });
  await expect(first.run()).rejects.toThrow();
  // The idle limit applies to each wait, so it strikes at the read after the first four bytes,
  // which stay on disk for the next attempt.
  expect(first).toMatchObject({ isIdle: true, stage: "read", bytes: 4, total: 10, status: 200 });
  await download().run();
  expect(await read()).toBe("0123456789");
});

test("continues only bytes of the same identity, and starts again where the server has fewer", async () => {
  const refuse: Answer = (response) => response.writeHead(416).end();
  // Without a given size, the total comes from the record. Listing `range` lets a 416 discard the
  // bytes and ask once more from the start.
  const options: Partial<DownloadOptions> = { size: undefined, discardAfter: ["range"] };
  const { download, requests, read, folder } = await prepare([refuse, rest], "0123", options);
  const record = path.join(folder, "archive.part.json");
  await writeFile(record, '{"identity":"a","total":10}');
  await download({ identity: "a" }).run();
  await writeFile(path.join(folder, "archive.part"), "0123");
  await download({ identity: "b" }).run();
  // The first run asks twice, with a range and then without. The second finds identity `a` in the
  // record, not `b`, and so drops the bytes before asking.
  expect(requests.map(({ range }) => range)).toEqual(["bytes=4-", undefined, undefined]);
  expect(await read()).toBe("0123456789");
  // With no size given and none announced, the total is undefined, and `JSON.stringify` leaves it
  // out.
  expect(await readFile(record, "utf8")).toBe('{"identity":"b"}');
  expect(await readdir(folder)).toHaveLength(2);
});
