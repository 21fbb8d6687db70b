/** The files that the worker keeps in its configuration directory. */
import * as z from "zod/mini";
import { mapped } from "../validation/schemas.ts";
import { isCount } from "../validation/values.ts";

/** Mode 0600, replaced atomically. The desktop deletes it before each start and after each stop. */
export const WORKER_HEALTH_FILE = "desktop-runtime.execution-health.json";
export const MAX_WORKER_HEALTH_BYTES = 8192;

/** Shown to users, after redaction. */
export const WORKER_LOG_FILE = "desktop-runtime.log";

const count = () => mapped(z.unknown(), (value) => (isCount(value) ? value : 0));

export const workerHealth = z.object({
  schemaVersion: z.literal(1),
  /** The process that the desktop spawned: a wrapper script must `exec`. */
  pid: z.number(),
  state: z.enum(["READY", "UNAVAILABLE", "AUTH_REQUIRED", "INCOMPATIBLE"]),
  /** While above 0 the desktop announces no free slots. Any other value reads as 0. */
  consecutiveClaimFailures: z.optional(count()),
  runningExecutions: z.optional(count()),
});

export type WorkerHealth = z.infer<typeof workerHealth>;
