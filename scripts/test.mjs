// `npm test`: types, lint, formatting, import directions, unit tests and journeys through the real window.
// `npm run check` leaves the journeys out. `npm test -- PATH …` runs just those tests, with Vitest's options.
import { spawn } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { prepareOrExit } from "./prepare.mjs";
import { node, root } from "./setup.mjs";

const quick = process.argv.includes("--quick");
const chosen = process.argv.slice(2).filter((option) => option !== "--quick");
const report = path.join(root, "node_modules", ".cache", "tests.json");

/** Runs one tool of the project, and collects what it prints unless that is to be shown at once. */
function run(/** @type {string} */ name, /** @type {string[]} */ command, show = false) {
  return new Promise(
    (/** @type {(result: { name: string, ok: boolean, output: string }) => void} */ resolve) => {
      const [file, ...options] = command;
      const child = spawn(node, [path.join(root, "node_modules", /** @type {string} */ (file)), ...options], {
        cwd: root,
        stdio: ["ignore", show ? "inherit" : "pipe", show ? "inherit" : "pipe"],
      });
      let output = "";
      for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (output += text));
      child.on("close", (code) => resolve({ name, ok: code === 0, output }));
    },
  );
}

// Vitest builds, and only for tests that need it. Chosen ones may need no window either.
await prepareOrExit({ window: chosen.length === 0, build: false });

// React leaves out of its production build what tests need.
process.env["NODE_ENV"] = "test";

// Tests start hundreds of programs from source, which then share their stripped and compiled modules.
process.env["NODE_COMPILE_CACHE"] ??= path.join(root, "node_modules", ".cache", "node");

if (chosen.length > 0) {
  const { ok } = await run("tests", ["vitest/vitest.mjs", "run", ...chosen], true);
  process.exit(ok ? 0 : 1);
}

rmSync(report, { force: true });
const checking = Promise.all([
  run("types of host and shared code", ["typescript/bin/tsc", "-p", "tsconfig.host.json"]),
  run("types of pages and shared code", ["typescript/bin/tsc", "-p", "tsconfig.pages.json"]),
  run("lint and import directions", ["oxlint/bin/oxlint", "--deny-warnings"]),
  run("formatting", ["oxfmt/bin/oxfmt", "--check", "."]),
]);
const projects = quick ? ["--project", "!journeys"] : [];
const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
const tests = await run("tests", ["vitest/vitest.mjs", "run", ...projects, ...reporters], true);

// After the tests' output, where a failure is seen.
const checks = await checking;
for (const { name, ok, output } of checks) console.log(ok ? `ok     ${name}` : `FAILED ${name}\n${output}`);

const failedChecks = checks.filter(({ ok }) => !ok).length;
let [passed, failed] = [0, tests.ok ? 0 : 1];
try {
  const counts = JSON.parse(readFileSync(report, "utf8"));
  [passed, failed] = [counts.numPassedTests, Math.max(failed, counts.numFailedTests)];
} catch {
  // The runner itself failed, which counts as one.
}
console.log(`${passed + checks.length - failedChecks} passed, ${failed + failedChecks} failed`);
process.exit(failed + failedChecks === 0 ? 0 : 1);
