import type { ChildProcessWithoutNullStreams } from "node:child_process";
import type { Readable, Writable } from "node:stream";

/** The part of a child process that a session works with. */
export interface AcpConnection {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  once(event: "close", listener: (code: number | null) => void): unknown;
  on(event: "error", listener: (failure: Error) => void): unknown;
}

/** A conversation's share of the runtime that all of them use. */
export interface SharedRuntimeChannel extends AcpConnection {
  readonly corvaneSharedRuntime: true;
  /** Both are null while the channel is open. */
  readonly exitCode: number | null;
  readonly signalCode: NodeJS.Signals | null;
  corvaneCloseChannel(): void;
  /** Ends the runtime for everybody. */
  corvaneTerminateRuntime(): void;
}

/** What a session runs over: a channel, or an agent process of its own. */
export type AcpTransport = SharedRuntimeChannel | ChildProcessWithoutNullStreams;

export const isSharedRuntimeChannel = (child: AcpTransport): child is SharedRuntimeChannel =>
  "corvaneSharedRuntime" in child;

/** Ends the one session; a runtime that others share goes on. */
export function closeAcpChannel(child: AcpTransport): void {
  if (isSharedRuntimeChannel(child)) child.corvaneCloseChannel();
  else child.stdin.end();
}
