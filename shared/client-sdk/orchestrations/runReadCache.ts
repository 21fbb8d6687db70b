import type { OrchestrationRunDebugUpdate, OrchestrationRunDebugView } from "./runRecords.ts";

interface CachedSnapshot {
  /** Weak, so that a trace that no view shows any more can be freed. */
  readonly value: WeakRef<OrchestrationRunDebugView>;
  readonly etag: string;
}

type SnapshotAnswer = Omit<
  Extract<OrchestrationRunDebugUpdate, { readonly kind: "SNAPSHOT" }>,
  "revision"
> & {
  readonly revision?: string | undefined;
};
type ReadAnswer = SnapshotAnswer | Exclude<OrchestrationRunDebugUpdate, { readonly kind: "SNAPSHOT" }>;

const runDebugReads = new Map<string, Promise<OrchestrationRunDebugView>>();
const runDebugSnapshots = new Map<string, CachedSnapshot>();
const runDebugCleanup = new FinalizationRegistry<readonly [key: string, entry: CachedSnapshot]>(
  ([key, entry]) => {
    // A newer snapshot may have taken its place.
    if (runDebugSnapshots.get(key) === entry) runDebugSnapshots.delete(key);
  },
);

async function readSnapshot(
  key: string,
  runId: string,
  read: (knownRevision?: string) => Promise<ReadAnswer>,
): Promise<OrchestrationRunDebugView> {
  const entry = runDebugSnapshots.get(key);
  const known = entry?.value.deref();
  try {
    const answer = await read(known && entry?.etag);
    if (answer.kind === "UNCHANGED") {
      if (known && answer.runId === runId && answer.revision === entry?.etag) return known;
      throw new Error("RUN_TRACE_REVISION_MISMATCH");
    }
    const { debug, revision } = answer;
    if (debug.runId !== runId) throw new Error("RUN_TRACE_ID_MISMATCH");
    runDebugSnapshots.delete(key);
    if (revision) {
      const next = { value: new WeakRef(debug), etag: revision };
      runDebugSnapshots.set(key, next);
      runDebugCleanup.register(debug, [key, next]);
    }
    return debug;
  } catch (failure) {
    // The next read asks for everything.
    runDebugSnapshots.delete(key);
    throw failure;
  }
}

/**
 * Reads a run's debug data once for all who ask for it at the same time, and hands back the very same snapshot
 * while nothing has changed. `read` gets the revision that is known.
 */
export function readOrchestrationRunDebugSnapshot(
  key: string,
  runId: string,
  read: (knownRevision?: string) => Promise<ReadAnswer>,
  { sharePending = true }: { readonly sharePending?: boolean } = {},
): Promise<OrchestrationRunDebugView> {
  const pending = sharePending ? runDebugReads.get(key) : undefined;
  if (pending) return pending;
  const reading = readSnapshot(key, runId, read);
  if (!sharePending) return reading;
  runDebugReads.set(key, reading);
  const forget = () => {
    if (runDebugReads.get(key) === reading) runDebugReads.delete(key);
  };
  reading.then(forget, forget);
  return reading;
}
