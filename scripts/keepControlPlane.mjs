// Keeps the local control plane running for as long as the application does.
import { spawn } from "node:child_process";
import path from "node:path";
import { node, root } from "./setup.mjs";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;
/** One that ran for so long is not one that can't start. */
const STEADY_MS = 60_000;

/**
 * The port stays taken here, whatever becomes of the control plane: whoever connects waits until one runs
 * and gets the connection handed over.
 *
 * @param {{
 *   folder: string;
 *   port: number;
 *   socket: import("node:net").Server;
 *   pipe: import("node:stream").Duplex;
 * }} place
 */
export function keepControlPlane({ folder, port, socket, pipe }) {
  const program = path.join(root, "dist", "control-plane", "main.js");
  /** @type {import("node:net").Socket[]} */
  const waiting = [];
  /** The control plane while it asks for the next connection. */
  /** @type {import("node:child_process").ChildProcess | undefined} */
  let asking;
  /** Handed over and not taken yet. */
  /** @type {import("node:net").Socket | undefined} */
  let handed;
  let pause = 0;
  let told = "";

  const handOver = () => {
    handed = asking?.connected ? waiting.shift() : undefined;
    if (!handed) return;
    // That it can't be sent shows in the end of the control plane.
    asking?.send("connection", handed, { keepOpen: true }, () => undefined);
    asking = undefined;
  };

  /** Clients that connected while the control plane was stopping would otherwise wait forever. */
  const stop = () => {
    socket.close();
    for (const connection of waiting.splice(0)) connection.destroy();
  };

  const start = () => {
    if (pipe.destroyed) return stop();
    const startedAt = Date.now();
    let reason = "";
    const child = spawn(node, [program, "--data", folder, "--port", String(port)], {
      cwd: root,
      // The terminal's signals are for the application, which may still need it to end well.
      detached: true,
      windowsHide: true,
      stdio: [pipe, "ignore", "inherit", "ipc"],
    });
    child.on("message", (message) => {
      if (message !== "next") return void (reason = /** @type {string} */ (message));
      handed?.destroy();
      asking = child;
      handOver();
    });
    child.on("error", (failure) => (reason = failure.message));
    child.on("close", (code, signal) => {
      asking = undefined;
      if (handed) waiting.unshift(handed);
      handed = undefined;
      // The application has ended.
      if (code === 0) return stop();
      if (Date.now() - startedAt > STEADY_MS) {
        pause = 0;
        told = "";
      }
      reason ||= `The local control plane ended unexpectedly (${signal ?? `code ${code}`}) and is started again.`;
      if (reason !== told) console.error(reason);
      told = reason;
      setTimeout(start, pause);
      pause = Math.min(pause * 2 || FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
    });
  };

  socket.on("connection", (connection) => {
    waiting.push(connection);
    if (asking) handOver();
  });
  start();
}
