/*
 * Finds, writes and lists files in a lease's folder on behalf of its holder. Paths arrive as the
 * holder knows them, and `locate` turns each into a real path of this machine before anything else
 * touches the disk. The exported functions then check that the target is of the right kind.
 * Failures reach the caller as an `ApiError` with a code for a bad path, a missing file, a wrong
 * kind or an excessive size.
 */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, realpath, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { sandboxPathSegments } from "@corvane/client-sdk/cloud/sandbox.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { followLinks, isWithin } from "../../../agent-runtime/tools/files/paths.ts";
import { latestNames } from "../../../agent-runtime/tools/files/statFiles.ts";
import { ApiError } from "../../module.ts";
import type { SandboxFolder } from "./leases.ts";

const MAX_LISTED = 1000;

const pathInvalid = () => new ApiError(400, "SANDBOX_PATH_INVALID");
const notAFile = () => new ApiError(422, "SANDBOX_NOT_A_FILE");

/** Resolves a path. Neither `..` nor a link that a command made can escape the folder. */
async function locate({ root, directory }: SandboxFolder, given: string): Promise<string> {
  const segments = sandboxPathSegments(directory, given);
  if (!segments) throw pathInvalid();
  // The root is resolved too, because the file is compared with its links followed. If the data
  // folder itself lay behind a link, every path would otherwise seem to be outside.
  const realRoot = await realpath(root);
  const file = await followLinks(path.join(realRoot, ...segments)).catch(() => undefined);
  if (file === undefined || !isWithin(realRoot, file)) throw pathInvalid();
  return file;
}

async function locateExisting(folder: SandboxFolder, given: string) {
  const file = await locate(folder, given);
  const status = await stat(file).catch(() => undefined);
  if (!status) throw new ApiError(404, "SANDBOX_FILE_NOT_FOUND");
  return { file, status };
}

export async function locateFile(folder: SandboxFolder, given: string, maxBytes: number): Promise<string> {
  const { file, status } = await locateExisting(folder, given);
  if (!status.isFile()) throw notAFile();
  if (status.size > maxBytes) throw new ApiError(413, "SANDBOX_FILE_TOO_LARGE");
  return file;
}

/** By renaming, which replaces a dangling link instead of writing where it points. */
export async function putFile(folder: SandboxFolder, given: string, content: string | Blob): Promise<void> {
  const file = await locate(folder, given);
  const existing = await stat(file).catch(() => undefined);
  if (existing && !existing.isFile()) throw notAFile();
  await mkdir(path.dirname(file), { recursive: true }).catch(() => Promise.reject(pathInvalid()));
  const temporary = path.join(path.dirname(file), `.${randomUUID()}.tmp`);
  try {
    // A replaced file hands its mode on, so a script stays executable. A new file gets the default
    // mode.
    await writeFile(temporary, typeof content === "string" ? content : content.stream(), {
      mode: existing?.mode,
    });
    await moveWhenFree(temporary, file);
  } finally {
    // After a successful move nothing is left here, and `force` makes that no error. After a
    // failure this clears the partial file away.
    await rm(temporary, { force: true });
  }
}

export async function listFolder(folder: SandboxFolder, given: string): Promise<string> {
  const { file, status } = await locateExisting(folder, given);
  if (!status.isDirectory()) throw pathInvalid();
  const names = (await readdir(file)).sort();
  const shown = await latestNames(file, names, MAX_LISTED);
  const lines = await Promise.all(
    shown.map(async (name) => {
      // `lstat` does not follow links, so a link appears by its bare name, as does an entry that
      // vanished after the folder was read.
      const found = await lstat(path.join(file, name)).catch(() => undefined);
      return found?.isDirectory() ? `${name}/` : found?.isFile() ? `${name}  ${found.size} bytes` : name;
    }),
  );
  if (shown.length < names.length)
    lines.push(
      `(There are ${names.length - shown.length} more files. These were changed last, the latest first.)`,
    );
  return lines.join("\n");
}
