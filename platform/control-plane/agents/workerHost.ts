import type { ControlPlane } from "../module.ts";
import { findOwnRuntime } from "../runtimeIdentity/ownRuntime.ts";
import type { Member } from "./services.ts";
import type { Worker } from "./store.ts";

/** Members choose only among their own computers, but an edit may leave somebody else's choice alone. */
export const maySetRuntime = (
  plane: ControlPlane,
  member: Member,
  runtimeId: string | undefined,
  current?: Worker,
): boolean =>
  runtimeId === undefined ||
  runtimeId === current?.configuration.runtimeId ||
  findOwnRuntime(plane, member, runtimeId) !== undefined;
