/*
 * Builds a small Windows installation in a temporary folder and loads the host program's resources
 * from it, with the platform passed in as `win32`. The tests follow what detection then does:
 * which executable it returns, which mirrors lie in `trusted-runtime-v1`, and which warning is
 * logged when no mirror can be used.
 */
import { appendFile, readdir } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import type { ReadyCli } from "../../../main/hostProgram/hostPort.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { writeTree } from "../testing/files.ts";
import { programScript } from "../testing/program.ts";
import { loadHostProgramResources } from "./resources.ts";

/**
 * The program's digest is in upper case and the runtime's file name is `NODE.EXE`, so every test
 * also relies on both being compared without regard to case.
 */
async function windowsInstallation() {
  const root = await temporaryFolder();
  const program = programScript("");
  const resources = await writeTree(path.join(root, "resources"), {
    "bin/corvane.exe": program,
    "bin/node.exe": "node",
    "bin/manifest.json": JSON.stringify({
      schema: "corvane.desktop-host.v1",
      version: "1.2.3",
      sha256: sha256Bytes(program).toUpperCase(),
      platform: "win32",
      architecture: process.arch,
      nodeRuntime: {
        fileName: "NODE.EXE",
        relativePath: "bin/node.exe",
        version: "26.0.0",
        sha256: sha256Bytes("node"),
      },
    }),
    "agentic-cli/dist/index.js": "agent",
    "agentic-cli/manifest.json": JSON.stringify({
      schema: "corvane.agentic-runtime.v1",
      entrypoint: "dist/index.js",
      entrypointSha256: sha256Bytes("agent"),
    }),
  });
  // Unpackaged, the programs are sought near `application`, whose `resources` folder is this same
  // tree; so both kinds of launch find the same files.
  const paths = { resources, application: root, executable: process.execPath };
  // Each call builds new resources with a preparation of their own, as a new start of the
  // application would.
  const launch = (packaged = false) =>
    loadHostProgramResources({ paths, packaged, platform: "win32", environment: {}, storageRoot: root });
  const detect = async (packaged?: boolean) =>
    ((await (await launch(packaged)).desktopHostCli.detect()) as ReadyCli).executable;
  return { resources, launch, detect, mirrors: () => readdir(path.join(root, "trusted-runtime-v1")) };
}

test("after an update the earlier version's mirror goes", async () => {
  const { resources, detect, mirrors } = await windowsInstallation();
  const former = await detect();
  // A line break leaves the JSON valid but changes the file's digest, which is part of the
  // mirror's directory name.
  await appendFile(path.join(resources, "agentic-cli/manifest.json"), "\n");
  const current = await detect();
  expect(current).not.toBe(former);
  // Polled, because the preparation does not wait for the removal of other versions. Two levels up
  // from `bin/corvane.exe` is the mirror's own directory.
  await vi.waitFor(async () => expect(await mirrors()).toEqual([path.basename(path.join(current, "../.."))]));
});

test("two launches at once share one mirror, and a tampered one is left alone but never run", async () => {
  const { resources, detect, mirrors } = await windowsInstallation();
  // Both may fill a staging directory; the one that cannot move its own into place accepts the
  // mirror already there.
  const [mirrored, same] = await Promise.all([detect(), detect()]);
  expect(mirrored).toContain("trusted-runtime-v1");
  expect(same).toBe(mirrored);

  using warn = vi.spyOn(console, "warn").mockReturnValue();
  await appendFile(mirrored, "# tampered");
  // Detection falls back to the bundled program, and the mirror count below shows that no second
  // copy was made.
  expect(await detect()).toBe(path.join(resources, "bin/corvane.exe"));
  expect(warn).toHaveBeenCalledWith(expect.any(String), "DESKTOP_TRUSTED_RUNTIME_MIRROR_INVALID");
  expect(await mirrors()).toHaveLength(1);
});

test("a package without its runtime library gets no mirror and leaves no staging directory", async () => {
  const { detect, mirrors } = await windowsInstallation();
  using warn = vi.spyOn(console, "warn").mockReturnValue();
  // Packaged, the manifest must list `libunwind.dll`. This one lists no libraries, so the finished
  // copy fails its check and is removed.
  await detect(true);
  expect(warn).toHaveBeenCalledWith(expect.any(String), "DESKTOP_TRUSTED_RUNTIME_MIRROR_COPY_FAILED");
  expect(await mirrors()).toEqual([]);
});

test("a script runtime whose digest does not match is refused", async () => {
  const { resources, launch } = await windowsInstallation();
  const node = path.join(resources, "bin/node.exe");
  expect((await launch()).requesterV2AgenticNode).toEqual({
    path: node,
    version: "26.0.0",
    sha256: sha256Bytes("node"),
  });
  await appendFile(node, "!");
  // The shell's executable takes the place of the refused runtime, while the requester entry stays
  // empty.
  expect(await launch()).toMatchObject({
    requesterV2AgenticNode: undefined,
    agenticNodePath: process.execPath,
  });
});
