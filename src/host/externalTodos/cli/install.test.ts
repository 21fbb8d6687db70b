/*
 * Drives the installer against real child processes, a local HTTP server that answers as the
 * registry, and temporary folders that serve as homes. `machine` builds the common fixture, and
 * the tests that install something call it anew, because an installation changes both the home and
 * the PATH in `options.environment`. Within a test the order of the steps matters: later steps
 * break or repair what earlier ones installed. Counted requests show what was downloaded, and
 * directory listings show that failures leave nothing behind.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { mkdir, readFile, rename, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test as anywhere } from "vitest";
import {
  cliReleaseFile,
  respondAsRegistry,
  type CliRelease,
} from "../../../../platform/office-platform/packages.ts";
import { JOURNEY_LIMIT_MS } from "../../../../scripts/testLimits.ts";
import { buildWorkCli } from "../../../../scripts/workCli.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { executeFile } from "../../processes/programs.ts";
import { desktopToolNodeVersion } from "../../processes/searchPath.ts";
import { serve } from "../../testing/httpServer.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { createOstrelCliResolver } from "./commands.ts";
import { createOstrelCliInstaller } from "./install.ts";
import { toolLocations, type OstrelCliOptions } from "./layout.ts";
import { installOstrelUserNode } from "./nodeRuntime.ts";
import { codedFailure, runStep, versionLines } from "./steps.ts";
import { publishOstrelUserPath } from "./userPath.ts";

/** Its programs are scripts, laid out as on macOS. */
const test = anywhere.skipIf(process.platform === "win32");

/**
 * The message is the same for each failed step; what tells failures apart is `step` and `reason`.
 */
const FAILED = "OSTREL_KELT_CLI_INSTALLATION_FAILED";
/**
 * Must stay equal to the name that the installer gives its check of the tool.
 */
const CLI_STEP = "ostrel-work-cli --version";

/** A user's home, with the npm of this machine and a registry that has the tool. */
async function machine(change: Partial<OstrelCliOptions["release"]> = {}) {
  // The packages lie apart from the home, so that a listing of the home shows only what the code
  // under test put there.
  const [home, packages] = [await temporaryFolder(), await temporaryFolder()];
  await buildWorkCli(packages);
  // Version and integrity come from the build itself, so they match the archive that the registry
  // serves.
  const { version, integrity } = JSON.parse(await readFile(cliReleaseFile(packages), "utf8")) as CliRelease;
  const requests: string[] = [];
  const registry = await serve((request, response) => {
    // Noted before the answer, so that refused requests count too.
    requests.push(request.url ?? "");
    // The base address is taken from the Host header, so the handler needs nothing that is known
    // only once the server listens.
    return respondAsRegistry(packages, `http://${request.headers.host}`, request, response);
  });
  // With no source for Node.js and a `nodeTarget` that is not supported, the fallback to a private
  // runtime fails at once: these tests need a working npm on the PATH.
  const none = { nodeServer: undefined, nodeDigest: undefined };
  const options: OstrelCliOptions = {
    environment: { PATH: process.env["PATH"], HOME: home },
    platform: "darwin",
    publishesToTerminals: false,
    nodeTarget: "linux-x64.tar.gz",
    release: { registry, version, integrity, ...none, ...change },
  };
  const locations = toolLocations(options)!;
  const resolve = createOstrelCliResolver(options);
  return { home, options, locations, requests, resolve, install: createOstrelCliInstaller(options) };
}

