/*
 * Tests the Windows keyring on other systems, with a shell script named powershell.exe placed
 * first on the PATH. The script logs each start, which tells a fresh attempt from a remembered
 * answer.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { openKeyring } from "./keyring.ts";

/** Windows with a PowerShell of our own. */
async function openProtectedFile(script: string) {
  const folder = await temporaryFolder();
  const runs = path.join(folder, "runs");
  const program = `#!/bin/sh\necho run >> "${runs}"\n${script}\n`;
  await writeFile(path.join(folder, "powershell.exe"), program, { mode: 0o755 });
  const environment = { PATH: `${folder}:${process.env["PATH"]}` };
  const open = () => openKeyring({ platform: "win32", environment, applicationId: "test", folder });
  // Each start appends one line; the empty piece after the last line break is taken off again.
  return { open, folder, countRuns: async () => (await readFile(runs, "utf8")).split("\n").length - 1 };
}

test.skipIf(process.platform === "win32")(
  "Windows' protection counts only once it has worked, and is tried once",
  async () => {
    // Until the forbidden file exists, cat returns its input, so a2V5 passes through both
    // protecting and unprotecting unchanged.
    const { open, folder, countRuns } = await openProtectedFile(
      `[ -e "$(dirname "$0")/forbidden" ] && exit 1; cat`,
    );
    const keyring = open();
    expect(await keyring.available()).toBe(true);
    await keyring.write("a2V5");
    expect(await open().read()).toBe("a2V5");

    await writeFile(path.join(folder, "forbidden"), "");
    const before = await countRuns();
    // This needs a new keyring, since the first one remembers that it works.
    const restricted = open();
    expect([await restricted.available(), await restricted.available()]).toEqual([false, false]);
    expect(await countRuns()).toBe(before + 1);
  },
);
