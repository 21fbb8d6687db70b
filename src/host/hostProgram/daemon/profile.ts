/** The files that the host program's background daemon keeps in its configuration directory. */
import path from "node:path";
import { integer, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import {
  requesterRuntimeIdentity,
  sameBinding,
  type HostBinding,
  type RequesterRuntimeIdentity,
} from "../../../main/hostProgram/snapshot.ts";
import { readJsonFile } from "../../files/readJson.ts";
import { readPrivateJsonFile } from "../files.ts";

export const daemonFiles = (configRoot: string) => ({
  device: path.join(configRoot, "device.json"),
  pid: path.join(configRoot, "daemon.pid"),
  requesterMarker: path.join(configRoot, "daemon.runtime-v2.json"),
});

/**
 * These three schemas each name one field of the same device file. Other fields are ignored, so a
 * reader does not fail because of a field that it does not use.
 */
const withRunnerId = z.object({ runnerId: uuid });
/**
 * Trimmed before the length is checked, so a URL made only of spaces is invalid.
 */
const withServerUrl = z.object({ serverUrl: z.string().check(z.trim(), z.minLength(1)) });
/**
 * Only a literal `true` matches: a file with `false`, or without the field, is not managed by the
 * desktop.
 */
const desktopManaged = z.object({ desktopManaged: z.literal(true) });

/**
 * Strict, unlike the device schemas: an unknown key or another `schemaVersion` invalidates the
 * whole marker.
 */
const requesterMarker = z.strictObject({
  schemaVersion: z.literal(2),
  pid: integer(1),
  tenantId: uuid,
  workspaceId: z.string(),
  actorId: z.string(),
  logicalRuntimeId: uuid,
  registrationId: uuid,
  processBootId: uuid,
  credentialGeneration: integer(1),
  totalSlots: integer(1, 1024),
});

export const loadRuntimeId = async (configRoot: string): Promise<string | undefined> =>
  (await readJsonFile(daemonFiles(configRoot).device, withRunnerId))?.runnerId;

export const loadConfiguredServerUrl = async (configRoot: string): Promise<string | undefined> =>
  (await readJsonFile(daemonFiles(configRoot).device, withServerUrl))?.serverUrl;

export const isDesktopManaged = async (configRoot: string): Promise<boolean> =>
  (await readJsonFile(daemonFiles(configRoot).device, desktopManaged)) !== undefined;

/** A stopped daemon has no pid to compare. */
export async function loadRequesterRuntimeMarker(
  { configRoot, platform }: { readonly configRoot: string; readonly platform: NodeJS.Platform },
  binding: HostBinding,
  pid: number | undefined,
): Promise<RequesterRuntimeIdentity | undefined> {
  const file = daemonFiles(configRoot).requesterMarker;
  const marker = await readPrivateJsonFile(file, requesterMarker, { platform, maxBytes: 8192 });
  // The marker must name the same binding and the same process. One with pid 41 beside a daemon
  // with pid 42 is left from an earlier run and is ignored. With no pid given, the marker is
  // compared with itself and passes.
  if (!marker || !sameBinding(marker, binding) || marker.pid !== (pid ?? marker.pid)) return undefined;
  return requesterRuntimeIdentity(marker);
}
