import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo, Server, Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { openDatabase } from "./database.ts";
import type { ControlPlane, ControlPlaneModule } from "./module.ts";
import { modules as allModules } from "./modules.ts";
import { createControlPlaneServer } from "./server.ts";

export interface ControlPlaneOptions {
  /** Where everything is kept; nothing outlives the control plane without it. */
  readonly dataRoot?: string;
  readonly now?: () => number;
  readonly modules?: readonly ControlPlaneModule[];
}

export interface RunningControlPlane extends ControlPlane {
  /** Where clients reach it once it listens, without a slash at the end. */
  readonly baseUrl: () => string;
  /** On a port of this machine, a free one for 0, or on a socket that already waits there. */
  readonly listen: (place: number | Server) => Promise<void>;
  /** Answers a connection that somebody else has accepted. */
  readonly serve: (connection: Socket) => void;
  readonly close: () => Promise<void>;
}

export function createControlPlane(options: ControlPlaneOptions = {}): RunningControlPlane {
  const { modules = allModules, now = Date.now } = options;
  const dataRoot = options.dataRoot ?? mkdtempSync(path.join(tmpdir(), "corvane-control-plane-"));
  const { database, sql, transaction } = openDatabase(options.dataRoot, modules);
  const plane: ControlPlane = { database, sql, transaction, dataRoot, now };
  const server = createControlPlaneServer(plane, modules);
  return {
    ...plane,
    baseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    serve: (connection) => void server.emit("connection", connection),
    listen: async (place) => {
      if (typeof place === "number") server.listen(place, "127.0.0.1");
      else server.listen(place);
      await once(server, "listening");
    },
    close: async () => {
      const closed = Promise.withResolvers<void>();
      server.close(() => closed.resolve());
      server.closeAllConnections();
      await closed.promise;
      database.close();
      if (options.dataRoot === undefined) rmSync(dataRoot, { recursive: true, force: true });
    },
  };
}

/** For tests and tools that want one at once, on a free port. */
export async function startControlPlane(options?: ControlPlaneOptions): Promise<RunningControlPlane> {
  const plane = createControlPlane(options);
  await plane.listen(0);
  return plane;
}
