import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo, Server, Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { readDesktopKey } from "./desktopKey.mjs";
import { DEFAULT_PASSWORD_HASH_COST } from "./login/passwordHash.ts";
import type { ControlPlane, ControlPlaneModule, StopHook } from "./module.ts";
import { orderModules } from "./moduleOrder.ts";
import * as registeredModules from "./modules.ts";
import { createControlPlaneServer } from "./server/server.ts";
import { serveWebSockets } from "./server/webSockets.ts";
import { createServiceLookup } from "./services.ts";
import { openDatabase } from "./storage/database.ts";
import { migrate } from "./storage/migrations.ts";

export interface ControlPlaneOptions {
  /** Where all data is stored. Without it nothing outlives the control plane. */
  readonly dataRoot?: string;
  readonly now?: () => number;
  /** The scrypt work factor; only tests lower it. */
  readonly passwordHashCost?: number;
  /** Modules to run besides the registered ones. */
  readonly modules?: readonly ControlPlaneModule[];
}

export interface RunningControlPlane extends ControlPlane {
  /** Where clients reach it once it listens, without a trailing slash. */
  readonly baseUrl: () => string;
  /** Listens on a loopback port (0 picks a free one) or on an open socket, and starts the modules. */
  readonly listen: (target: number | Server) => Promise<void>;
  /** Runs the modules' start hooks, once. */
  readonly startModules: () => void;
  /** Serves a connection that another process has accepted. */
  readonly serve: (connection: Socket) => void;
  readonly close: () => Promise<void>;
}

export function createControlPlane(options: ControlPlaneOptions = {}): RunningControlPlane {
  const { now = Date.now, passwordHashCost = DEFAULT_PASSWORD_HASH_COST } = options;
  const modules = orderModules([
    ...new Set([...Object.values(registeredModules), ...(options.modules ?? [])]),
  ]);
  const dataRoot = options.dataRoot ?? mkdtempSync(path.join(tmpdir(), "corvane-control-plane-"));
  const providers = modules.flatMap(({ provides = [] }) => provides);
  const port = Promise.withResolvers<number>();
  const plane: ControlPlane = {
    ...openDatabase(options.dataRoot),
    ...createServiceLookup(providers, () => plane),
    dataRoot,
    origin: port.promise.then((number) => `http://127.0.0.1:${number}`),
    now,
    passwordHashCost,
    desktopKey: readDesktopKey(dataRoot),
  };
  const release = () => {
    plane.database.close();
    if (options.dataRoot === undefined) rmSync(dataRoot, { recursive: true, force: true });
  };
  let server: ReturnType<typeof createControlPlaneServer>;
  try {
    migrate(plane, modules);
    server = createControlPlaneServer(plane, modules);
  } catch (failure) {
    release();
    throw failure;
  }

  const closeWebSockets = serveWebSockets(server, plane, modules);
  const notStarted = [...modules];
  const stopHooks: StopHook[] = [];
  const startModules = () => {
    for (const { start } of notStarted.splice(0)) {
      const stop = start?.(plane);
      if (stop) stopHooks.unshift(stop);
    }
  };
  const close = async () => {
    const closed = Promise.withResolvers<void>();
    server.close(() => closed.resolve());
    server.closeAllConnections();
    await closeWebSockets();
    for (const stop of stopHooks) {
      try {
        await stop();
      } catch (failure) {
        console.error("[control-plane] A module failed to stop.", failure);
      }
    }
    await closed.promise;
    release();
  };
  let closing: Promise<void> | undefined;

  return {
    ...plane,
    baseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    serve: (connection) => {
      if (connection.localPort) port.resolve(connection.localPort);
      server.emit("connection", connection);
    },
    startModules,
    listen: async (target) => {
      if (typeof target === "number") server.listen(target, "127.0.0.1");
      else server.listen(target);
      await once(server, "listening");
      port.resolve((server.address() as AddressInfo).port);
      startModules();
    },
    close: () => (closing ??= close()),
  };
}

/** For tests and tools: a control plane that listens on a free port. */
export async function startControlPlane(options?: ControlPlaneOptions): Promise<RunningControlPlane> {
  const plane = createControlPlane(options);
  await plane.listen(0);
  return plane;
}
