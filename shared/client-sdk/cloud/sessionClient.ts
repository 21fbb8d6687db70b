/*
 * Turns session calls into control plane operations and checks the records and pages that come
 * back against schemas. Long transcripts cross in pieces both ways: a read follows pages and
 * starts again when the revision moves, while a write stages batches ahead and commits them with a
 * final put. Each client remembers what it last wrote for a few sessions, so that the next upsert
 * can send differences; reads neither use nor fill that memory. Failures with a status all leave
 * here in one text form.
 */
import { createOperationClient } from "../controlPlane/client.ts";
import { ControlPlaneFailure } from "../controlPlane/failure.ts";
import { cloudSessionOperations, type CloudSessionQuery } from "../controlPlane/operations/cloudSessions.ts";
import { parse, type Schema } from "../validation/parse.ts";
import type { WorkbenchHistoryPageRequest } from "../workbench/historyPages.ts";
import {
  CLOUD_TRANSCRIPT_BATCH_LENGTH,
  cloudHistoryPageSchema,
  cloudSessionPageSchema,
  cloudSessionRecordSchema,
  MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES,
  transcriptEntryLength,
  transcriptPageSchema,
  type CloudSessionRecord,
  type CloudSessionWriteRequest,
  type CloudTranscriptEntry,
} from "./sessionRecords.ts";
import { CloudWorkbenchTranscriptSync } from "./transcript.ts";

/**
 * Status 409 gives "CLOUD_WORKBENCH_REQUEST_FAILED:409", whether the control plane answered so or
 * `get` ran out of attempts.
 */
export const cloudRequestFailure = (status: number) => `CLOUD_WORKBENCH_REQUEST_FAILED:${status}`;

/**
 * The caller hands over the whole transcript; `upsert` works out which entries travel and in which
 * request.
 */
export interface CloudSessionWrite extends Omit<CloudSessionWriteRequest, "transcript"> {
  readonly transcript: readonly CloudTranscriptEntry[];
}

export type CompleteCloudSession = CloudSessionRecord & {
  readonly transcript: readonly CloudTranscriptEntry[];
};

/** The sessions written last, whose next write sends only its changes. */
const MAX_TRACKED_SESSIONS = 8;
/**
 * Counts whole reads from the first page, not pages.
 */
const MAX_TRANSCRIPT_READS = 5;

/**
 * Some methods spread this tuple straight into an API call, so its order must match the parameters
 * there.
 */
type SessionCall = [tenantId: string, workspaceId: string, sessionId: string, accessToken: string];

/**
 * Failures without a status pass through unchanged. The return type `never` lets this serve as a
 * catch handler without widening the promise's type.
 */
function withStatus(failure: unknown): never {
  if (!(failure instanceof ControlPlaneFailure) || failure.status === undefined) throw failure;
  throw new Error(cloudRequestFailure(failure.status), { cause: failure });
}

/**
 * The catch sits on the response alone, so a schema mismatch keeps its own error and isn't turned
 * into a status failure.
 */
const read = async <Value>(schema: Schema<Value>, response: Promise<unknown>): Promise<Value> =>
  parse(schema, await response.catch(withStatus), "CLOUD_WORKBENCH_RESPONSE_INVALID");

/**
 * Fills batches greedily and keeps the order. With a limit of 196608, lengths 100000, 90000 and
 * 10000 give two batches: the first two make 190000, and the third would make 200000. An entry
 * over the limit gets a batch to itself, and no entries give no batches.
 */
function inBatches(entries: readonly CloudTranscriptEntry[]): CloudTranscriptEntry[][] {
  const batches: CloudTranscriptEntry[][] = [];
  let length = 0;
  for (const entry of entries) {
    // Added before the test, so the limit is compared with the batch as it would be with this
    // entry.
    length += transcriptEntryLength(entry);
    const batch = batches.at(-1);
    if (
      batch &&
      batch.length < MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES &&
      length <= CLOUD_TRANSCRIPT_BATCH_LENGTH
    ) {
      batch.push(entry);
    } else {
      batches.push([entry]);
      // The sum still includes the previous batch, so it restarts from this entry alone.
      length = transcriptEntryLength(entry);
    }
  }
  return batches;
}

