/*
 * Runs `installPackages` in child processes on a temporary copy of the scripts, with a small
 * program in place of npm. Three runs share one folder, so their order matters: the first fails,
 * the second succeeds on what that left, and the third finds nothing to do.
 */
import { execFileSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { node, root } from "./setup.mjs";

/** Like npm, it takes a package whose folder is there for installed. */
const NPM = `
  const { existsSync, mkdirSync, symlinkSync, writeFileSync } = require("node:fs");
  const { dirname } = require("node:path");
  const node = process.env.NODE_FILE;
  if (!existsSync(dirname(dirname(node)))) {
    mkdirSync(dirname(node), { recursive: true });
    symlinkSync(process.execPath, node);
  }
  writeFileSync("node_modules/.package-lock.json", process.argv.slice(2).join(" "));
  console.error(process.env.NPM_SAYS ?? "");
  process.exit(process.env.NPM_SAYS ? 1 : 0);
`;

test.skipIf(process.platform === "win32")(
  "after a failed installation the next one replaces a Node that doesn't run",
  async () => {
    const folder = await temporaryFolder();
    for (const file of ["scripts/asProjectNode.cjs", "scripts/disk.mjs", "scripts/processes.mjs"]) {
      cpSync(path.join(root, file), path.join(folder, file));
    }
    // It takes its root from its own location, so the copy installs into this folder and not into
    // the project.
    cpSync(path.join(root, "scripts/setup.mjs"), path.join(folder, "scripts/setup.mjs"));
    cpSync(path.join(root, "package.json"), path.join(folder, "package.json"));
    writeFileSync(path.join(folder, "package-lock.json"), `{"packages":{}}`);
    writeFileSync(path.join(folder, "npm.cjs"), NPM);
    const ownNode = path.join(folder, path.relative(root, node));
    const link = path.join(folder, "node_modules/.bin/node");
    const install = (says?: string) => {
      const script = `import { installPackages } from "./scripts/setup.mjs"; await installPackages();`;
      // Without `says` the variable is undefined and left out of the child's environment, so the
      // npm program exits with 0.
      const env = { ...process.env, npm_execpath: "npm.cjs", NODE_FILE: ownNode, NPM_SAYS: says };
      const options = ["--input-type=module", "-e", script];
      return execFileSync(process.execPath, options, { cwd: folder, env, encoding: "utf8", stdio: "pipe" });
    };

    // As a full disk leaves it, with the link of an older lock file.
    mkdirSync(path.dirname(ownNode), { recursive: true });
    writeFileSync(ownNode, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
    // Its mere presence makes this an update, which tries the Node there and deletes its folder
    // when that exits with 1. Otherwise npm would keep the folder.
    writeFileSync(path.join(folder, "node_modules/.package-lock.json"), "");
    mkdirSync(path.dirname(link));
    symlinkSync(ownNode, link);

    // The error of `execFileSync` includes what the child wrote to stderr.
    expect(() => install("npm error code EAI_AGAIN")).toThrow("check the connection");
    install();
    expect(execFileSync(ownNode, ["--version"], { encoding: "utf8" }).trim()).toBe(process.version);
    expect(existsSync(link)).toBe(false);
    // The stamp now matches the lock file, so npm isn't started; it would exit with 1 here and
    // make this throw.
    expect(install("npm isn't needed any more")).toBe("");
  },
);