// Starts npm a dozen times.
const LONG = { timeout: JOURNEY_LIMIT_MS };
test("the tool is installed once, found again, and repaired when it is broken", LONG, async () => {
  const { home, options, locations, requests, resolve, install } = await machine();
  await expect(resolve()).rejects.toThrow("OSTREL_KELT_CLI_INSTALLATION_REQUIRED");
  // The second call comes while the first is pending in the same phase, so it joins that run. Two
  // separate runs would each fetch the archive.
  await Promise.all([install("install"), install("install")]);
  expect(requests.filter((url) => url.endsWith(".tgz"))).toHaveLength(1);
  const entry = await resolve();
  expect(entry).toBe(path.join(locations.npmPrefix, "lib/node_modules/ostrel-work-cli/dist/index.js"));
  expect(options.environment["PATH"]?.split(":").filter((each) => each === locations.npmBin)).toHaveLength(1);
  // Started by its bare name, so it is looked up through the PATH that the installation has
  // extended.
  const { stdout } = await executeFile("ostrel-work-cli", ["--version"], { env: { ...options.environment } });
  expect(versionLines(stdout)).toHaveLength(1);
  // The user's terminals are left alone.
  expect(readdirSync(home).filter((name) => /profile|rc$/.test(name))).toEqual([]);

  // The file is still there, so "install" skips npm and fails only in the check. "repair" goes on
  // from that same failure to a forced installation.
  await writeFile(entry, "process.exit(1)");
  await expect(install("install")).rejects.toMatchObject({ message: FAILED, step: CLI_STEP });
  await install("repair");
  expect(await resolve()).toBe(entry);

  // A link could lead to what nobody has installed.
  const folder = path.dirname(path.dirname(entry));
  // Two levels above `dist/index.js` is the package's folder. The entry stays readable through the
  // link, and must be refused all the same.
  await rename(folder, path.join(home, "elsewhere"));
  await symlink(path.join(home, "elsewhere"), folder);
  await expect(resolve()).rejects.toThrow("OSTREL_KELT_CLI_INSTALLATION_INVALID");
});

// The cases stop at different points: after the archive is packed, inside npm's own lookup of the
// version, and before a folder is made.
test.each([
  [{ integrity: "sha512-AAAA" }, "OSTREL_KELT_CLI_ARCHIVE_INVALID"],
  [{ version: "9.9.9" }, "ETARGET"],
  [{ registry: undefined }, "OSTREL_KELT_CLI_RELEASE_MISSING"],
])("nothing is installed but what the release names: %o", async (change, reason) => {
  const { locations, install } = await machine(change);
  await expect(install("install")).rejects.toMatchObject({ step: "npm install", reason });
  expect(existsSync(path.join(locations.npmPrefix, "lib"))).toBe(false);
  const shared = path.dirname(locations.npmPrefix);
  // Staging folders begin with a dot and lie beside the prefix. Where the release is incomplete
  // the shared folder may not exist, and `existsSync` gives the expected false by itself.
  expect(existsSync(shared) && readdirSync(shared).some((name) => name.startsWith("."))).toBe(false);
});

/** An archive like the official one, whose programs only say their versions. */
async function runtimeArchive() {
  const folder = await temporaryFolder();
  // The top folder must be named like the archive without its ending, since the installer derives
  // the unpacked path that way.
  const name = `node-v${desktopToolNodeVersion}-darwin-x64`;
  const runtime = path.join(folder, name);
  await mkdir(path.join(runtime, "bin"), { recursive: true });
  await writeFile(path.join(runtime, "LICENSE"), "");
  // Node's own probe passes one argument and gets the Node version; the npm probe passes the entry
  // and `--version`, so `$2` is set and 11.0.0 comes back. The archive therefore needs no npm.
  const node = `#!/bin/sh\n[ "$2" ] && echo 11.0.0 || echo v${desktopToolNodeVersion}\n`;
  await writeFile(path.join(runtime, "bin/node"), node, { mode: 0o755 });
  const file = path.join(folder, `${name}.tar.gz`);
  await executeFile("tar", ["-czf", file, "-C", folder, name]);
  return readFile(file);
}

