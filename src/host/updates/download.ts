/*
 * Brings an update's installer to its final name and turns any failure into one reason code. An
 * installer that is already there and matches the manifest is used as it is. Otherwise the bytes
 * go to a .part file, which is moved to the final name only after the download has ended without
 * an error. A failure is first described to onFailure and then thrown with the reason as its
 * message, the original failure being its cause.
 */
import { lstat, rm } from "node:fs/promises";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { UpdateManifest } from "../../main/updates/manifest.ts";
import { updateErrorCode } from "../../shared/updates/errors.ts";
import { sha256, sha256Bytes } from "../files/digests.ts";
import { ResumableDownload } from "../network/resumableDownload.ts";

/** 2 GiB. */
const MAX_UPDATE_BYTES = 2_147_483_648;
const DOWNLOAD_IDLE_TIMEOUT_MS = 120_000;

const PROXY_UNREACHABLE = "ERR_PROXY_CONNECTION_FAILED";

const stages = {
  prepare: "prepare-file",
  request: "request",
  response: "response",
  read: "read-body",
  write: "write-file",
  verify: "verify-file",
} as const;

/** Says what went wrong without an address, a path or a message. */
export interface UpdateDownloadFailure {
  readonly stage: (typeof stages)[keyof typeof stages] | "finalize-file";
  readonly reason: string;
  readonly errorName: string;
  readonly causeCode?: string;
  readonly downloadedBytes: number;
  readonly totalBytes?: number;
  readonly elapsedMs: number;
  readonly timedOut: boolean;
  readonly status?: number;
}

export interface UpdateDownloadOptions {
  readonly onProgress: (percentage: number) => void;
  readonly onFailure?: (failure: UpdateDownloadFailure) => void;
  readonly idleTimeoutMs?: number;
}

/** The first standard code among the failure and its causes; an unreachable proxy explains all others. */
export function downloadCauseCode(failure: unknown): string | undefined {
  // Each failure in the chain offers its message first and then its code:
  // "net::ERR_CONNECTION_RESET" gives ERR_CONNECTION_RESET. A field that is undefined becomes the
  // text "undefined", which neither pattern matches.
  const codes = failureChain(failure).flatMap((each) => [
    /^net::(ERR_[A-Z0-9_]+)/.exec(String(failureField(each, "message")))?.[1],
    /^[A-Z][A-Z0-9_]*$/.exec(String(failureField(each, "code")))?.[0],
  ]);
  return codes.includes(PROXY_UNREACHABLE) ? PROXY_UNREACHABLE : codes.find((code) => code !== undefined);
}

/** A file that can't be read stays: a virus scanner may hold it only for a moment. */
async function isVerifiedInstaller(file: string, { sha256: digest, size }: UpdateManifest): Promise<boolean> {
  try {
    // Only ENOENT means that there is no file yet. Other errors go to the outer catch, so the file
    // isn't deleted because of them. A symbolic link isn't followed, so it fails the isFile check
    // below.
    const status = await lstat(file).catch((failure: NodeJS.ErrnoException) => {
      if (failure.code === "ENOENT") return undefined;
      throw failure;
    });
    if (!status) return false;
    // These cheap checks come before the digest, which has to read the whole file. Without a size
    // in the manifest, the last one compares the size with itself and passes.
    const isPossible =
      status.isFile() &&
      status.size > 0 &&
      status.size <= MAX_UPDATE_BYTES &&
      (size ?? status.size) === status.size;
    if (isPossible && (await sha256(file)) === digest.toLowerCase()) return true;
    // Reached only when the entry could be examined and is wrong. It may be a folder, hence
    // recursive.
    await rm(file, { recursive: true });
    return false;
  } catch (failure) {
    throw new Error("UPDATE_FILE_INVALID", { cause: failure });
  }
}

/**
 * Brings the manifest's installer to this file, from what an earlier try left beside it, and verifies it.
 * Progress is a whole percentage: 0 while the size is unknown, and 100 only when the installer is in place.
 */
