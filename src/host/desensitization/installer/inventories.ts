/*
 * Compares a component's directory with its inventory, which gives the size, mode and SHA-256 of
 * each file by relative path. directoryProblem names the first difference, and verifyDirectory and
 * requireVerified turn that answer into a boolean or an error. Copies are made from the same list
 * and can be verified against it afterwards. The list itself comes from getInventory, which takes
 * it from a cache or the network and accepts only bytes whose digest is the component's id.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { chmod, copyFile, lstat, mkdir, readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { sha256, sha256Bytes } from "../../files/digests.ts";
import { isMissing } from "../../files/readText.ts";
import type { DesensitizationDiagnostic } from "./diagnostic.ts";
import { requireDesensitizationDownloadUrl, type DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import {
  requireValid,
  safeComponentPath,
  validateInventory,
  type ComponentInventory,
  type InventoryEntry,
  type ReleaseComponent,
} from "./records.ts";
import { fetchBounded } from "./requests.ts";

const INVENTORY_TIMEOUT_MS = 60_000;
/**
 * Up to and including this size, 262144 bytes, fileDigest reads a file whole.
 */
const SMALL_FILE_BYTES = 256 * 1024;

/**
 * "missing" also stands for a root that is no directory, "file_set" for a wrong count as well as
 * an unlisted name, and "unreadable" for other failures, such as a link in the tree.
 */
export type DirectoryProblem = "missing" | "file_set" | "size" | "permissions" | "checksum" | "unreadable";

export interface ReadOptions {
  readonly signal?: AbortSignal | undefined;
  /**
   * Told of failures that are turned into a result instead of being thrown.
   */
  readonly diagnostic?: DesensitizationDiagnostic | undefined;
}

/** The regular files below a directory by their relative paths; fails for links and special files. */
export async function inventoryFiles(root: string, prefix = "", signal?: AbortSignal): Promise<string[]> {
  signal?.throwIfAborted();
  const files: string[] = [];
  for (const entry of await readdir(path.join(root, prefix), { withFileTypes: true })) {
    signal?.throwIfAborted();
    // The Finder puts this file into folders it shows; counting it would make an unchanged
    // component look altered.
    if (entry.name === ".DS_Store") continue;
    // Joined with a slash on Windows too, so that names can be compared with the inventory's keys:
    // prefix lib and entry a.py give lib/a.py.
    const name = prefix ? `${prefix}/${entry.name}` : entry.name;
    // The entry describes a link itself and not its target, so a link is neither directory nor
    // file and fails here.
    requireValid(safeComponentPath(name) && (entry.isDirectory() || entry.isFile()));
    if (entry.isFile()) files.push(name);
    else for (const each of await inventoryFiles(root, name, signal)) files.push(each);
  }
  return files;
}

/** Most files of a component are small, and a stream for each would cost more than their bytes. */
export const fileDigest = async (file: string, signal?: AbortSignal, size = Infinity): Promise<string> =>
  size <= SMALL_FILE_BYTES ? sha256Bytes(await readFile(file)) : sha256(file, signal);

/**
 * Goes from cheap to costly, so that a file of the wrong size is never hashed.
 */
async function fileProblem(
  file: string,
  { bytes, mode, sha256: digest }: InventoryEntry,
  signal?: AbortSignal,
): Promise<DirectoryProblem | undefined> {
  const status = await lstat(file);
  if (status.size !== bytes) return "size";
  // The mask drops the file type: 0o100644 becomes 0o644. Windows doesn't keep these permission
  // bits, so there they aren't compared.
  if (process.platform !== "win32" && (status.mode & 0o777) !== mode) return "permissions";
  return (await fileDigest(file, signal, bytes)) === digest ? undefined : "checksum";
}

async function findProblem(
  root: string,
  inventory: ComponentInventory,
  signal?: AbortSignal,
): Promise<DirectoryProblem | undefined> {
  if (!(await lstat(root)).isDirectory()) return "missing";
  const files = await inventoryFiles(root, "", signal);
  // With equal counts, one unlisted name means that a listed file is absent. The loop therefore
  // needs to look only at the files found, not at the inventory's keys.
  if (files.length !== Object.keys(inventory).length) return "file_set";
  for (const name of files) {
    signal?.throwIfAborted();
    const entry = ownValue(inventory, name);
    const problem = entry ? await fileProblem(path.join(root, name), entry, signal) : "file_set";
    if (problem) return problem;
  }
  return undefined;
}

