/** Pinned downloads. No package manager and no install script ever runs. */
import { chmod, mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { fail, INSTALL_FAILED, INSTALL_INTEGRITY } from "./codes.ts";
import type { ManagedInstallTask } from "./installTask.ts";
import type { ManagedOptions } from "./options.ts";
import { packageUrl } from "./release.ts";
import { hasDigest } from "./state.ts";

/**
 * The clock starts before the request and, with a fetch that honours its signal, covers reading
 * the body as well.
 */
const DOWNLOAD_TIMEOUT_MS = 120_000;

interface PinnedDownload {
  readonly url: string;
  readonly sha256: string;
  readonly maxBytes: number;
  /**
   * Left out, any redirect makes the request fail.
   */
  readonly redirect?: "follow";
}

export const makeDirectory = (directory: string) => mkdir(directory, { recursive: true, mode: 0o700 });

export const executableName = ({ platformKey }: ManagedOptions, name: string): string =>
  platformKey.startsWith("win32-") ? `${name}.exe` : name;

/** The file exists only once its digest has been checked. */
export async function download(
  { fetchImpl }: ManagedOptions,
  task: ManagedInstallTask,
  { url, sha256, maxBytes, redirect }: PinnedDownload,
  file: string,
): Promise<void> {
  // Whichever comes first ends the transfer: the task's own cancellation or the time limit.
  const signal = AbortSignal.any([task.signal, AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS)]);
  const { ok, body } = await fetchImpl(url, { redirect: redirect ?? "error", signal });
  if (!ok || !body) {
    // An unread body would keep its connection busy, so it is given up before failing.
    await body?.cancel();
    fail(INSTALL_FAILED);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body as AsyncIterable<Uint8Array>) {
    // Counted before the chunk is kept, so no more than maxBytes is ever collected, whatever
    // length the server announces. A body of exactly maxBytes still passes.
    size += chunk.length;
    if (size > maxBytes) fail(INSTALL_INTEGRITY);
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  if (sha256Bytes(bytes) !== sha256) fail(INSTALL_INTEGRITY);
  await writeFile(file, bytes, { mode: 0o600 });
}

/**
 * An absolute path, so that PATH has no say in which tar runs.
 */
const tarProgram = (): string =>
  process.platform === "win32"
    ? path.join(process.env["SystemRoot"] ?? "C:\\Windows", "System32", "tar.exe")
    : "/usr/bin/tar";

/**
 * The output ends with a newline, so "a\nb\n" splits into "a", "b" and an empty string, which the
 * filter drops.
 */
export const listArchive = async (task: ManagedInstallTask, archive: string): Promise<string[]> =>
  (await task.run(tarProgram(), ["-tf", archive], { timeoutMs: 15_000 })).split(/\r?\n/).filter(Boolean);

/**
 * Without entries, tar unpacks the whole archive. The directory is made first because -C needs it
 * to exist.
 */
export async function extractArchive(
  task: ManagedInstallTask,
  archive: string,
  directory: string,
  entries: readonly string[] = [],
): Promise<void> {
  await makeDirectory(directory);
  await task.run(tarProgram(), ["-xf", archive, "-C", directory, ...entries]);
}

/**
 * Needs the task's directory to exist. The caller must bind the result with `await using`, which
 * removes the directory on success and failure alike.
 */
export const stagingDirectory = ({ files }: ManagedInstallTask) =>
  mkdtempDisposable(path.join(files.directory, "staging-"));

interface RegistryPackage {
  readonly registry: string;
  readonly vendor: "wecom" | "zsxq";
  readonly version: string;
  /**
   * Two SHA-256 digests: one of the download as a whole, one of the executable inside it.
   */
  readonly asset: { readonly archive: string; readonly binary: string };
  readonly maxBytes: number;
  /** All that the package may hold beside its executable. */
  readonly otherFiles: readonly string[];
}

/** Downloads nothing while the installed executable is intact. */
export async function installRegistryPackage(
  options: ManagedOptions,
  task: ManagedInstallTask,
  { registry, vendor, version, asset, maxBytes, otherFiles }: RegistryPackage,
) {
  // Each version has a directory of its own, so installing one doesn't overwrite the files of
  // another.
  const target = path.join(task.files.directory, `v${version}`);
  const program = `package/bin/${executableName(options, `${vendor}-cli`)}`;
  const installed = { executable: path.join(target, program), sha256: asset.binary };
  if (await hasDigest(installed.executable, asset.binary)) return installed;

  await using staging = await stagingDirectory(task);
  const archive = path.join(staging.path, "cli.tgz");
  const url = packageUrl(registry, vendor, options.platformKey, version);
  await download(options, task, { url, sha256: asset.archive, maxBytes }, archive);
  // The executable must stay last, since the final loop moves the entries in this order.
  const entries = [...otherFiles.map((name) => `package/${name}`), program];
  const listed = await listArchive(task, archive);
  // Checked before anything is unpacked. Both lists are sorted, so order doesn't matter, but an
  // extra, missing or duplicate entry fails, as does a separate entry for a directory such as
  // "package/bin/".
  if (listed.toSorted().join("\n") !== entries.toSorted().join("\n")) fail(INSTALL_INTEGRITY);
  await extractArchive(task, archive, staging.path);
  // The same digest decides on the next call whether the installed file is intact, so a mismatch
  // here would mean downloading again each time.
  if (!(await hasDigest(path.join(staging.path, program), asset.binary))) fail(INSTALL_INTEGRITY);
  // The executable moves last and ready to run: once it is there, the install counts as whole.
  await chmod(path.join(staging.path, program), 0o700);
  await makeDirectory(path.dirname(installed.executable));
  for (const entry of entries) await moveWhenFree(path.join(staging.path, entry), path.join(target, entry));
  return installed;
}
