import { readFile, rm, stat } from "node:fs/promises";
import path from "node:path";
import { hasFields, isOneOf, isVersion, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { isMissing } from "../../files/readText.ts";

export const WINDOWS_INSTALL_STATUS_FILE = "install-windows-update-status.json";
export const WINDOWS_INSTALL_STATUS_SCHEMA = "corvane.desktop-update-install.v1";

/** The helper touches the file every second while the installer runs. */
const WINDOWS_INSTALL_PENDING_GRACE_MS = 600_000;

interface InstallStatus {
  readonly schema: typeof WINDOWS_INSTALL_STATUS_SCHEMA;
  readonly state: "pending" | "succeeded" | "failed";
  readonly expectedVersion: string;
  readonly previousVersion: string;
}

const isInstallStatus = (value: unknown): value is InstallStatus =>
  hasFields(value, {
    schema: (schema) => schema === WINDOWS_INSTALL_STATUS_SCHEMA,
    state: (state) => isOneOf(state, ["pending", "succeeded", "failed"]),
    expectedVersion: isVersion,
    previousVersion: isVersion,
  });

export const writePendingInstall = (file: string, expectedVersion: string, previousVersion: string) => {
  const status: InstallStatus = {
    schema: WINDOWS_INSTALL_STATUS_SCHEMA,
    state: "pending",
    expectedVersion,
    previousVersion,
  };
  return writeFileAtomically(file, `${JSON.stringify(status)}\n`);
};

export type PreviousInstallResult =
  | { readonly kind: "none" }
  | { readonly kind: "in-progress" | "succeeded"; readonly version: string }
  | { readonly kind: "failed"; readonly reason: "UPDATE_INSTALL_FAILED" };

interface PreviousInstall {
  readonly cacheRoot: string;
  readonly currentVersion: string;
  readonly platform: NodeJS.Platform;
  readonly now?: number;
}

/** What the last installation on Windows has come to. Its outcome is told once. */
export async function consumePreviousWindowsInstallResult({
  cacheRoot,
  currentVersion,
  platform,
  now = Date.now(),
}: PreviousInstall): Promise<PreviousInstallResult> {
  if (platform !== "win32") return { kind: "none" };
  const file = path.join(cacheRoot, WINDOWS_INSTALL_STATUS_FILE);
  let status: unknown;
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(file, "utf8"), stat(file)]);
    status = parseJson(text);
    const isFresh = now - mtimeMs < WINDOWS_INSTALL_PENDING_GRACE_MS;
    if (isInstallStatus(status) && status.state === "pending" && isFresh) {
      return { kind: "in-progress", version: status.expectedVersion };
    }
  } catch (failure) {
    if (isMissing(failure)) return { kind: "none" };
  }
  await rm(file, { force: true }).catch(() => undefined);
  const hasSucceeded =
    isInstallStatus(status) && status.state !== "failed" && status.expectedVersion === currentVersion;
  return hasSucceeded
    ? { kind: "succeeded", version: currentVersion }
    : { kind: "failed", reason: "UPDATE_INSTALL_FAILED" };
}
