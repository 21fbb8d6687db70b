/*
 * Checks host program and agent runtime manifests against their schemas, from a value already in
 * memory or from a JSON file. parseBundledManifest answers a value that the schema refuses with
 * undefined, not with an exception.
 */
import {
  agentRuntimeEntry,
  hostManifest,
  type DesktopHostManifest,
} from "@corvane/client-sdk/hostProgram/manifests.ts";
import { readJsonFile } from "../files/readJson.ts";

/** The host program is the platform's own command-line program, which comes with the application. */
export const binaryName = (platform: NodeJS.Platform): string =>
  platform === "win32" ? "corvane.exe" : "corvane";

export const parseBundledManifest = (value: unknown): DesktopHostManifest | undefined =>
  hostManifest.safeParse(value).data;

export const readBundledManifest = (path: string): Promise<DesktopHostManifest | undefined> =>
  readJsonFile(path, hostManifest);

export async function readAgenticRuntimeMirrorManifest(
  path: string,
): Promise<{ entrypoint: string; entrypointSha256: string } | undefined> {
  const manifest = await readJsonFile(path, agentRuntimeEntry);
  // Digests are lowercased, `AB12` to `ab12`, so that a comparison with a lowercase one does not
  // fail over case.
  return (
    manifest && { entrypoint: manifest.entrypoint, entrypointSha256: manifest.entrypointSha256.toLowerCase() }
  );
}
