// `npm test`: types, lint, formatting, import directions, unit tests and journeys through the real window.
// `npm run check` leaves the journeys out.
import { spawn } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { prepare } from "./prepare.mjs";
import { node, root } from "./setup.mjs";

const quick = process.argv.includes("--quick");
const report = path.join(root, "dist", "tests.json");

/** Runs one tool of the project; what it prints is shown only when it fails, or when it asks to. */
function run(/** @type {string} */ name, /** @type {string[]} */ command, show = false) {
  return new Promise((/** @type {(ok: boolean) => void} */ resolve) => {
    const [file, ...options] = command;
    const child = spawn(node, [path.join(root, "node_modules", /** @type {string} */ (file)), ...options], {
      cwd: root,
      stdio: ["ignore", show ? "inherit" : "pipe", show ? "inherit" : "pipe"],
    });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (output += text));
    child.on("close", (code) => {
      console.log(`${code === 0 ? "ok    " : "FAILED"} ${name}`);
      if (code !== 0) console.log(output);
      resolve(code === 0);
    });
  });
}

prepare();
rmSync(report, { force: true });

const checks = await Promise.all([
  run("types of host and shared code", ["typescript/bin/tsc", "-p", "tsconfig.host.json"]),
  run("types of pages and shared code", ["typescript/bin/tsc", "-p", "tsconfig.pages.json"]),
  run("lint and import directions", ["oxlint/bin/oxlint", "--deny-warnings"]),
  run("formatting", ["oxfmt/bin/oxfmt", "--check", "."]),
]);
const projects = ["host", "pages", ...(quick ? [] : ["journeys"])].flatMap((name) => ["--project", name]);
const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
const tests = await run("tests", ["vitest/vitest.mjs", "run", ...projects, ...reporters], true);

const failedChecks = checks.filter((ok) => !ok).length;
let [passed, failed] = [0, tests ? 0 : 1];
try {
  const counts = JSON.parse(readFileSync(report, "utf8"));
  [passed, failed] = [counts.numPassedTests, Math.max(failed, counts.numFailedTests)];
} catch {
  // The runner itself failed, which counts as one.
}
console.log(`${passed + checks.length - failedChecks} passed, ${failed + failedChecks} failed`);
process.exit(failed + failedChecks === 0 ? 0 : 1);
