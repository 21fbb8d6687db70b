/*
 * Finds the directory below the user data root in which the host keeps its files, and creates it
 * if needed. The default directory is tried first. On Windows a failure there leads to a second,
 * fixed directory; elsewhere it goes to the caller.
 */
import { lstat, mkdir } from "node:fs/promises";
import path from "node:path";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";
import { isMissing } from "../../files/readText.ts";

/** A link could lead the host's private files to a place that others control. */
export async function prepareDirectDesktopHostStorageDirectory(directory: string): Promise<string> {
  // Unlike stat, lstat describes a link itself, so a link to a directory fails the check below.
  const status = await lstat(directory).catch(async (failure: unknown) => {
    if (!isMissing(failure)) throw failure;
    await mkdir(directory, { recursive: true, mode: 0o700 });
    // Looks again because a recursive mkdir also succeeds when the directory has appeared in the
    // meantime.
    return lstat(directory);
  });
  if (!status.isDirectory()) throw new Error("DESKTOP_HOST_STORAGE_ROOT_UNSAFE");
  return directory;
}

/** Paths and free text never reach the console. */
export const desktopHostStorageFailureCode = (failure: unknown): string =>
  [failureField(failure, "code"), failureField(failure, "message")].find(textOf(/^[A-Z0-9_]{2,64}$/)) ??
  "DESKTOP_HOST_STORAGE_ROOT_UNAVAILABLE";

export async function resolveDesktopHostStorageRoot(
  userDataRoot: string,
  platform: NodeJS.Platform,
): Promise<string> {
  try {
    return await prepareDirectDesktopHostStorageDirectory(path.join(userDataRoot, "runtime-host"));
  } catch (failure) {
    if (platform !== "win32") throw failure;
    const recovered = path.join(userDataRoot, "runtime-host-recovered-v1");
    // If this fails too, its own error is thrown and no warning is printed.
    await prepareDirectDesktopHostStorageDirectory(recovered);
    console.warn(
      "[desktop-runtime] 默认宿主目录不可用，已切换到恢复目录:",
      desktopHostStorageFailureCode(failure),
    );
    return recovered;
  }
}
