import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import {
  absentOr,
  hasExactKeys,
  hasFields,
  isOneOf,
  isRecord,
  isString,
  isVersion,
  textOf,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";

/** The host program is the platform's own command-line program, which comes with the application. */
export const binaryName = (platform: NodeJS.Platform): string =>
  platform === "win32" ? "corvane.exe" : "corvane";

interface VerifiedFile {
  readonly fileName: string;
  readonly sha256: string;
}

/** Tells what belongs to the host program, so that nothing else is run in its place. */
export interface DesktopHostManifest {
  readonly schema: "corvane.desktop-host.v1";
  readonly version: string;
  readonly sha256: string;
  readonly platform: string;
  readonly architecture: string;
  readonly runtimeLibraries?: readonly VerifiedFile[];
  /** Runs the agent runtime. */
  readonly nodeRuntime?: VerifiedFile & { readonly relativePath: string; readonly version: string };
  readonly nativeMachineIdentity?: {
    readonly protocolVersion: 1;
    readonly backend: "MACOS_SECKEY" | "WINDOWS_CNG";
    /** Whose request for the machine's identity is answered; only the host program reads it. */
    readonly callerTrust: Readonly<Record<string, string>>;
  };
}

/** Digests may stand in either case. */
const isSha256 = textOf(/^[0-9a-f]{64}$/i);
const isFileName = textOf(/^(?!\.{1,2}$)[0-9A-Za-z._-]+$/);
const isRelativePath = (value: unknown) =>
  typeof value === "string" && value.split("/").every((part) => isFileName(part));

const isLibrary = (value: unknown) =>
  isRecord(value) && isFileName(value["fileName"]) && isSha256(value["sha256"]);

const isNodeRuntime = (value: unknown) =>
  isLibrary(value) &&
  isRelativePath((value as ValueRecord)["relativePath"]) &&
  isVersion((value as ValueRecord)["version"]);

const trustedCallers = {
  darwin: {
    backend: "MACOS_SECKEY",
    callerTrust: {
      kind: (value: unknown) => value === "MACOS_TEAM_ID",
      teamIdentifier: textOf(/^[A-Z0-9]{8,24}$/),
      parentApplicationIdentifier: (value: unknown) =>
        isOneOf(value, ["com.corvane.desktop", "com.corvane.desktop.dev"]),
    },
  },
  win32: {
    backend: "WINDOWS_CNG",
    callerTrust: {
      kind: (value: unknown) => value === "WINDOWS_PUBLISHER_SHA256",
      publisherCertificateSha256: isSha256,
      parentExecutableName: (value: unknown) => isOneOf(value, ["Corvane.exe", "Corvane Dev.exe"]),
    },
  },
} as const;

/** Every system has its own way to tell who asks. */
export function validBundledNativeMachineIdentity(value: unknown, platform: string): boolean {
  if (!isOneOf(platform, ["darwin", "win32"])) return false;
  const { backend, callerTrust } = trustedCallers[platform];
  return (
    isRecord(value) &&
    hasExactKeys(value, ["backend", "callerTrust", "protocolVersion"]) &&
    value["protocolVersion"] === 1 &&
    value["backend"] === backend &&
    hasFields(value["callerTrust"], callerTrust)
  );
}

/** A manifest with any fault is none. */
export function parseBundledManifest(value: unknown): DesktopHostManifest | undefined {
  if (!isRecord(value)) return undefined;
  const { platform, runtimeLibraries, nativeMachineIdentity } = value;
  const isValid =
    value["schema"] === "corvane.desktop-host.v1" &&
    isVersion(value["version"]) &&
    isSha256(value["sha256"]) &&
    isString(platform) &&
    isString(value["architecture"]) &&
    (runtimeLibraries === undefined ||
      (Array.isArray(runtimeLibraries) && runtimeLibraries.every(isLibrary))) &&
    absentOr(isNodeRuntime)(value["nodeRuntime"]) &&
    (nativeMachineIdentity === undefined ||
      validBundledNativeMachineIdentity(nativeMachineIdentity, platform as string));
  return isValid ? (value as unknown as DesktopHostManifest) : undefined;
}

export async function readBundledManifest(path: string): Promise<DesktopHostManifest | undefined> {
  try {
    return parseBundledManifest(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return undefined;
  }
}

/** For the start, which waits for it anyway. */
export function readBundledManifestSync(path: string): DesktopHostManifest | undefined {
  try {
    return parseBundledManifest(JSON.parse(readFileSync(path, "utf8")));
  } catch {
    return undefined;
  }
}
