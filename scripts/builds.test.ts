/*
 * Runs the build scripts in a throwaway checkout and checks that a replaced build stays on disk
 * while a program started from it is running. The checkout gets copies of the scripts but its own
 * small build.ts, whose output depends on the text in src/text. Each build runs in a new Node
 * process that prints the newest build's folder. The order of steps is the test: the second build
 * has to be made while the first program still waits for input.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";

const root = path.dirname(import.meta.dirname);

/** Its program loads a part of itself, made from `src/text`, once it is asked. */
const BUILD = `
  import { readFileSync, writeFileSync } from "node:fs";
  const dist = process.argv[2];
  const text = readFileSync("src/text", "utf8");
  writeFileSync(dist + "/part.mjs", "export default " + JSON.stringify(text));
  if (text === "broken") throw new Error("src/text is broken");
  writeFileSync(dist + "/main.mjs", 'process.stdin.once("data", async () => console.log((await import("./part.mjs")).default))');
`;

async function checkout() {
  const folder = await temporaryFolder();
  for (const name of ["src", "shared", "platform", "resources"]) mkdirSync(path.join(folder, name));
  for (const name of ["package-lock.json", "vite.config.ts"]) writeFileSync(path.join(folder, name), "");
  for (const file of ["builds.mjs", "disk.mjs", "processes.mjs", "setup.mjs"]) {
    cpSync(path.join(root, "scripts", file), path.join(folder, "scripts", file));
  }
  mkdirSync(path.join(folder, "builds"));
  symlinkSync(path.join(root, "node_modules"), path.join(folder, "node_modules"));
  writeFileSync(path.join(folder, "scripts/build.ts"), BUILD);
  return {
    /** After an edit, if there is one. Returns the newest build. */
    build: (text?: string): string => {
      // Without a text the sources stay as they are, so the call exercises the path where nothing
      // has changed.
      if (text) writeFileSync(path.join(folder, "src/text"), text);
      const script = `import { buildIfChanged, newestBuild } from "./scripts/builds.mjs"; await buildIfChanged(); console.log("\\n" + newestBuild())`;
      const options = ["--input-type=module", "-e", script];
      // A failing script makes this throw, and since stderr is piped, its text becomes part of the
      // error's message, which the broken build is matched against.
      return execFileSync(process.execPath, options, { cwd: folder, encoding: "utf8", stdio: "pipe" }).trim();
    },
  };
}

test("a running program keeps its build, which goes once the program has ended", async () => {
  const { build } = await checkout();
  const first = build("first");
  const program = spawn(process.execPath, [path.join(first, "main.mjs")], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  // Ends the program even if an expectation fails before the kill below.
  onTestFinished(() => void program.kill());

  const second = build("second");
  expect(second).not.toBe(first);
  // Only now does the program import part.mjs, so the answer "first" shows that its folder
  // outlived the second build.
  program.stdin.write("now");
  expect(String(await once(program.stdout, "data"))).toBe("first\n");
  program.kill();
  // The process must be gone before the next build looks for programs still in use.
  await once(program, "close");

  expect(build()).toBe(second);
  expect(existsSync(first)).toBe(false);
  // The broken build writes part.mjs before it throws, so it fails halfway, and the good build
  // must survive that.
  expect(() => build("broken")).toThrow("src/text is broken");
  expect(existsSync(second)).toBe(true);
});
