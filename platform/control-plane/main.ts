/**
 * `--help` prints the usage. Exits when its standard input closes, so it never outlives the
 * application that started it. The parent may own the port and hand over connections, one for each "next"
 * message from this process.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { parseArgs } from "node:util";
import { createControlPlane, type RunningControlPlane } from "./controlPlane.ts";
import { exampleMessengersModule } from "./assistantChannels/exampleMessengers.ts";
import { exampleOfficeModule } from "./externalTodos/exampleOffice.ts";
import { feedbackCommand, feedbackUsage } from "./feedback/support.ts";
import { ApiError } from "./module.ts";
import { sendFailure } from "./server/responses.ts";
import { databaseFile } from "./storage/database.ts";
import { NewerDataError } from "./storage/migrations.ts";
import { repairDatabase } from "./storage/repairDatabase.ts";
import { invite, inviteUsage } from "./invitations/inviteCommand.ts";

const RETRY_MS = 100;
const STOP_TIMEOUT_MS = 2000;

const PROGRAM = "npm run node -- platform/control-plane/main.ts";
const HELP = `${PROGRAM} --data <folder> [--port <number>]
  serves the data in this folder. "npm start" uses "Corvane Dev control plane", which lies in ~/.config,
  ~/Library/Application Support or %APPDATA%.
${PROGRAM} ${inviteUsage}
  gives an invitation's link.
${PROGRAM} ${feedbackUsage}
  lists users' feedback, or replies to one.`;

if (process.argv.includes("--help")) {
  console.log(HELP);
  process.exit();
}

const command = new Map([
  ["invite", invite],
  ["feedback", feedbackCommand],
]).get(process.argv[2] ?? "");
if (command) {
  try {
    const output = command(process.argv.slice(3));
    // Exiting would cut off what a pipe has not taken yet.
    await new Promise((written) => process.stdout.write(`${output}\n`, written));
  } catch (failure) {
    console.error((failure as Error).message);
    process.exitCode = 1;
  }
  process.exit();
}

const { data: dataRoot, port = "8080" } = parseArgs({
  options: { data: { type: "string" }, port: { type: "string" } },
}).values;
if (!dataRoot) throw new Error("Say where the data lies: --data <folder>");

function end(): void {
  setTimeout(() => process.exit(), STOP_TIMEOUT_MS);
  void plane.close().finally(() => process.exit());
}

/** Another one with the same data may hold the port until it ends. */
async function listen(): Promise<void> {
  for (;;) {
    try {
      return await plane.listen(Number(port));
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EADDRINUSE") throw failure;
      await delay(RETRY_MS);
    }
  }
}

/** Sends to the parent that owns the port, which may have exited. */
const sendToParent = (message: string) => new Promise((resolve) => process.send?.(message, resolve));

async function serveHandedOverConnections(serve: (connection: Socket) => void): Promise<void> {
  process.on("message", (_message, connection) => {
    // Its client may have left meanwhile.
    if (connection) serve(connection as Socket);
    void sendToParent("next");
  });
  await sendToParent("next");
  if (process.connected) await once(process, "disconnect");
}

/** Only so does the application learn why it gets no data, and can tell the user. */
async function refuseHandedOverConnections(): Promise<void> {
  const server = createServer((request, response) => {
    sendFailure(response, new ApiError(503, "CONTROL_PLANE_OUTDATED"));
    request.resume();
  });
  const exit = () => process.exit();
  process.stdin.resume().on("end", exit).on("error", exit);
  await serveHandedOverConnections((connection) => void server.emit("connection", connection));
}

function open(folder: string): RunningControlPlane {
  const change = repairDatabase(databaseFile(folder));
  if (change) console.error(change);
  return createControlPlane({
    dataRoot: folder,
    modules: [exampleMessengersModule(), exampleOfficeModule()],
  });
}

let plane: RunningControlPlane;
try {
  plane = open(dataRoot);
} catch (failure) {
  const reason = `The local control plane can't use its data in ${dataRoot}: ${(failure as Error).message}`;
  if (process.send && failure instanceof NewerDataError) {
    console.error(reason);
    await refuseHandedOverConnections();
    process.exit();
  }
  // The parent keeps retrying, and logs each distinct reason once.
  if (process.send) await sendToParent(reason);
  else console.error(reason);
  process.exit(1);
}
process.stdin.resume().on("end", end).on("error", end);
if (process.send) {
  plane.startModules();
  await serveHandedOverConnections(plane.serve);
}
await listen();
