// The control plane that runs beside the application where no address of another one is set.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { PROOF_HEADER, proofOfKey, readDesktopKey } from "../platform/control-plane/desktopKey.mjs";
import { applicationDataFolder } from "../platform/desktop-shell/application/folders.mjs";
import { keepControlPlane } from "./keepControlPlane.mjs";
import { root } from "./setup.mjs";

const USUAL_PORT = 8080;
const RESPONSE_TIMEOUT_MS = 2000;
const RETRY_MS = 100;
export const FOREIGN_CONTROL_PLANE = "FOREIGN_CONTROL_PLANE";

/** Next to the application's own data; the application reports an unusable location. */
function dataFolder() {
  const instance = process.env.CORVANE_DEV_INSTANCE_ROOT?.trim();
  if (!instance) {
    return path.join(applicationDataFolder(process.platform, process.env), "Corvane Dev control plane");
  }
  return path.isAbsolute(instance) ? path.join(instance, "control-plane") : undefined;
}

/** Where the local control plane keeps its data; the working folder instead of an unusable location. */
export const localControlPlaneFolder = () => dataFolder() ?? process.cwd();

/** The port of the last start: what the application keeps for an address stays good. */
function lastPort(/** @type {string} */ file) {
  try {
    return Number(readFileSync(file, "utf8")) || USUAL_PORT;
  } catch {
    return USUAL_PORT;
  }
}

/** Nothing where another program listens. */
async function listen(/** @type {number} */ port) {
  try {
    const server = createServer({ pauseOnConnect: true }).listen(port, "127.0.0.1");
    await once(server, "listening");
    return server;
  } catch {
    return undefined;
  }
}

/** Whether the control plane of another start with the same data listens there. */
async function isRunning(/** @type {number} */ port, /** @type {string} */ folder) {
  // Loading it takes longer than all the rest here, and the window waits.
  const { get } = await import("node:http");
  const question = randomUUID();
  const place = {
    host: "127.0.0.1",
    port,
    path: `/v1/data-folder?question=${question}`,
    timeout: RESPONSE_TIMEOUT_MS,
  };
  return new Promise((/** @type {(result: boolean) => void} */ resolve, reject) => {
    const request = get(place, (response) => {
      let text = "";
      response.setEncoding("utf8").on("data", (part) => (text += part));
      response.on("close", () => {
        if (text !== JSON.stringify(folder)) return resolve(false);
        if (response.headers[PROOF_HEADER] === proofOfKey(readDesktopKey(folder), question))
          return resolve(true);
        // It may be an earlier version, and two can't serve the same data.
        const reason = `A program on port ${port} claims its data, but doesn't have its key. End that program, and start again.`;
        reject(Object.assign(new Error(reason), { code: FOREIGN_CONTROL_PLANE }));
      });
    });
    request.on("timeout", () => request.destroy()).on("error", () => resolve(false));
  });
}

/** A port and the socket that listens there; no socket where the same data is served already. */
async function findPlace(/** @type {string} */ folder) {
  const file = path.join(folder, "port");
  for (const port of new Set([lastPort(file), USUAL_PORT, 0])) {
    const socket = await listen(port);
    if (!socket && !(await isRunning(port, folder))) continue;
    const address = socket?.address();
    const found = typeof address === "object" && address ? address.port : port;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(file, String(found));
    return { port: found, socket };
  }
  throw new Error("No port of this machine is free.");
}

/**
 * Its data, its port, and the socket to serve there if nobody does; nothing where the application has the
 * address of another one.
 */
export async function placeOfLocalControlPlane() {
  const isConfigured =
    Boolean(process.env.CORVANE_DEV_API_URL) || existsSync(path.join(root, "resources", "deployment.json"));
  const folder = isConfigured ? undefined : dataFolder();
  return folder === undefined ? undefined : { folder, ...(await findPlace(folder)) };
}

/** Where the application finds the redaction engine, once `redactionRelease.ts` has built a release. */
function redactionRelease(/** @type {string} */ folder, /** @type {string} */ address) {
  const key = path.join(folder, "redaction-release", "public-key.pem");
  if (process.env.CORVANE_DESENSITIZATION_CATALOG_URL || !existsSync(key)) return {};
  return {
    CORVANE_DESENSITIZATION_CATALOG_URL: `${address}/v1/desensitization/release/{platform}-{architecture}/catalog.json`,
    CORVANE_DESENSITIZATION_CATALOG_PUBLIC_KEY: readFileSync(key, "utf8"),
  };
}

/** Where the application gets the example office platform's command-line tool, and which one it accepts. */
function workCliRelease(/** @type {string} */ build, /** @type {string} */ address) {
  const file = path.join(build, "office-platform", "release.json");
  if (process.env.CORVANE_OSTREL_CLI_REGISTRY || !existsSync(file)) return {};
  const { version, integrity } = JSON.parse(readFileSync(file, "utf8"));
  return {
    CORVANE_OSTREL_CLI_REGISTRY: `${address}/v1/office-platform/packages/`,
    CORVANE_OSTREL_CLI_VERSION: version,
    CORVANE_OSTREL_CLI_INTEGRITY: integrity,
  };
}

/** Where the application learns which messaging services it connects its assistant to. */
const messengers = (/** @type {string} */ address) =>
  process.env.CORVANE_MESSENGERS_URL === undefined
    ? { CORVANE_MESSENGERS_URL: `${address}/v1/messengers` }
    : {};

export async function localControlPlane(/** @type {string} */ build) {
  const place = await placeOfLocalControlPlane();
  if (!place) return undefined;
  const { folder, port } = place;
  const address = `http://127.0.0.1:${port}`;
  return {
    environment: {
      CORVANE_DEV_API_URL: address,
      CORVANE_DEV_APP_URL: process.env.CORVANE_DEV_APP_URL || address,
      CORVANE_DEV_DESKTOP_KEY: readDesktopKey(folder),
      ...redactionRelease(folder, address),
      ...workCliRelease(build, address),
      ...messengers(address),
    },
    /** It runs until the other end of the pipe, which the application has, is gone. */
    async runUntilEndOf(/** @type {import("node:stream").Duplex} */ pipe) {
      let { socket } = place;
      // The start that serves the same data may end before this one.
      while (!socket && !pipe.destroyed) {
        await delay(RETRY_MS);
        socket = await listen(port);
      }
      if (socket) keepControlPlane({ build, folder, port, socket, pipe });
    },
  };
}
