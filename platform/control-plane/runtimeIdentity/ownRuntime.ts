import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { runtimeRegistry, type RuntimeRegistration } from "./services.ts";

/** The latest registration of a computer, if it is this member's in this workspace. It may be offline. */
export function findOwnRuntime(
  plane: ControlPlane,
  { workspaceId, actorId }: Pick<WorkspaceCaller, "workspaceId" | "actorId">,
  runtimeId: string | undefined,
): RuntimeRegistration | undefined {
  const runtime = runtimeId === undefined ? undefined : plane.service(runtimeRegistry).latest(runtimeId);
  return runtime?.workspaceId === workspaceId && runtime.actorId === actorId ? runtime : undefined;
}
