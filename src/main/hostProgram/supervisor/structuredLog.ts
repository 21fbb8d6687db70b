/*
 * Defines the supervisor's log format, one JSON object per line, and the sink that receives the
 * finished lines.
 */
import type { DesktopHostSupervisorState } from "../../../shared/hostProgram/doctor.ts";

/** One transition. Never holds an actor id, a credential or a path. */
export interface DesktopHostSupervisorLogEvent {
  readonly schemaVersion: 1;
  readonly timestamp: string;
  readonly component: "desktop-host-supervisor";
  readonly event: string;
  readonly state: DesktopHostSupervisorState;
  readonly platform: string;
  readonly workspaceId?: string;
  readonly identityState: string;
  readonly registrationId?: string;
  readonly daemonState: string;
  readonly attempt: number;
  readonly failureCode?: string;
  readonly retryAt?: string;
}

/**
 * A field added to the event must be added here too, or it is dropped silently: the type only
 * checks that each entry is a known key.
 */
export const DESKTOP_HOST_SUPERVISOR_LOG_KEYS: readonly (keyof DesktopHostSupervisorLogEvent)[] = [
  "schemaVersion",
  "timestamp",
  "component",
  "event",
  "state",
  "platform",
  "workspaceId",
  "identityState",
  "registrationId",
  "daemonState",
  "attempt",
  "failureCode",
  "retryAt",
];

export interface DesktopHostLogSink {
  /**
   * Called synchronously during a transition, with the newline already included; the supervisor's
   * status swallows what it throws.
   */
  append(line: string): void;
  flush?(): Promise<void>;
}

/** The key list both filters and orders. */
export const serializeDesktopHostSupervisorLog = (event: DesktopHostSupervisorLogEvent): string =>
  `${JSON.stringify(event, [...DESKTOP_HOST_SUPERVISOR_LOG_KEYS])}\n`;