test("a user without a script runtime gets the official one, known by its digest", async () => {
  const archive = await runtimeArchive();
  const asked: string[] = [];
  const nodeServer = await serve((request, response) => {
    asked.push(request.url ?? "");
    response.end(archive);
  });
  const { options, locations } = await machine({ nodeServer, nodeDigest: sha256Bytes(archive) });
  const onMac = { ...options, nodeTarget: "darwin-x64.tar.gz" };
  const installed = (change: Partial<OstrelCliOptions> = {}, repairs = false) =>
    installOstrelUserNode({ ...onMac, ...change }, runStep, repairs);
  // Refused before the server is asked, so it adds nothing to `asked`.
  await expect(installed({ nodeTarget: options.nodeTarget })).rejects.toThrow(
    "OSTREL_KELT_NODE_PLATFORM_UNSUPPORTED",
  );
  // The archive is downloaded before its digest can be compared, so this is the first of the two
  // requests counted below.
  await expect(
    installed({ release: { ...options.release, nodeDigest: "0".repeat(64) } }),
  ).rejects.toMatchObject({ step: "verifyArchive", reason: "OSTREL_KELT_NODE_ARCHIVE_INVALID" });
  expect(readdirSync(path.dirname(locations.node))).toEqual([]);

  expect(await installed()).toBe(locations.nodeBin);
  expect(await installed()).toBe(locations.nodeBin);
  // One request from the refused digest and one from the first installation; the second call found
  // a working runtime and asked for nothing.
  expect(asked).toHaveLength(2);
  await writeFile(path.join(locations.nodeBin, "node"), "#!/bin/sh\necho v1.0.0\n");
  await expect(installed()).rejects.toMatchObject({ step: "verifyNode" });
  expect(await installed({}, true)).toBe(locations.nodeBin);
  // Neither a staging folder nor the backup of the replaced runtime may remain.
  expect(readdirSync(path.dirname(locations.node))).toEqual([path.basename(locations.node)]);
});

test("on macOS, new terminals find the directories too", async () => {
  const { home, options } = await machine();
  const onMac = { ...options, publishesToTerminals: true };
  // A colon separates entries of PATH, so `/a:b` would turn into two. One bad directory rejects
  // the whole call, and `/ok` isn't written either.
  await expect(publishOstrelUserPath(onMac, ["/ok", "/a:b"])).rejects.toThrow(/DIRECTORY_INVALID/);
  expect(readdirSync(home)).toEqual([]);
  await publishOstrelUserPath(onMac, ["/one", "/two"]);
  // Publishing a known directory again must add neither a line to the profile nor an entry to the
  // PATH.
  await publishOstrelUserPath(onMac, ["/one"]);
  const lines = readFileSync(path.join(home, ".zprofile"), "utf8").trim().split("\n");
  expect(lines.filter((line) => line.startsWith("export"))).toHaveLength(2);
  expect(options.environment["PATH"]).toMatch(/:\/one:\/two$/);
});

// The first case has both a printed code and exit code 1: the printed one wins, and `EXIT_1` is
// only given when nothing more precise is known.
test.each([
  [{ stderr: "npm error code E404\nnpm error 404 secret", code: 1 }, "E404"],
  [{ stderr: "Error [ERR_MODULE_NOT_FOUND]: /home/ann", code: 1 }, "ERR_MODULE_NOT_FOUND"],
  [{ killed: true, code: null }, "ETIMEDOUT"],
  [{ code: 1 }, "EXIT_1"],
  [codedFailure("text", "HTTP_503"), "HTTP_503"],
  [new Error("fetch failed", { cause: { code: "ECONNREFUSED" } }), "ECONNREFUSED"],
  [new Error("anything"), "OSTREL_KELT_CLI_INSTALLATION_INVALID"],
])("a failed step gives a code and never what was printed: %o", async (failure, reason) => {
  const failed = runStep("step", () =>
    Promise.reject(failure instanceof Error ? failure : Object.assign(new Error("x"), failure)),
  );
  await expect(failed).rejects.toMatchObject({ message: FAILED, step: "step", reason });
});

test("only a line that is a version counts as one", () => {
  // `1.2` lacks a part and `node 1.2.3` has a word in front, so neither counts; a leading `v`, a
  // pre-release suffix and a carriage return are accepted.
  const output = "Welcome\nv24.14.0\n1.2.3-beta.1\r\n1.2\nnode 1.2.3\n10.9.2";
  expect(versionLines(output)).toEqual(["v24.14.0", "1.2.3-beta.1", "10.9.2"]);
});
