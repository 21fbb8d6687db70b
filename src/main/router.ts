/*
 * Looks up a request's handler by channel and runs it, turning refusals and thrown errors into
 * rejected promises.
 */
import { approvedChannels } from "../shared/ipc/capabilities.ts";
import { unavailable, type RequestHandler } from "./requestRows.ts";

export interface IpcRouter {
  invoke(channel: string, payload?: unknown): Promise<unknown>;
}

/** Finds a request's handler, for approved channels only. */
export function createIpcRouter(
  handlers: ReadonlyMap<string, RequestHandler>,
  approved: ReadonlySet<string> = approvedChannels,
): IpcRouter {
  return {
    invoke: async (channel, payload) => {
      // Comes before the lookup, so an unapproved channel is denied whether or not a handler
      // exists.
      if (!approved.has(channel)) throw new Error("IPC_CAPABILITY_DENIED");
      const handler = handlers.get(channel) ?? unavailable();
      return handler(payload);
    },
  };
}
