import { appendEvent, type EventAudience, type NewEvent } from "../events/eventLog.ts";
import { requireVersion, type ControlPlane } from "../module.ts";
import type { NotPromise } from "./transactions.ts";

export interface VersionedWrite extends Omit<NewEvent, "aggregateVersion"> {
  /** The caller's entity tag. */
  readonly tag: string;
  /** Reads the stored version; it runs inside the transaction. */
  readonly currentVersion: () => number;
  readonly conflictCode?: string;
}

/**
 * Tag check, write and event in one transaction, for tables with columns of their own. `write` stores the
 * version that it is given. New tables are simpler with `recordTable`.
 */
export function writeVersioned<Result>(
  plane: ControlPlane,
  audience: EventAudience,
  { tag, currentVersion, conflictCode, ...event }: VersionedWrite,
  write: (nextVersion: number) => Result & NotPromise<Result>,
): Result {
  return plane.transaction<Result>(() => {
    const version = currentVersion();
    requireVersion(tag, version, conflictCode);
    const result = write(version + 1);
    appendEvent(plane, audience, { ...event, aggregateVersion: version + 1 });
    return result;
  });
}
