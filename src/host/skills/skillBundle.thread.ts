/*
 * Does one bundle job, given as worker data, and posts one message with its result. A response is
 * parsed and its contents decoded, an export is packed into a ZIP, and the remaining kinds are
 * prepared and return their files as a blob of JSON. If a step throws, no message is posted and
 * the worker reports an error instead.
 */
import { hash } from "node:crypto";
import { parentPort, workerData } from "node:worker_threads";
import type { SkillFileInput, SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { writeZip, type ZipFile } from "@corvane/client-sdk/zip/writer.ts";
import { prepareOwnedSkillUpload } from "../../main/agents/skills/uploadFiles.ts";
import { blobInParts } from "../../main/files/blobInParts.ts";
import { prepareDesktopSkillUpload, prepareSkillArchive } from "../../main/skills/bundles/prepare.ts";

/** Contents come and go as blobs: the host would have to copy a string in one go. */
export type SharedFile<File> = Omit<File, "content"> & { readonly content: Blob };

type ImportJob =
  | { readonly kind: "upload"; readonly files: readonly SharedFile<SkillUploadFile>[] }
  | { readonly kind: "owned"; readonly files: readonly SharedFile<SkillFileInput>[] }
  | { readonly kind: "archive"; readonly archive: Blob; readonly fallbackName: string };

export type BundleJob =
  | ImportJob
  | { readonly kind: "response"; readonly body: Blob }
  | { readonly kind: "export"; readonly files: readonly SharedFile<ZipFile>[] };

/**
 * The preparing functions take text, so each blob is read back into a string.
 */
const read = <File extends { readonly content: Blob }>(files: readonly File[]) =>
  Promise.all(
    files.map(async (file) => ({
      ...file,
      content: Buffer.from(await file.content.arrayBuffer()).toString(),
    })),
  );

async function prepare(job: ImportJob) {
  if (job.kind === "archive") return prepareSkillArchive(await job.archive.bytes(), job.fallbackName);
  return job.kind === "upload"
    ? prepareDesktopSkillUpload(await read(job.files))
    : { files: prepareOwnedSkillUpload(await read(job.files)) };
}

/** Replaces contents by their bytes and returns the buffers. What is malformed is left to the host's checks. */
function decodeContents(response: unknown): ArrayBuffer[] {
  // Takes a bare list as well as a record with files; anything else counts as an empty list.
  const files = isRecord(response) ? response["files"] : response;
  return (Array.isArray(files) ? files : []).filter(isRecord).flatMap((file) => {
    const { content } = file;
    if (!isString(content)) return [];
    // A copy, because a small Buffer shares its memory and can't be transferred.
    const bytes = new Uint8Array(Buffer.from(content, "base64"));
    // Buffer tolerates bad base64, so encoding again must give the same string. "dGV4dA==" passes;
    // "dGV4dA" yields the same bytes but comes back with padding, so its record stays untouched.
    if (bytes.toBase64() !== content) return [];
    // Changes the record inside the response; the emptied string needn't be copied to the host.
    Object.assign(file, { content: "", decoded: { bytes, sha256: hash("sha256", bytes) } });
    return [bytes.buffer];
  });
}

const job = workerData as BundleJob;
if (job.kind === "response") {
  const response: unknown = JSON.parse(await job.body.text());
  // The decoding runs while the arguments are evaluated, so the response is already changed when
  // it is posted. The listed buffers are moved, not copied.
  parentPort?.postMessage(response, decodeContents(response));
} else if (job.kind === "export") {
  const files = job.files.map(async ({ name, content }) => ({ name, content: await content.bytes() }));
  parentPort?.postMessage(await blobInParts(await writeZip(await Promise.all(files))), []);
} else {
  const bundle = await prepare(job);
  // Only the files become a blob; the bundle's other fields are cloned with the message.
  const files = await blobInParts(Buffer.from(JSON.stringify(bundle.files)));
  parentPort?.postMessage({ ...bundle, files }, []);
}
