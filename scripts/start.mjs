// `npm start`: sets up what is missing, builds what has changed, and runs the application.
import { spawn } from "node:child_process";
import path from "node:path";
import { newestBuild } from "./builds.mjs";
import { FOREIGN_CONTROL_PLANE, localControlPlane } from "./controlPlane.mjs";
import { prepareOrExit } from "./prepare.mjs";
import { endWith } from "./processes.mjs";
import { node, root } from "./setup.mjs";

await prepareOrExit();
const build = newestBuild();

// It keeps its data beside the application's, which tells the user when that place is unusable.
const controlPlane = await localControlPlane(build).catch((/** @type {NodeJS.ErrnoException} */ failure) => {
  console.error(`The local control plane can't start: ${failure.message}`);
  // The application would show its logins to that program.
  if (failure.code === FOREIGN_CONTROL_PLANE) process.exit(1);
  return undefined;
});
const host = path.join(build, "host", "main.js");
const launcher = path.join(root, "scripts", "start.mjs");
// The host trusts the servers that the browser trusts, also behind a company's own certificates.
const application = spawn(node, ["--use-system-ca", host, ...process.argv.slice(2)], {
  cwd: root,
  env: { ...process.env, ...controlPlane?.environment, CORVANE_LAUNCHER: launcher },
  stdio: ["inherit", "inherit", "inherit", controlPlane ? "pipe" : "ignore"],
});
endWith(application);
const pipe = /** @type {import("node:stream").Duplex | null} */ (application.stdio[3]);
if (pipe) await controlPlane?.runUntilEndOf(pipe);
