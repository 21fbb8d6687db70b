/*
 * Fetches one component archive into the downloads folder of a home, and finds or removes such
 * archives later. The item's digest names the file, so downloading, reuse and removal agree on the
 * path without keeping any record of it. A download checks the address against the policy and
 * leaves transfer, size and digest to ResumableDownload, while reuse compares size and digest
 * itself.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { sha256 } from "../../files/digests.ts";
import { ResumableDownload } from "../../network/resumableDownload.ts";
import { requireDesensitizationDownloadUrl, type DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import type { ComponentDownload } from "./records.ts";
import { statusIfPresent } from "./storage.ts";

const DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const SIZE_INVALID = "DESENSITIZATION_DOWNLOAD_SIZE_INVALID";

/** Archives are named by their digest, so each download goes on with what an earlier one left. */
export const archivePath = (home: string, item: ComponentDownload): string =>
  path.join(home, "downloads", `${item.sha256}.part`);

/** Gives the archive's path once it is complete and verified. */
export async function downloadComponent(
  home: string,
  item: ComponentDownload,
  signal: AbortSignal,
  progress: (bytes: number) => void = () => undefined,
  policy: DesensitizationDownloadPolicy = {},
): Promise<string> {
  // Comes before any request; even the default empty policy demands HTTPS.
  requireDesensitizationDownloadUrl(item.url, policy);
  const file = archivePath(home, item);
  // The item's byte count is both the expected size and the upper limit, and every kind of size
  // failure shares one code.
  const download = new ResumableDownload({
    url: item.url,
    file,
    sha256: item.sha256,
    size: item.bytes,
    maxBytes: item.bytes,
    codes: {
      response: "DESENSITIZATION_DOWNLOAD_FAILED",
      range: SIZE_INVALID,
      length: SIZE_INVALID,
      tooLarge: SIZE_INVALID,
      incomplete: SIZE_INVALID,
      digest: "DESENSITIZATION_CHECKSUM_INVALID",
    },
    usesEntityTag: true,
    signal,
    timeoutMs: DOWNLOAD_TIMEOUT_MS,
    onProgress: ({ bytes }) => progress(bytes),
  });
  await download.run();
  return file;
}

export async function removeArchive(home: string, item: ComponentDownload): Promise<void> {
  await rm(archivePath(home, item), { force: true });
  // The .json beside the archive goes with it. With force, a missing file is no error, so removal
  // can be repeated.
  await rm(`${archivePath(home, item)}.json`, { force: true });
}

/** A complete archive that is on disk already, which may lie in the legacy home. */
export async function reuseArchive(
  homes: readonly (string | undefined)[],
  item: ComponentDownload,
  signal?: AbortSignal,
): Promise<string | undefined> {
  for (const home of homes) {
    const file = home === undefined ? undefined : archivePath(home, item);
    const status = file && (await statusIfPresent(file));
    // Comparing sizes first passes over a partial archive without hashing it.
    if (!file || !status || !status.isFile() || status.size !== item.bytes) continue;
    // A wrong digest isn't a failure here: the next home is tried.
    if ((await sha256(file, signal)) === item.sha256) return file;
  }
  return undefined;
}
