import { access, constants, stat } from "node:fs/promises";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import { sha256 } from "../files/digests.ts";
import { readJsonFile } from "../files/readJson.ts";
import { isCleanAbsolutePath } from "../processes/searchPath.ts";

/** For small status files of the host program, which count only if no other user could have written them. */
export async function readPrivateJsonFile<Value>(
  file: string,
  schema: Schema<Value>,
  { platform, maxBytes }: { platform: NodeJS.Platform; maxBytes: number },
): Promise<Value | undefined> {
  const status = await stat(file).catch(() => undefined);
  if (!status?.isFile() || status.size < 2 || status.size > maxBytes) return undefined;
  const isPrivate = (status.mode & 0o777) === 0o600 && status.uid === (process.getuid?.() ?? status.uid);
  return platform === "win32" || isPrivate ? readJsonFile(file, schema) : undefined;
}

export const isRegularFile = (file: string): Promise<boolean> =>
  stat(file).then(
    (status) => status.isFile(),
    () => false,
  );

/** An unreadable file never matches. */
export const hasDigest = (file: string, expected: string): Promise<boolean> =>
  sha256(file).then(
    (actual) => actual === expected.toLowerCase(),
    () => false,
  );

/** Windows has no execute permission: there the file only has to exist. */
export async function executableExists(file: string, platform: NodeJS.Platform): Promise<boolean> {
  if (!isCleanAbsolutePath(file, platform)) return false;
  return access(file, platform === "win32" ? constants.F_OK : constants.X_OK).then(
    () => true,
    () => false,
  );
}