/** Nothing when the directory holds exactly what the inventory says. */
export async function directoryProblem(
  root: string,
  inventory: ComponentInventory,
  { signal, diagnostic }: ReadOptions = {},
): Promise<DirectoryProblem | undefined> {
  try {
    // The await is needed for a rejection to reach the catch below.
    return await findProblem(root, inventory, signal);
  } catch (failure) {
    // A cancelled check is thrown on, because returned as a problem it would make a whole
    // component look damaged.
    signal?.throwIfAborted();
    if (isMissing(failure)) return "missing";
    diagnostic?.secondary(failure);
    return "unreadable";
  }
}

export const verifyDirectory = async (
  root: string,
  inventory: ComponentInventory,
  options?: ReadOptions,
): Promise<boolean> => (await directoryProblem(root, inventory, options)) === undefined;

export async function requireVerified(
  root: string,
  inventory: ComponentInventory,
  options?: ReadOptions,
): Promise<void> {
  if (!(await verifyDirectory(root, inventory, options)))
    throw new Error("DESENSITIZATION_INVENTORY_INVALID");
}

/** Copies the listed files; a link to one would let a change of the source reach the copy. */
export async function copyInventory(
  source: string,
  target: string,
  inventory: ComponentInventory,
  signal?: AbortSignal,
): Promise<void> {
  await mkdir(target, { recursive: true, mode: 0o700 });
  for (const [name, { mode }] of Object.entries(inventory)) {
    signal?.throwIfAborted();
    const [from, to] = [path.join(source, name), path.join(target, name)];
    // copyFile would follow a link, so a listed name that is no regular file is refused first.
    requireValid((await lstat(from)).isFile());
    await mkdir(path.dirname(to), { recursive: true, mode: 0o700 });
    await copyFile(from, to);
    // Set explicitly, because fileProblem compares the mode exactly and copyFile may leave a
    // different one.
    await chmod(to, mode);
  }
}

/**
 * Verifies the copy and not the source, so faults of either show. A target that already held other
 * files fails as well, because the file set must match. After a failure the target stays as it is.
 */
export async function copyVerifiedComponent(
  source: string,
  target: string,
  inventory: ComponentInventory,
  signal?: AbortSignal,
): Promise<void> {
  await copyInventory(source, target, inventory, signal);
  await requireVerified(target, inventory, { signal });
}

export interface InventorySource extends ReadOptions {
  readonly home: string;
  readonly legacyHome?: string | undefined;
  readonly policy: DesensitizationDownloadPolicy;
  /**
   * Forbids only the download; both caches are still read.
   */
  readonly offline?: boolean | undefined;
}

/** From the cache, or else from its address. */
export async function getInventory(
  { id, inventory: { url, bytes }, installedBytes }: ReleaseComponent,
  { home, legacyHome, policy, offline, signal, diagnostic }: InventorySource,
): Promise<ComponentInventory> {
  // Comes before the cache, so an address the policy refuses fails even when its content is
  // already here.
  requireDesensitizationDownloadUrl(url, policy);
  const cacheOf = (root: string) => path.join(root, "inventories", `${id}.json`);
  // The id is the digest of the inventory's bytes, so a copy from either cache or the network is
  // held to the same test.
  const isRight = (content: Uint8Array) => content.length === bytes && sha256Bytes(content) === id;
  async function read(root: string): Promise<Uint8Array | undefined> {
    // A cached file that can't be read or has the wrong content counts as absent, and is written
    // anew below.
    const content = await readFile(cacheOf(root)).catch((failure) => {
      if (!isMissing(failure)) diagnostic?.secondary(failure);
    });
    return content && isRight(content) ? content : undefined;
  }

  let content = await read(home);
  if (!content) {
    content = legacyHome === undefined ? undefined : await read(legacyHome);
    // readInventory in the legacy rollback recognizes this case by the exact message.
    if (!content && offline) throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
    content ??= await fetchBounded(url, { maxBytes: bytes, timeoutMs: INVENTORY_TIMEOUT_MS, signal });
    if (!isRight(content)) throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
    // A list found in the legacy cache is stored here too, so the next call can do without the
    // legacy home.
    await writeFileAtomically(cacheOf(home), content);
  }
  // The digest shows only that these are the expected bytes; their form is validated on each call,
  // cached or not.
  return validateInventory(JSON.parse(Buffer.from(content).toString("utf8")), installedBytes);
}
