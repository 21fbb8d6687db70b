import { timingSafeEqual } from "node:crypto";
import { hashOf, newToken } from "../login/secrets.ts";
import type { RuntimeRegistration } from "../runtimeIdentity/services.ts";

/** As much of a registration as it takes to hold executions. */
export type ExecutionHolder = Pick<
  RuntimeRegistration,
  "registrationId" | "logicalRuntimeId" | "readiness" | "totalSlots"
>;

/** As a task's `runtimeId`, it has the task run in the sandbox instead of on its requester's computer. */
export const SANDBOX_RUNTIME_ID = "00000000-0000-7000-8000-000000000001";

/** The control plane's own worker, which serves all workspaces. */
export const SANDBOX_RUNTIME: ExecutionHolder = {
  registrationId: SANDBOX_RUNTIME_ID,
  logicalRuntimeId: SANDBOX_RUNTIME_ID,
  readiness: "READY",
  totalSlots: 4,
};

/** It never leaves this process but over its own loopback port. */
export const SANDBOX_RUNTIME_CREDENTIAL = newToken("");

export const isSandboxRuntime = (registrationId: string, credential: string): boolean =>
  registrationId === SANDBOX_RUNTIME_ID &&
  timingSafeEqual(Buffer.from(hashOf(credential)), Buffer.from(hashOf(SANDBOX_RUNTIME_CREDENTIAL)));
