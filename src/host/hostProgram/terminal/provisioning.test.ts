/*
 * Installs the terminal commands into temporary home folders and checks the outcome of repeated
 * runs. The macOS test runs a small real shell script; the Windows test passes functions for the
 * installer and the probe, so it needs no Windows. The last test has a shell read the written
 * profile, so that quoting is judged by its effect and not by its text.
 */
import { appendFile, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { executeFile } from "../../processes/programs.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { writeTree } from "../testing/files.ts";
import type { TerminalCliProvisioningOptions } from "./options.ts";
import { provisionDesktopTerminalCli } from "./provisioning.ts";
import { ensureMacUserToolPath } from "./shellProfile.ts";

/**
 * Has the length of a SHA-256 value in hexadecimal but is not the digest of a file here.
 */
const manifest = JSON.stringify({ sha256: "a".repeat(64) });
/**
 * Fails at once if SECRET gets past the environment allow-list. The positions follow the flags of
 * macPlan: $2 is the prefix, $6 the program and $8 the agentic-cli folder.
 */
const INSTALL_SCRIPT = `set -e; test -z "$SECRET"
mkdir -p "$2/bin" "$2/lib/corvane"; cp "$6" "$2/bin/corvane"; touch "$2/bin/cv-agent"; cp -R "$8" "$2/lib/corvane/"`;

async function setUp(platform: NodeJS.Platform, resources: Record<string, string>) {
  const home = await temporaryFolder();
  const resourcesRoot = await writeTree(path.join(home, "resources"), {
    "agentic-cli/manifest.json": manifest,
    ...resources,
  });
  // SECRET is there to be held back. LOCALAPPDATA is the home folder, so the Windows prefix is
  // Corvane inside it.
  const options: TerminalCliProvisioningOptions = {
    packaged: true,
    platform,
    home,
    resourcesRoot,
    executablePath: process.execPath,
    statePath: path.join(home, "state.json"),
    desktopVersion: "1.0.0",
    environment: { SECRET: "1", SHELL: "/bin/bash", LOCALAPPDATA: home, SystemRoot: "/windows" },
  };
  // Home and state file stay the same between calls, so each run meets what the previous one left.
  const provision = (more?: Partial<TerminalCliProvisioningOptions>) =>
    provisionDesktopTerminalCli({ ...options, ...more });
  return { home, provision };
}

test("on macOS the script runs only for a missing or changed installation, and its result is verified", async () => {
  const { home, provision } = await setUp("darwin", {
    "cli-install/install.sh": INSTALL_SCRIPT,
    "bin/corvane": "program",
  });
  await writeFile(path.join(home, ".bash_profile"), "alias l=ls");
  expect(await provision({ packaged: false })).toEqual({ kind: "skipped", pathConfigured: false });
  expect(await provision()).toEqual({ kind: "installed", pathConfigured: true });
  expect(await provision()).toEqual({ kind: "current", pathConfigured: true });
  // Two runs have configured the path, yet there is one block. The alias line had no line break at
  // its end, so one was added.
  expect(await readFile(path.join(home, ".bash_profile"), "utf8")).toBe(
    'alias l=ls\n# Corvane Desktop：将用户级 CLI 加入 PATH。\nexport PATH="$HOME/.local/bin:$PATH"\n',
  );

  await appendFile(path.join(home, ".local/bin/corvane"), "!");
  // This installer succeeds without doing anything, so the altered program is still there
  // afterwards.
  const lazyScript = { desktopVersion: "1.1.0", runInstaller: async () => undefined };
  expect(await provision(lazyScript)).toEqual({ kind: "failed", message: "DESKTOP_CLI_INSTALL_INCOMPLETE" });
  // A failed run must not record its version.
  expect(await readFile(path.join(home, "state.json"), "utf8")).toContain('"desktopVersion": "1.0.0"');
  // The version is 1.0.0 again, as recorded, so the altered file alone causes this installation.
  expect(await provision()).toMatchObject({ kind: "installed" });
});

test("on Windows identical files are installed again when the probe fails", async () => {
  const binaries = { "bin/corvane.exe": "program", "bin/node.exe": "node", "bin/libunwind.dll": "library" };
  const { home, provision } = await setUp("win32", {
    ...binaries,
    "cli-install/install.ps1": "",
    "node/LICENSE": "",
  });
  const rest = {
    "bin/cv-agent.cmd": "",
    "lib/corvane/node/LICENSE": "",
    "lib/corvane/agentic-cli/manifest.json": manifest,
  };
  const runInstaller = vi.fn(() => writeTree(path.join(home, "Corvane"), { ...binaries, ...rest }));
  const kinds = [];
  // The second and third runs meet the same files; only the answer of the probe differs.
  for (const passes of [true, true, false]) {
    kinds.push((await provision({ runInstaller, probeInstallation: async () => passes })).kind);
  }
  expect(kinds).toEqual(["installed", "current", "installed"]);
  expect(runInstaller).toHaveBeenCalledTimes(2);
});

test("a tool directory is read back unchanged by the shell, and an old prepending block is migrated", async () => {
  const home = await temporaryFolder();
  const profile = path.join(home, ".zprofile");
  // Quotes end at the apostrophe, a shell would run $(tools), and a JavaScript replacement string
  // would expand $&.
  const odd = "/opt/ann's $& $(tools)";
  await writeFile(profile, `# Tools /old\nexport PATH='/old':"$PATH"\n`);
  // The second call with the same directory must add nothing.
  for (const directory of ["/old", odd, odd]) await ensureMacUserToolPath(home, "", directory, "# Tools");
  // The profile arrives as $0, and PATH starts as /bin, so the output shows exactly what the
  // profile appends.
  const { stdout } = await executeFile("/bin/sh", ["-c", '. "$0"; printf %s "$PATH"', profile], {
    env: { PATH: "/bin" },
  });
  expect(stdout).toBe(`/bin:/old:${odd}`);
  // A line break is refused rather than quoted.
  await expect(ensureMacUserToolPath(home, "", "/a\nrm", "# Tools")).rejects.toThrow(
    "DESKTOP_CLI_PATH_INVALID",
  );
});
