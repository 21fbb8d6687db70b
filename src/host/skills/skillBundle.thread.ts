import { parentPort, workerData } from "node:worker_threads";
import type { SkillFileInput, SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import { prepareOwnedSkillUpload } from "../../main/agents/skills/uploadFiles.ts";
import { blobInParts } from "../../main/files/blobInParts.ts";
import { prepareDesktopSkillUpload, prepareSkillArchive } from "../../main/skills/bundles/prepare.ts";

/** Contents come and go as blobs: the host would have to copy a string in one go. */
export type SharedFile<File> = Omit<File, "content"> & { readonly content: Blob };

export type BundleJob =
  | { readonly kind: "upload"; readonly files: readonly SharedFile<SkillUploadFile>[] }
  | { readonly kind: "owned"; readonly files: readonly SharedFile<SkillFileInput>[] }
  | { readonly kind: "archive"; readonly archive: Blob; readonly fallbackName: string };

const read = <File extends { readonly content: Blob }>(files: readonly File[]) =>
  Promise.all(
    files.map(async (file) => ({
      ...file,
      content: Buffer.from(await file.content.arrayBuffer()).toString(),
    })),
  );

async function prepare(job: BundleJob) {
  if (job.kind === "archive") return prepareSkillArchive(await job.archive.bytes(), job.fallbackName);
  return job.kind === "upload"
    ? prepareDesktopSkillUpload(await read(job.files))
    : { files: prepareOwnedSkillUpload(await read(job.files)) };
}

const bundle = await prepare(workerData as BundleJob);
const files = await blobInParts(Buffer.from(JSON.stringify(bundle.files)));
parentPort?.postMessage({ ...bundle, files }, []);
