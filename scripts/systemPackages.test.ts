/*
 * Puts shell scripts first in the PATH, so that `installSystemPackages` meets a locked and then an
 * interrupted package manager without touching the system's own. The scripts keep their state as
 * files in one folder, since every call is a new process.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { installSystemPackages } from "./systemPackages.mjs";

test.skipIf(process.platform === "win32")(
  "an installation waits for the package manager, and finishes what was interrupted",
  async () => {
    const folder = await temporaryFolder();
    const log = path.join(folder, "log");
    const program = (name: string, script: string) =>
      writeFile(path.join(folder, name), `#!/bin/sh\ncd "${folder}"\n${script}\n`, { mode: 0o755 });
    await program("sudo", '[ "$1" = -n ] && shift; exec "$@"');
    await program("apt-cache", '[ "$2" = chromium ]');
    await program("dpkg", "touch finished");
    // The first update creates `busy` and fails; the retry a second later can't create it again
    // and passes. Installing fails until dpkg has left `finished`.
    await program(
      "apt-get",
      `case "$*" in
        *update) if mkdir busy 2>/dev/null; then echo "E: Could not get lock /var/lib/apt/lists/lock" >&2; exit 100; fi ;;
        *install*) [ -e finished ] || { echo "E: you must manually run 'dpkg --configure -a'" >&2; exit 100; }
          echo "$*" >>log ;;
      esac`,
    );
    vi.stubEnv("PATH", `${folder}${path.delimiter}${process.env["PATH"]}`);

    await expect(installSystemPackages(["chromium", "unknown"])).resolves.toContain("install chromium");
    // `unknown` is absent because apt-cache denies it, though the returned command still names it.
    expect(await readFile(log, "utf8")).toMatch(/install .*chromium\n$/);
  },
);
