import * as z from "zod/mini";
import { isOneOf } from "../validation/values.ts";
import { REALTIME_SCOPE_TYPES } from "./scopes.ts";

/**
 * A connection opens with a ticket and the scopes, exactly one of which is a workspace: as the WebSocket's
 * first frame, or as the body of the stream request. The server then sends the same JSON frames over either
 * transport: `ready`, a verdict for each scope, and every event of the workspace that the user may see.
 */

export const REALTIME_PROTOCOL_VERSION = "2.0.0";
export const REALTIME_WEBSOCKET_PATH = "/v1/realtime/ws";
export const REALTIME_STREAM_PATH = "/v1/realtime/stream";
/** A network that swallows everything shows only by the heartbeats that stay away. */
export const REALTIME_HEARTBEAT_MS = 5000;
/** That of a server which doesn't say. */
export const DEFAULT_HEARTBEAT_MS = 20_000;
const MAX_SCOPES = 1000;

export const realtimeCursorRejectionHeader = "X-Corvane-Realtime-Cursor-Rejection";
const CURSOR_REJECTION_CODES = ["REALTIME_CURSOR_EXPIRED", "REALTIME_CURSOR_INVALID"] as const;

export const parseRealtimeCursorRejectionCode = (value: unknown) =>
  isOneOf(value, CURSOR_REJECTION_CODES) ? value : undefined;

const scope = z.lazy(() =>
  z.object({ type: z.enum(REALTIME_SCOPE_TYPES), id: z.string().check(z.maxLength(256)) }),
);
const cursor = z.lazy(() => z.string().check(z.regex(/^\S{1,512}$/)));

export const openRequestSchema = z.lazy(() =>
  z.object({
    ticket: z.string(),
    tenantId: z.string(),
    targetUserId: z.string(),
    protocolVersion: z.string(),
    cursor: z.optional(cursor),
    scopes: z.array(scope).check(z.maxLength(MAX_SCOPES)),
  }),
);
export type OpenRequest = z.infer<typeof openRequestSchema>;

/** The only frame that a client sends after opening. */
export const subscribeFrameSchema = z.lazy(() => z.object({ type: z.literal("subscribe"), scope }));

export const serverFrameSchema = z.lazy(() =>
  z.discriminatedUnion("type", [
    z.object({
      type: z.literal("ready"),
      connectionId: z.uuid(),
      cursor,
      heartbeatMs: z.optional(z.number().check(z.minimum(1000))),
    }),
    z.object({ type: z.literal("subscribed"), scope }),
    z.object({ type: z.literal("rejected"), scope, code: z.string() }),
    // Numbered from 1 on each connection. The cursor also passes others' events. Empty as a heartbeat.
    z.object({ type: z.literal("events"), events: z.array(z.unknown()), cursor }),
    z.object({ type: z.literal("error"), code: z.string() }),
  ]),
);
export type ServerFrame = z.infer<typeof serverFrameSchema>;
