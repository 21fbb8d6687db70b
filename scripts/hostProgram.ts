/** What the build puts around the host program's bundle: its launcher, its script runtime and the manifests. */
import { execFile } from "node:child_process";
import { hash } from "node:crypto";
import { constants, globSync } from "node:fs";
import { chmod, copyFile, link, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { CLI_SCHEMA, JSON_OUTPUT } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import {
  AGENT_RUNTIME_MANIFEST_SCHEMA,
  HOST_MANIFEST_SCHEMA,
  NODE_RUNTIME_PATHS,
  type DesktopHostManifest,
} from "@corvane/client-sdk/hostProgram/manifests.ts";
import { initializeResult } from "../platform/agent-runtime/protocol/capabilities.ts";
import { HOST_PROGRAM_VERSION } from "../platform/host-program/version.ts";
import { sha256 } from "../src/host/files/digests.ts";

const isWindows = process.platform === "win32";
/** Also what a run on Linux reports. */
const PLATFORM = isWindows ? "win32" : "darwin";
const NODE_PATH = NODE_RUNTIME_PATHS[PLATFORM];
const EARLIER_BUILD = path.join(import.meta.dirname, "../dist");
const INSTALL_SCRIPT = path.join(import.meta.dirname, "../platform/host-program/install/install.sh");

const versionResponse = JSON.stringify({
  schema: CLI_SCHEMA,
  ok: true,
  data: { version: HOST_PROGRAM_VERSION },
});

/**
 * The second line is a command to the shell and a comment to Node, so the program is one file with one
 * digest. The shell prints the version itself: the desktop queries it several times around each start of the
 * worker.
 */
const LAUNCHER = `#!/bin/sh
':' //; [ "$*" = "${JSON_OUTPUT.join(" ")} version show" ] && echo '${versionResponse}' && exit; exec "$(dirname "$0")/../${NODE_PATH}" "$0" "$@"
`;

const writeJson = (file: string, value: object) =>
  writeFile(file, `${JSON.stringify(value, undefined, 2)}\n`);

async function writeExecutable(file: string, write: () => Promise<void>): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true });
  await write();
  await chmod(file, 0o755);
}

/**
 * A file of its own, since the desktop accepts neither a symbolic link nor its own executable. It is most of a
 * build, so builds share it.
 */
async function copyNode(resources: string): Promise<string> {
  const file = path.join(resources, NODE_PATH);
  const earlier = path.join(EARLIER_BUILD, NODE_PATH);
  const [wanted, present] = await Promise.all([
    sha256(process.execPath),
    sha256(earlier).catch(() => undefined),
  ]);
  const copy = () => copyFile(process.execPath, file, constants.COPYFILE_FICLONE);
  await writeExecutable(file, () => (wanted === present ? link(earlier, file).catch(copy) : copy()));
  return wanted;
}

/** Windows starts no scripts, so there the program is a Node that contains it. Gives its digest. */
async function writeWindowsProgram(resources: string, code: string): Promise<string> {
  const [source, executable] = ["bin/corvane.mjs", "bin/corvane.exe"];
  const file = path.join(resources, executable);
  const program = `// Node ${process.version}\n${code}`;
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(path.join(resources, source), program);
  const earlier = await readFile(path.join(EARLIER_BUILD, source), "utf8").catch(() => undefined);
  const isShared =
    earlier === program &&
    (await link(path.join(EARLIER_BUILD, executable), file).then(
      () => true,
      () => false,
    ));
  if (!isShared) {
    const options = path.join(resources, "bin/corvane.json");
    await writeJson(options, {
      main: source,
      mainFormat: "module",
      output: executable,
      disableExperimentalSEAWarning: true,
    });
    await promisify(execFile)(process.execPath, ["--build-sea", options], { cwd: resources });
    await rm(options);
  }
  return sha256(file);
}

async function writeScript(resources: string, code: string): Promise<string> {
  const program = LAUNCHER + code;
  const executable = path.join(resources, "bin/corvane");
  const installer = path.join(resources, "cli-install/install.sh");
  await Promise.all([
    writeExecutable(executable, () => writeFile(executable, program)),
    writeExecutable(installer, () => copyFile(INSTALL_SCRIPT, installer)),
  ]);
  return hash("sha256", program);
}

export async function installHostProgram(resources: string, code: string): Promise<void> {
  const [nodeDigest, programDigest] = await Promise.all([
    copyNode(resources),
    isWindows ? writeWindowsProgram(resources, code) : writeScript(resources, code),
  ]);
  await writeJson(path.join(resources, "bin/manifest.json"), {
    schema: HOST_MANIFEST_SCHEMA,
    version: HOST_PROGRAM_VERSION,
    sha256: programDigest,
    platform: PLATFORM,
    architecture: process.arch,
    nodeRuntime: {
      fileName: path.basename(NODE_PATH),
      relativePath: NODE_PATH,
      version: process.versions.node,
      sha256: nodeDigest,
    },
  } satisfies DesktopHostManifest);
}

export async function writeAgentRuntimeManifest(folder: string): Promise<void> {
  const entrypoint = "dist/index.js";
  const digests = globSync(["dist/*.js", "dist/mcp/*.js"], { cwd: folder })
    .toSorted()
    .map(
      async (file) =>
        [file.replaceAll(path.sep, "/"), hash("sha256", await readFile(path.join(folder, file)))] as const,
    );
  const files = Object.fromEntries(await Promise.all(digests));
  await writeJson(path.join(folder, "manifest.json"), {
    schema: AGENT_RUNTIME_MANIFEST_SCHEMA,
    version: initializeResult.agentInfo.version,
    entrypoint,
    entrypointSha256: files[entrypoint],
    sha256: hash("sha256", JSON.stringify(files)),
    files,
  });
}
