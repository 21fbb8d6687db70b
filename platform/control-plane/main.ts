/**
 * `node main.ts --help` tells how it is called.
 *
 * Ends when its standard input does: it never outlives the application that it was started with. Whoever
 * starts it may send the socket itself, where requests wait while everything here is still being loaded.
 */
import { once } from "node:events";
import { createServer, type Server } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { parseArgs } from "node:util";
import { createControlPlane } from "./controlPlane.ts";
import { modelProvidersHelp } from "./models/providers.ts";
import { invite } from "./work/invitations/inviteCommand.ts";

const RETRY_MS = 100;

const HELP = `node main.ts --data <folder> [--port <number>]
node main.ts invite --data <folder> --email <address> --workspace <id or slug>
  gives an invitation's link.

${modelProvidersHelp}`;

if (process.argv.includes("--help")) {
  console.log(HELP);
  process.exit();
}

if (process.argv[2] === "invite") {
  try {
    console.log(invite(process.argv.slice(3)));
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

const end = () => process.exit();
process.stdin.resume().on("end", end).on("error", end);

/** Another one with the same data may hold the port until it ends. */
async function listen(): Promise<Server> {
  for (;;) {
    const server = createServer().listen(Number(port), "127.0.0.1");
    try {
      await once(server, "listening");
      return server;
    } catch {
      await delay(RETRY_MS);
    }
  }
}

async function receiveSocket(): Promise<Server> {
  const [, socket] = (await once(process, "message")) as [unknown, Server];
  process.disconnect?.();
  return socket;
}

const socket = await (process.send ? receiveSocket() : listen());
const plane = createControlPlane({ dataRoot });
process.on("exit", () => plane.database.close());
await plane.listen(socket);
