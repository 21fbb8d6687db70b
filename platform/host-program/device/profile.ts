/**
 * What this computer keeps to run as a device of one member in one workspace. Nothing in it is ever sent but
 * the public half of the key, which the platform knows it by.
 */
import { randomUUID } from "node:crypto";
import { lstatSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { retrySharing } from "@corvane/node/sharingFailures.ts";
import * as z from "zod/mini";

/** In the configuration directory. The desktop reads `runnerId`, `serverUrl` and `desktopManaged`. */
const PROFILE_FILE = "device.json";

const profileSchema = z.object({
  schemaVersion: z.literal(1),
  /** The runtime that this computer is on the platform. */
  runnerId: uuid,
  serverUrl: z.string(),
  tenantId: uuid,
  workspaceId: uuid,
  desktopManaged: z.boolean(),
  machineInstallationId: uuid,
  /** Stays the same over restarts, so that a daemon which was killed takes its registration up again. */
  processBootId: uuid,
  /** PKCS #8 in base64url. */
  privateKey: z.string(),
});

export type DeviceProfile = Readonly<z.infer<typeof profileSchema>>;

/** A profile that others could read or write doesn't count: the computer has to be set up with a new key. */
export function readProfile(): DeviceProfile | undefined {
  const status = lstatSync(PROFILE_FILE, { throwIfNoEntry: false });
  const isPrivate = status?.uid === process.getuid?.() && ((status?.mode ?? 0) & 0o077) === 0;
  if (!status?.isFile() || !(isPrivate || process.platform === "win32")) return undefined;
  return tryParse(profileSchema, parseJson(readFileSync(PROFILE_FILE, "utf8")));
}

export function writeProfile(profile: DeviceProfile): void {
  const temporary = `${PROFILE_FILE}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, JSON.stringify(profile), { mode: 0o600, flag: "wx", flush: true });
    retrySharing(() => renameSync(temporary, PROFILE_FILE));
  } finally {
    rmSync(temporary, { force: true });
  }
}

export const removeProfile = (): void => rmSync(PROFILE_FILE, { force: true });
