/*
 * Runs as a worker thread that decodes the package file named by `workerData`, packs all contents
 * into one buffer and posts it with a list of byte ranges. A content without a path goes by its
 * hash.
 */
import { isUtf8 } from "node:buffer";
import { readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { desensitizationArtifactMediaType } from "@corvane/client-sdk/desensitization/files.ts";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import { parseDevelopmentInputScanContents } from "@corvane/client-sdk/quickCreate/developmentPackage.ts";

/** An empty file has nothing to find, and redaction refuses it. */
const contents = parseDevelopmentInputScanContents(readFileSync(workerData as string)).filter(
  ({ bytes }) => bytes.length > 0,
);
/** One buffer moves to the host at no cost; thousands of small ones don't. */
const joined = new Uint8Array(contents.reduce((sum, { bytes }) => sum + bytes.length, 0));
let end = 0;
/**
 * `end` carries over from file to file: contents of 3 and 5 bytes get the ranges 0 to 3 and 3 to
 * 8.
 */
const files = contents.map(({ paths, sha256, bytes }) => {
  const name = paths[0] ?? sha256;
  const known = desensitizationArtifactMediaType(name);
  const isText = known === undefined && isUtf8(bytes) && !bytes.includes(0);
  const start = end;
  joined.set(bytes, start);
  end += bytes.length;
  return {
    fileName: isText ? `${name}.txt` : name,
    mediaType: known ?? (isText ? "text/plain" : UNKNOWN_MEDIA_TYPE),
    start,
    end,
  };
});
const decoded = { joined, files };

export type DecodedPackage = typeof decoded;

// The transfer list moves the buffer instead of copying it, so `joined` can't be used in this
// thread afterwards.
parentPort?.postMessage(decoded, [joined.buffer]);