export async function downloadUpdateInstaller(
  manifest: UpdateManifest,
  file: string,
  { onProgress, onFailure, idleTimeoutMs = DOWNLOAD_IDLE_TIMEOUT_MS }: UpdateDownloadOptions,
): Promise<{ readonly file: string; readonly sha256: string }> {
  const digest = manifest.sha256.toLowerCase();
  const { assetUrl, size, version } = manifest;
  let reported: number | undefined;
  function report(percentage: number): void {
    if (percentage === reported) return;
    reported = percentage;
    onProgress(percentage);
  }

  const start = performance.now();
  const partial = `${file}.part`;
  const download = new ResumableDownload({
    url: assetUrl,
    file: partial,
    sha256: digest,
    size,
    maxBytes: MAX_UPDATE_BYTES,
    codes: {
      response: "UPDATE_DOWNLOAD_FAILED",
      range: "UPDATE_DOWNLOAD_INCOMPLETE",
      length: "UPDATE_DOWNLOAD_INCOMPLETE",
      tooLarge: "UPDATE_FILE_TOO_LARGE",
      incomplete: "UPDATE_DOWNLOAD_INCOMPLETE",
      digest: "UPDATE_HASH_MISMATCH",
    },
    discardAfter: ["range", "tooLarge"],
    // A digest, since the address may carry a signature.
    identity: sha256Bytes(JSON.stringify([version, digest, size ?? null, assetUrl])),
    reportsLeftDigest: true,
    idleTimeoutMs,
    // Capped because the move is still to come: 996 of 1000 bytes rounds to 100 but is reported as
    // 99.
    onProgress: ({ bytes, total }) =>
      report(total === undefined ? 0 : Math.min(99, Math.round((100 * bytes) / total))),
  });

  // Tells a failure of the move or of the cleanup after it, which becomes "finalize-file", from
  // one in the stage that the download itself names.
  let isReceived = false;
  try {
    if (!(await isVerifiedInstaller(file, manifest))) {
      await download.run();
      isReceived = true;
      await moveWhenFree(partial, file);
      // If this fails, the call rejects although the installer is in place; the next try finds it
      // verified and downloads nothing.
      await rm(`${partial}.json`, { force: true });
    }
  } catch (failure) {
    // An idle timeout takes precedence over whatever codes the failure carries, since those would
    // only tell how the transfer was ended.
    const causeCode = download.isIdle ? "UPDATE_DOWNLOAD_IDLE_TIMEOUT" : downloadCauseCode(failure);
    const stage = isReceived ? "finalize-file" : stages[download.stage];
    // In another stage the proxy code is still recorded as the cause but doesn't decide the
    // reason.
    const isProxyFailure = causeCode === PROXY_UNREACHABLE && (stage === "request" || stage === "read-body");
    const reason = isProxyFailure
      ? "UPDATE_DOWNLOAD_PROXY_CONNECTION_FAILED"
      : download.isIdle
        ? "UPDATE_DOWNLOAD_FAILED"
        : updateErrorCode(failure, "UPDATE_DOWNLOAD_FAILED");
    // An exception from the callback must not replace the error that is thrown below.
    try {
      onFailure?.({
        stage,
        reason,
        errorName: failure instanceof Error ? failure.name : "Error",
        ...(causeCode === undefined ? {} : { causeCode }),
        downloadedBytes: download.bytes,
        ...(download.total === undefined ? {} : { totalBytes: download.total }),
        elapsedMs: Math.round(performance.now() - start),
        timedOut: download.isIdle,
        ...(download.status === undefined ? {} : { status: download.status }),
      });
    } catch {
      // Only the record is lost.
    }
    throw new Error(reason, { cause: failure });
  }
  // For an installer that was verified without a download, this is the only progress reported.
  report(100);
  return { file, sha256: digest };
}
