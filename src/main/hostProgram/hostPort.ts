import type { DesktopHostSnapshot, HostBinding, RequesterRuntimeIdentity } from "./snapshot.ts";

export interface ReadyCli {
  readonly kind: "ready";
  readonly executable: string;
  readonly version: string;
  /** `approved` is the development override. */
  readonly trust: "bundled" | "approved";
}

/** Which copy of the host program can be run, if any. */
export type CliDetection =
  | ReadyCli
  | { readonly kind: "unverified" | "missing"; readonly message: string }
  | { readonly kind: "version-mismatch"; readonly installed: string; readonly required: string };

export interface HostEndpoints {
  readonly serverUrl: string;
  readonly appUrl: string;
}

export interface HostRegistration extends HostBinding, HostEndpoints {
  readonly accessToken: string;
}

export interface RequesterRuntimeCredential extends RequesterRuntimeIdentity {
  readonly actorId: string;
  readonly serverUrl: string;
  readonly credential: string;
}

export interface RequesterRuntimeRegistration extends RequesterRuntimeCredential {
  readonly additionalRegistrations?: readonly RequesterRuntimeCredential[];
}

/** Why the start of a worker has failed that nobody waits for any more. */
export const START_ABANDONED = "DESKTOP_TASK_RUNTIME_START_ABANDONED";

/** The host manager's only contact with the operating system. */
export interface DesktopHostPort {
  inspect(): Promise<DesktopHostSnapshot>;
  /** A port without it counts as configured. */
  deviceConfigured?(): Promise<boolean>;
  register(registration: HostRegistration): Promise<void>;
  /** Only a later inspection shows whether the host runs. */
  start(): Promise<void>;
  bindRequesterRuntime(binding: HostBinding): Promise<void>;
  startRequesterRuntime(registration: RequesterRuntimeRegistration): Promise<void>;
  /** A worker that isn't ready yet ends, and its start fails. Call it at any time. */
  abandonStart?(): void;
  /** Keeps the binding, and does not guarantee that the process has exited. */
  stop(): Promise<void>;
  /** Removes the binding; fails while the process still runs. */
  disconnect(): Promise<void>;
  logs(): Promise<string>;
  openLogFile?(): Promise<void>;
}
