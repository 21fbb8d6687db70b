import { hash } from "node:crypto";
import { CLOUD_CONTEXT_MARKER, cloudTranscriptFromHistory } from "@corvane/client-sdk/cloud/transcript.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  CLOUD_ASSISTANT_ORIGIN,
  type CloudTranscriptEntry,
} from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { isCloudWorkbenchSessionHandoffState } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { StructuredHistoryEntry, UserMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { uuidOf } from "@corvane/client-sdk/validation/identifiers.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { findFile } from "../files/fileStore.ts";
import { endTaskLeases, holdsTaskLease, LEASE_LIFETIME_MS } from "../cloud/sandbox/leases.ts";
import { findSession, writeSession } from "../cloud/sessions/records.ts";
import { saidTimesFor } from "../models/today.ts";
import type { ControlPlane } from "../module.ts";

/** The member's one conversation with the cloud assistant, as their desktops list it. */
export function cloudAssistantSessionId({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): string {
  return uuidOf(hash("sha256", `corvane:assistant:cloud:${tenantId}:${workspaceId}:${actorId}`, "buffer"));
}

type NewEntry = StructuredHistoryEntry extends infer Entry
  ? Entry extends StructuredHistoryEntry
    ? Omit<Entry, "sequence" | "at"> &
        (Entry extends UserMessageEntry ? { readonly userText: string } : unknown)
    : never
  : never;

/** Adds to what everybody reads. Undefined when the member has deleted the conversation. */
export function appendToConversation(
  plane: ControlPlane,
  owner: WorkbenchOwnerScope,
  locale: Locale,
  entries: readonly NewEntry[],
  state: WorkbenchSessionState,
): { readonly id: string; readonly updatedAt: number } | undefined {
  const id = cloudAssistantSessionId(owner);
  const found = findSession(plane, owner, id);
  if (found && !found.record) return undefined;
  const current = found?.record;
  const now = plane.now();
  const last =
    found &&
    (plane.sql.get`SELECT sequence, at, role, text, details FROM cloud_session_entries
      WHERE session = ${found.key} ORDER BY sequence DESC LIMIT 1` as unknown as
      | CloudTranscriptEntry
      | undefined);
  // A desktop that has continued the conversation keeps its context in the last entry.
  const context = last?.role === "EVENT" && last.text.startsWith(CLOUD_CONTEXT_MARKER) ? last : undefined;
  const first = (last?.sequence ?? 0) + (context ? 0 : 1);
  const added = cloudTranscriptFromHistory(
    entries.map((entry, index) => ({ ...entry, sequence: first + index, at: now }) as StructuredHistoryEntry),
  );
  if (context && entries.length > 0)
    added.push({ ...context, details: context.details ?? undefined, sequence: first + entries.length });
  const title = createTranslator(locale)("assistantChannels.cloudConversation");
  // A desktop that was at work in it may only be asleep.
  if (current && current.origin !== CLOUD_ASSISTANT_ORIGIN)
    void endTaskLeases(plane, { ...owner, reference: id });
  return writeSession(plane, owner, id, {
    origin: CLOUD_ASSISTANT_ORIGIN,
    title: current?.title ?? title,
    prompt: current?.prompt ?? title,
    state,
    createdAt: current?.createdAt ?? now,
    updatedAt: Math.max(now, 1),
    ...(current && { expectedUpdatedAt: current.updatedAt }),
    transcript: {
      entries: added,
      ...(current && { base: { revision: current.revision, removed: [] } }),
    },
  });
}

/** As a desktop has left it that hasn't said that its turn has ended. */
function unfinishedAtDesktop(plane: ControlPlane, owner: WorkbenchOwnerScope) {
  const record = findSession(plane, owner, cloudAssistantSessionId(owner))?.record;
  const isOver =
    !record || record.origin === CLOUD_ASSISTANT_ORIGIN || isCloudWorkbenchSessionHandoffState(record.state);
  return isOver ? undefined : record;
}

/** A desktop is at work in it. One that crashed or sleeps has let its sandbox go, and can't say that its turn has ended. */
export function isConversationBusy(plane: ControlPlane, owner: WorkbenchOwnerScope): boolean {
  const record = unfinishedAtDesktop(plane, owner);
  return (
    record !== undefined &&
    (record.updatedAt > plane.now() - LEASE_LIFETIME_MS || holdsTaskLease(plane, owner, record.id))
  );
}

/** For whoever goes on in the place of a desktop that was cut off. Nobody else would think of its work. */
export const noteOnUnfinished = (plane: ControlPlane, owner: WorkbenchOwnerScope): readonly string[] =>
  unfinishedAtDesktop(plane, owner)
    ? [
        "The member's computer went to sleep or off while it worked on what they had asked there last. That is unfinished, and doesn't go on by itself: unless this message settles it, say so at the end of your answer.",
      ]
    : [];

/** Begins the id of a message that has allowed something: its addresses were read before. */
export const ALLOWING_MESSAGE_PREFIX = "assistant-channel:allowed:";

/** What the member's phone and the assistant have sent each other, the oldest first. A desktop's own files aren't here. */
export function earlierFiles(plane: ControlPlane, owner: WorkbenchOwnerScope): FileRecord[] {
  const found = findSession(plane, owner, cloudAssistantSessionId(owner));
  if (!found) return [];
  const rows = plane.sql.all`SELECT attachment.value ->> '$.id' AS id
    FROM cloud_session_entries, json_each(iif(json_valid(details), details -> '$.attachments', NULL)) AS attachment
    WHERE session = ${found.key} AND role IN ('USER', 'ASSISTANT') ORDER BY sequence, attachment.key`;
  return rows.flatMap((row) => {
    const file = findFile(plane, String(row["id"]));
    return file?.workspaceId === owner.workspaceId && file.ownerAccountId === owner.actorId ? file : [];
  });
}

/** The oldest first, with what may still count as typed. */
export function earlierMessages(plane: ControlPlane, owner: WorkbenchOwnerScope) {
  const found = findSession(plane, owner, cloudAssistantSessionId(owner));
  if (!found) return [];
  const timeOf = saidTimesFor(plane, owner);
  return plane.sql
    .all`SELECT at, role, text, iif(json_valid(details), details ->> '$.userText', NULL) AS typed,
      (SELECT json_group_array(value ->> '$.name')
        FROM json_each(iif(json_valid(details), details -> '$.attachments', NULL))) AS files,
      iif(json_valid(details), details ->> '$.messageId', NULL) AS message_id
    FROM cloud_session_entries
    WHERE session = ${found.key} AND role IN ('USER', 'ASSISTANT') AND (text <> '' OR files <> '[]')
    ORDER BY sequence`.map((row) => {
    const [role, text] = [String(row["role"]), String(row["text"])];
    const typed = String(row["typed"] ?? text);
    const isKnown = String(row["message_id"]).startsWith(ALLOWING_MESSAGE_PREFIX);
    const createdAt = Number(row["at"]);
    const files = JSON.parse(String(row["files"])) as string[];
    const at = timeOf(createdAt);
    return {
      role,
      at,
      createdAt,
      text,
      userText: typed,
      files,
      said: { text: typed, ...(isKnown && { userText: typed }) },
    };
  });
}