export function createCloudWorkbenchSessionClient(baseUrl: string, fetchImpl?: typeof fetch) {
  const api = createOperationClient(cloudSessionOperations, {
    baseUrl,
    surface: "desktop",
    fetch: fetchImpl,
  });
  const written = new Map<string, CloudWorkbenchTranscriptSync>();

  const page = (tenantId: string, workspaceId: string, accessToken: string, query: CloudSessionQuery) =>
    read(cloudSessionPageSchema, api.listCloudWorkbenchSessionsV1(tenantId, workspaceId, query, accessToken));

  /** Nothing when the session was written between two pages. */
  async function readTranscript(...[tenantId, workspaceId, sessionId, accessToken]: SessionCall) {
    const transcript: CloudTranscriptEntry[] = [];
    let revision: number | undefined;
    for (;;) {
      // The last sequence held is the cursor for the next page; it is undefined for the first.
      const after = transcript.at(-1)?.sequence;
      const { record, entries, hasMore } = await read(
        transcriptPageSchema,
        api.readCloudWorkbenchTranscriptV1(tenantId, workspaceId, sessionId, after, accessToken),
      );
      // The first page sets the revision and so matches itself. A later page with another revision
      // would mix two versions of the transcript, so everything read so far is dropped.
      if (record.revision !== (revision ??= record.revision)) return undefined;
      transcript.push(...entries);
      // An empty page ends the loop even if more is announced: the cursor wouldn't move, and the
      // same request would repeat forever.
      if (!hasMore || entries.length === 0) return { ...record, transcript };
    }
  }

  // Only a revision that moved between pages leads to another attempt; a failed request is thrown
  // at once.
  async function get(...call: SessionCall): Promise<CompleteCloudSession> {
    for (let attempt = 0; attempt < MAX_TRANSCRIPT_READS; attempt += 1) {
      const session = await readTranscript(...call);
      if (session) return session;
    }
    throw new Error(cloudRequestFailure(409));
  }

  return {
    list: (
      tenantId: string,
      workspaceId: string,
      token: string,
      query: string,
      number: number,
      size: number,
    ) => page(tenantId, workspaceId, token, { query, page: number, pageSize: size }),

    // Takes the search text last, unlike `list`, where it comes before the page number.
    archivedPage: (
      tenantId: string,
      workspaceId: string,
      token: string,
      sessionIds: readonly string[],
      number: number,
      pageSize: number,
      query: string,
    ) => page(tenantId, workspaceId, token, { query, page: number, pageSize, sessionIds: [...sessionIds] }),

    historyPage: (
      ...[tenantId, workspaceId, id, token, request]: [...SessionCall, WorkbenchHistoryPageRequest]
    ) =>
      read(
        cloudHistoryPageSchema,
        api.pageCloudWorkbenchHistoryV1(tenantId, workspaceId, id, request, token),
      ),

    metadata: (...call: SessionCall) =>
      read(cloudSessionRecordSchema, api.getCloudWorkbenchSessionV1(...call)),
    /** A conversation continues from all of its transcript. */
    continuation: get,
    get,

    /** Record and transcript are committed together, by the last request. */
    async upsert(
      tenantId: string,
      workspaceId: string,
      sessionId: string,
      token: string,
      { transcript, ...fields }: CloudSessionWrite,
      tracker?: CloudWorkbenchTranscriptSync,
    ): Promise<CloudSessionRecord> {
      // Serialising the pair keeps the boundary between the two ids, which plain joining could
      // blur.
      const key = JSON.stringify([workspaceId, sessionId]);
      // A tracker from the caller takes precedence over what this client remembers.
      const base = tracker ?? written.get(key);
      // After a failure nobody knows what the cloud holds.
      written.delete(key);
      const { changed, removed } = base?.changesTo(transcript) ?? { changed: transcript, removed: [] };
      // The first batch is kept for the final put and the rest go ahead. An empty change list
      // still leads to a put, with no entries.
      const [entries = [], ...ahead] = inBatches(changed);
      const uploadId = crypto.randomUUID();
      for (const batch of ahead) {
        await api
          .stageCloudWorkbenchTranscriptV1(
            tenantId,
            workspaceId,
            sessionId,
            { uploadId, entries: batch },
            token,
          )
          .catch(withStatus);
      }
      // With 2500 short changed entries the batches hold 1000, 1000 and 500: `entries` has the
      // first 1000 and `staged` announces 1500. The shared upload id ties the staged batches to
      // this put.
      const changes = {
        entries,
        staged: ahead.length > 0 ? { uploadId, entries: changed.length - entries.length } : undefined,
        base: base && { revision: base.revision, removed },
      };
      const stored = await read(
        cloudSessionRecordSchema,
        api.putCloudWorkbenchSessionV1(
          tenantId,
          workspaceId,
          sessionId,
          { ...fields, transcript: changes },
          token,
        ),
      );
      // Reached only once the put has succeeded. It stores the full transcript, not just the
      // changes, because the next comparison needs every entry.
      written.set(key, new CloudWorkbenchTranscriptSync(stored.revision, transcript));
      // A map keeps insertion order, and the key was deleted before being set again, so the front
      // holds the sessions written longest ago. With nine keys the slice yields one; with eight or
      // fewer, none.
      for (const oldest of [...written.keys()].slice(0, -MAX_TRACKED_SESSIONS)) written.delete(oldest);
      return stored;
    },

    rename: (...[tenantId, workspaceId, sessionId, token, title]: [...SessionCall, string]) =>
      read(
        cloudSessionRecordSchema,
        api.renameCloudWorkbenchSessionV1(tenantId, workspaceId, sessionId, { title }, token),
      ),

    delete: (...call: SessionCall) => api.deleteCloudWorkbenchSessionV1(...call).catch(withStatus),
  };
}

export type CloudWorkbenchSessionClient = ReturnType<typeof createCloudWorkbenchSessionClient>;
