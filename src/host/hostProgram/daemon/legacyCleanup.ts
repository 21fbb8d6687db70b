/*
 * Removes a daemon that the desktop once set up in an older configuration folder, and records in
 * the host's root that this is done. A daemon counts as the desktop's by its device file or its
 * requester marker. The order is stop, uninstall, delete files, write the record, so a failure at
 * any step leaves the record unwritten and the next call tries again.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { CLI_DAEMON_NOT_RUNNING } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { isRegularFile } from "../files.ts";
import { STOP_TIMEOUT_MS, type HostProgramRunner } from "../port/runner.ts";
import { daemonFiles, isDesktopManaged } from "./profile.ts";

async function removeDesktopDaemon(runner: HostProgramRunner, configRoot: string): Promise<void> {
  const files = daemonFiles(configRoot);
  // Read before the commands run, because the answer also decides below whether the device file
  // goes.
  const wasManaged = await isDesktopManaged(configRoot);
  // Anything else is the daemon that the user runs from a terminal.
  if (!wasManaged && !(await isRegularFile(files.requesterMarker))) return;
  const options = { timeoutMs: STOP_TIMEOUT_MS, configRoot };
  await runner.daemon("stop", options).catch((failure: unknown) => {
    // A daemon that is not running is already where it should be. Other failures end the clean-up
    // before anything is uninstalled.
    if (!failureCode(failure)?.includes(CLI_DAEMON_NOT_RUNNING)) throw failure;
  });
  await runner.daemon("uninstall", options);
  // Deleted only after the uninstall has succeeded, since these files are what identifies the
  // daemon on a retry. A device file that is not managed by the desktop stays.
  const leftovers = [files.pid, files.requesterMarker, ...(wasManaged ? [files.device] : [])];
  await Promise.all(leftovers.map((file) => rm(file, { force: true })));
}

/** Removes the background daemon that older versions installed, once for each host context. */
export async function cleanupLegacyDesktopDaemonOnce(runner: HostProgramRunner): Promise<void> {
  const { root, configRoot, legacyConfigRoot } = runner.settings;
  const marker = path.join(root, "legacy-desktop-daemon-cleaned-v2");
  if (await isRegularFile(marker)) return;
  if (legacyConfigRoot && legacyConfigRoot !== configRoot)
    await removeDesktopDaemon(runner, legacyConfigRoot);
  // Also written when there was nothing to remove, so later launches skip the search.
  await writeFileAtomically(marker, "1\n");
}
