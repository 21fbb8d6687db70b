/*
 * Binds the cloud session operations to the functions that store records and transcripts, and
 * clears out old uploads in the background. The handlers ignore the tenant and workspace ids of
 * the request and pass on the caller, whose own ids select the rows. Reads of a single session
 * pass through `requireSession` first, which yields the key that the transcript functions need.
 */
import { cloudSessionOperations } from "@corvane/client-sdk/controlPlane/operations/cloudSessions.ts";
import { controlPlaneModule } from "../../module.ts";
import { runPeriodically } from "../../periodic.ts";
import { removeTaskFolder } from "../sandbox/leases.ts";
import { cloudSessionMigrations } from "./migrations.ts";
import { deleteSession, listSessions, renameSession, requireSession, writeSession } from "./records.ts";
import { sessionWriteObservers } from "./services.ts";
import { dropAbandonedUploads, readBatch, readHistoryPage, stageEntries, stagingKey } from "./transcripts.ts";

/**
 * Staged rows live for an hour, so with this interval a forgotten one is gone about 70 minutes
 * after it was staged.
 */
const CLEAN_UP_INTERVAL_MS = 10 * 60_000;

/** The conversations that a member runs in the cloud, which any of their desktops can read and take over. */
export const cloudSessions = controlPlaneModule({
  name: "cloudSessions",
  operations: cloudSessionOperations,
  migrations: cloudSessionMigrations,
  start: (plane) => runPeriodically(CLEAN_UP_INTERVAL_MS, () => dropAbandonedUploads(plane)),
  handlers: (plane) => ({
    listCloudWorkbenchSessionsV1: (caller, _tenantId, _workspaceId, query) =>
      listSessions(plane, caller, query),
    getCloudWorkbenchSessionV1: (caller, _tenantId, _workspaceId, id) =>
      requireSession(plane, caller, id).record,
    readCloudWorkbenchTranscriptV1(caller, _tenantId, _workspaceId, id, afterSequence) {
      const { key, record } = requireSession(plane, caller, id);
      // A missing or non-numeric position becomes 0, and the batch then starts with the first
      // sequence above 0.
      return { record, ...readBatch(plane, key, Number(afterSequence) || 0) };
    },
    pageCloudWorkbenchHistoryV1: (caller, _tenantId, _workspaceId, id, request) =>
      readHistoryPage(plane, requireSession(plane, caller, id).key, request),
    // Does not ask whether the session exists, since the entries of a new one can be staged before
    // its first write.
    stageCloudWorkbenchTranscriptV1: (caller, _tenantId, _workspaceId, id, { uploadId, entries }) =>
      stageEntries(plane, stagingKey(caller, id) + uploadId, entries),
    putCloudWorkbenchSessionV1: (caller, _tenantId, _workspaceId, id, write) =>
      plane.transaction(() => {
        const written = writeSession(plane, caller, id, write);
        // Observers run inside the transaction, so one that throws undoes the write as well.
        for (const observe of plane.services(sessionWriteObservers)) observe(caller, written);
        return written;
      }),
    renameCloudWorkbenchSessionV1: (caller, _tenantId, _workspaceId, id, { title }) =>
      renameSession(plane, caller, id, title),
    async deleteCloudWorkbenchSessionV1(caller, _tenantId, _workspaceId, id) {
      // Comes first because it throws for an unknown session, before any folder is removed.
      deleteSession(plane, caller, id);
      await removeTaskFolder(plane, { ...caller, reference: id });
    },
  }),
});
