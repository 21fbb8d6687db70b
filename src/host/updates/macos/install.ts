/*
 * Checks that the application's bundle can be replaced, writes the install script to the cache
 * folder and starts it as a process that outlives this one. It returns once the script's shell has
 * started, not when the update is done, so the caller still has to end the application.
 */
import { spawn } from "node:child_process";
import { access, constants, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { UpdateInstallerError } from "../../../shared/updates/errors.ts";
import { waitForChildSpawn } from "../../processes/programs.ts";
import { macInstallScript } from "./script.ts";

export interface MacInstallation {
  /** The application's bundle. */
  readonly applicationPath: string;
  readonly attemptId: string;
  readonly cacheRoot: string;
  readonly currentVersion: string;
  readonly targetVersion: string;
  readonly image: string;
  readonly processId: number;
}

/** Hands the disk image to a script that waits for the application to end and then replaces its bundle. */
export async function scheduleMacDmgInstall(installation: MacInstallation): Promise<void> {
  const { applicationPath, attemptId, cacheRoot, currentVersion, image, processId, targetVersion } =
    installation;
  const bundle = await stat(applicationPath).catch(() => undefined);
  if (!applicationPath.endsWith(".app") || !bundle?.isDirectory()) {
    throw new Error("UPDATE_APPLICATION_PATH_INVALID");
  }
  // Replacing the bundle changes the entries of the folder around it, so that folder has to be
  // writable.
  await access(path.dirname(applicationPath), constants.W_OK).catch((failure: unknown) => {
    throw new Error("UPDATE_INSTALL_PERMISSION_REQUIRED", { cause: failure });
  });
  // One of its own for each attempt, so that none is changed while it runs.
  const script = path.join(cacheRoot, `install-macos-update-${attemptId}.sh`);
  // The wx flag refuses an existing file, so a second call with the same attempt id fails here.
  await writeFile(script, macInstallScript, { mode: 0o700, flag: "wx" });
  const values = [String(processId), image, applicationPath, attemptId, currentVersion, targetVersion];
  const env = { ...process.env, HOME: homedir() };
  // A detached process without shared streams, together with unref below, neither ends with the
  // application nor keeps it alive.
  const helper = spawn("/bin/sh", [script, ...values], {
    cwd: cacheRoot,
    env,
    detached: true,
    stdio: "ignore",
  });
  try {
    await waitForChildSpawn(helper);
  } catch (failure) {
    // The script never ran, so nothing else would remove it.
    await rm(script, { force: true });
    throw new UpdateInstallerError("launcher-start-failed", { systemError: failure });
  }
  helper.unref();
}
