import { currentWorkspace, type DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { HostIdentityPort } from "../identityPort.ts";
import type { DesktopHostManager } from "../manager/hostManager.ts";
import { signedInBinding, type HostBinding } from "../snapshot.ts";
import type { Circuit } from "./circuit.ts";
import type { SupervisorSettings } from "./options.ts";
import type { SupervisorStatus } from "./status.ts";

/** What the steps of one supervisor share. They all run on its serial queue. */
export interface SupervisorCore {
  readonly daemon: DesktopHostManager;
  readonly identity: HostIdentityPort;
  readonly settings: SupervisorSettings;
  readonly status: SupervisorStatus;
  readonly circuit: Circuit;
  /** Ends the wait before another attempt. */
  interruption: PromiseWithResolvers<void>;
}

/** Ends an operation that an update has overtaken, without any further transition or call. */
export class Interrupted extends Error {}

/** Throws `Interrupted`. Called after every wait. */
export type Checkpoint = () => void;

export const ANONYMOUS_CIRCUIT_KEY = "anonymous";

export function bindingFromAuth(state: DesktopAuthState): HostBinding | undefined {
  const binding = signedInBinding(state);
  if (binding && !currentWorkspace(state)) throw new Error("DESKTOP_HOST_SUPERVISOR_WORKSPACE_SCOPE_INVALID");
  return binding;
}

export function circuitKeyFromAuth(state: DesktopAuthState): string {
  const binding = bindingFromAuth(state);
  return binding ? `${binding.actorId}:${binding.workspaceId}` : ANONYMOUS_CIRCUIT_KEY;
}
