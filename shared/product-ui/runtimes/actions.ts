/*
 * Defines the operations that the runtime views call but leave to their caller, together with the
 * error texts, invalidation and permission check these views share.
 */
import type {
  CloudRuntimeInput,
  RuntimeDeletionMode,
  RuntimeUses,
  RuntimeView,
  RuntimeVisibility,
} from "@corvane/client-sdk/runtimes/records.ts";
import type { ErrorTable } from "../data/errorMessage.ts";

export type HostCommand = "start" | "restart" | "stop";

/**
 * Writes resolve to `unknown`: a view can wait for one but not read its result, and gets new
 * values through the reloaded queries.
 */
export interface RuntimeActions {
  readonly loadLogs: () => Promise<string>;
  readonly commandHost: (command: HostCommand) => Promise<unknown>;
  readonly updateRemark: (runtime: RuntimeView, remark: string) => Promise<unknown>;
  readonly updateVisibility: (
    runtime: RuntimeView,
    protocol: string,
    visibility: RuntimeVisibility,
  ) => Promise<unknown>;
  readonly requestUpdate: (runtime: RuntimeView, targetVersion: string) => Promise<unknown>;
  readonly loadUses: (runtimeId: string) => Promise<RuntimeUses>;
  readonly deleteRuntime: (runtime: RuntimeView, mode: RuntimeDeletionMode) => Promise<unknown>;
  readonly createCloudRuntime: (input: CloudRuntimeInput) => Promise<unknown>;
}

export const loadErrors: ErrorTable = { fallback: "runtime.serviceUnavailable" };

/** The options that every write's `useMutation` has in common. */
export const runtimeWrite = {
  invalidates: [["runtimes"]],
  errors: { fallback: "runtime.workspace.operationFailed" },
} as const;

/**
 * The permission comes with each record, so it can differ between runtimes of one list. It doesn't
 * cover "UPDATE", which is checked separately.
 */
export const canManageRuntime = ({ allowedActions }: RuntimeView): boolean =>
  allowedActions.includes("MANAGE");
