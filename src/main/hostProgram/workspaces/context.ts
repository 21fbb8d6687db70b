import type { HostIdentityPort } from "../identityPort.ts";
import type { DesktopHostSupervisor } from "../supervisor/hostSupervisor.ts";

/** The execution host of one actor in one workspace. */
export interface HostContext {
  readonly supervisor: DesktopHostSupervisor;
  readonly identity: HostIdentityPort;
  runningExecutions(): Promise<number>;
  /** Only a context in the foreground offers execution slots. */
  setForeground(foreground: boolean): void;
}

export interface ContextEntry {
  readonly key: string;
  readonly actorId: string;
  readonly workspaceId: string;
  readonly context: HostContext;
  /** In the background, the control plane has been notified that this context has no free slots. */
  quiesced: boolean;
  reconciledAt: number;
  readonly unsubscribe: () => void;
}
