/*
 * Tries the install lock on real files in temporary folders, with the numbers of real processes.
 * It covers a lock that is held, files that name no running process, and a file older than the
 * computer's last start.
 */
import { spawnSync } from "node:child_process";
import os from "node:os";
import { readFile, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { acquireInstallLock, releaseInstallLock } from "./installLock.ts";

const LOCKED = "DESENSITIZATION_INSTALL_LOCKED";
/**
 * spawnSync returns after the process has exited, so nobody is running under this number.
 */
const ended = spawnSync("true").pid;

test("one operation at a time holds the lock", async () => {
  const home = await temporaryFolder();
  const lock = await acquireInstallLock(home);
  await expect(acquireInstallLock(home)).rejects.toThrow(LOCKED);
  await releaseInstallLock(lock);
  await releaseInstallLock(await acquireInstallLock(home));
});

test.each(["", "not JSON", '{"pid":0}', `{"pid":${ended}}`])(
  "takes over %j, which nobody holds",
  async (text) => {
    const home = await temporaryFolder();
    const file = path.join(home, "install.lock");
    await writeFile(file, text);
    await releaseInstallLock(await acquireInstallLock(home));
    await expect(readFile(file)).rejects.toThrow("ENOENT");
  },
);

test("a lock from before the computer's last start is nobody's, whoever has its number now", async () => {
  const home = await temporaryFolder();
  const file = path.join(home, "install.lock");
  // The parent is a running process other than this one, so a fresh file with its number counts as
  // held.
  await writeFile(file, JSON.stringify({ pid: process.ppid }));
  await expect(acquireInstallLock(home)).rejects.toThrow(LOCKED);
  // An hour before the start is well beyond the one minute of tolerance.
  const before = Date.now() / 1000 - os.uptime() - 3600;
  await utimes(file, before, before);
  await releaseInstallLock(await acquireInstallLock(home));
});
