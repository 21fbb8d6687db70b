/*
 * Implements the bundle operations and keeps heavy work off the host's event loop. Apart from
 * archives, which go to a thread at once, input up to 1 MiB is handled in place and the rest is
 * turned into blobs for a new worker, whose first message is the result. The two ways differ in
 * shape: prepared files come back from the thread as a blob of JSON, and a parsed response with
 * its contents decoded.
 */
import { once } from "node:events";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { isZipName, type SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { prepareOwnedSkillUpload } from "../../main/agents/skills/uploadFiles.ts";
import { blobInParts } from "../../main/files/blobInParts.ts";
import { prepareDesktopSkillUpload } from "../../main/skills/bundles/prepare.ts";
import type { SkillBundles } from "../../main/skills/ports.ts";
import type { BundleJob, SharedFile } from "./skillBundle.thread.ts";

/**
 * The extension follows this module's own, so a .ts source starts a .ts thread and a .js build a
 * .js one.
 */
const THREAD = new URL(
  `./skillBundle.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);
/** Below this, starting a thread takes longer than the work. */
const SMALL_LENGTH = 1024 * 1024;

/** An archive never is: a few kilobytes may inflate to the limit. */
const isSmall = (files: readonly (SkillFileInput & { readonly name?: string })[]) =>
  !files.some(({ path: filePath, name = "" }) => isZipName(filePath.trim()) || isZipName(name)) &&
  files.reduce((sum, { content }) => sum + content.length, 0) <= SMALL_LENGTH;

/**
 * Copies one file after the other and yields after each, so that other events get their turn
 * between them.
 */
async function share<File extends { readonly content: string | Uint8Array }>(
  files: readonly File[],
): Promise<SharedFile<File>[]> {
  const shared = [];
  for (const file of files) {
    shared.push({ ...file, content: await blobInParts(file.content) });
    await nextTurn();
  }
  return shared;
}

/** Preparing takes several times the bundle's size, so the thread ends with its job. */
async function inThread<Result>(job: BundleJob): Promise<Result> {
  // An error event makes once reject, so what the worker throws reaches the caller.
  const [result] = await once(new Worker(THREAD, { workerData: job }), "message");
  return result as Result;
}

export const skillBundles: SkillBundles = {
  fromUpload: async (files) =>
    isSmall(files)
      ? prepareDesktopSkillUpload(files)
      : inThread({ kind: "upload", files: await share(files) }),
  fromArchive: async (archive, fallbackName) =>
    inThread({ kind: "archive", archive: await blobInParts(archive), fallbackName }),
  fromOwnedUpload: async (files) =>
    isSmall(files)
      ? { files: prepareOwnedSkillUpload(files) }
      : inThread({ kind: "owned", files: await share(files) }),
  parseJson: async (body) =>
    body.size <= SMALL_LENGTH ? JSON.parse(await body.text()) : inThread({ kind: "response", body }),
  // Files are only packed here, so their length alone decides: two of 600,000 make 1,200,000,
  // above 1,048,576, and go to the thread.
  toArchive: async (files) =>
    files.reduce((sum, { content }) => sum + content.length, 0) <= SMALL_LENGTH
      ? new Blob([await writeZip(files)])
      : inThread({ kind: "export", files: await share(files) }),
};
