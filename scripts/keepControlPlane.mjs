// Keeps the local control plane running for as long as the application does.
import { spawn } from "node:child_process";
import path from "node:path";
import { node, root } from "./setup.mjs";

const INITIAL_BACKOFF_MS = 1000;
const MAX_BACKOFF_MS = 30_000;
/** A process that ran this long resets the restart backoff. */
const STEADY_MS = 60_000;

/**
 * The port stays taken here, whatever becomes of the control plane: whoever connects waits until one runs
 * and gets the connection handed over.
 *
 * @param {{
 *   build: string;
 *   folder: string;
 *   port: number;
 *   socket: import("node:net").Server;
 *   pipe: import("node:stream").Duplex;
 * }} place
 */
export function keepControlPlane({ build, folder, port, socket, pipe }) {
  const program = path.join(build, "control-plane", "main.js");
  /** @type {import("node:net").Socket[]} */
  const waiting = [];
  /** The control plane while it is ready for the next connection. */
  /** @type {import("node:child_process").ChildProcess | undefined} */
  let readyChild;
  /** Handed over and not taken yet. */
  /** @type {import("node:net").Socket | undefined} */
  let inFlight;
  let backoff = 0;
  let lastReason = "";

  const handOver = () => {
    inFlight = readyChild?.connected ? waiting.shift() : undefined;
    if (!inFlight) return;
    // That it can't be sent shows in the end of the control plane.
    readyChild?.send("connection", inFlight, { keepOpen: true }, () => undefined);
    readyChild = undefined;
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
      inFlight?.destroy();
      readyChild = child;
      handOver();
    });
    child.on("error", (failure) => (reason = failure.message));
    child.on("close", (code, signal) => {
      readyChild = undefined;
      if (inFlight) waiting.unshift(inFlight);
      inFlight = undefined;
      // The application has ended.
      if (code === 0) return stop();
      if (Date.now() - startedAt > STEADY_MS) {
        backoff = 0;
        lastReason = "";
      }
      reason ||= `The local control plane ended unexpectedly (${signal ?? `code ${code}`}) and is started again.`;
      if (reason !== lastReason) console.error(reason);
      lastReason = reason;
      setTimeout(start, backoff);
      backoff = Math.min(backoff * 2 || INITIAL_BACKOFF_MS, MAX_BACKOFF_MS);
    });
  };

  socket.on("connection", (connection) => {
    waiting.push(connection);
    if (readyChild) handOver();
  });
  start();
}
