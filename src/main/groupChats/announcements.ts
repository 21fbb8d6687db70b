import {
  MAX_ANNOUNCEMENT_FILES,
  MAX_ANNOUNCEMENT_LENGTH,
  NEWEST_SEQUENCE,
  type PublishMode,
} from "@corvane/client-sdk/groupChats/records.ts";
import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { AnnouncementInput } from "../../shared/groupChats/payloads.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { groupChatCode, requireId, requireText, strongTag, type GroupChatContext } from "./context.ts";
import { withUploads } from "./files.ts";
import { parseRoom } from "./rooms.ts";

/** Another try after a lost response tells nobody twice. */
const publishOnce = createRetryKeys();

/** What the user was shown of the announcement that they replace. */
export interface SeenAnnouncement {
  readonly content: string;
  readonly fileIds: readonly string[];
}

/** The room with its announcement as it stands now. */
async function loadAnnouncement({ api }: WorkspaceApiScope, roomId: string) {
  const { group, announcement } = await api.getGroupChatV1(roomId, NEWEST_SEQUENCE, 1, 0, "");
  const standing: SeenAnnouncement = {
    content: trimText(announcement?.content ?? ""),
    fileIds: announcement?.attachments.map(({ id }) => id).filter(Boolean) ?? [],
  };
  return { tag: strongTag(parseRoom(group)), standing };
}

const seenFields = ({ content, fileIds }: SeenAnnouncement) => ({ content: trimText(content), fileIds });

/** Replaces nothing that somebody else has published since, and the user hasn't seen. */
export async function publishAnnouncement(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  { content, publishMode, existingFileIds, attachments }: AnnouncementInput,
  seen: SeenAnnouncement,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  const text = requireText(content, MAX_ANNOUNCEMENT_LENGTH, "ANNOUNCEMENT_INVALID");
  if (existingFileIds.length + attachments.length > MAX_ANNOUNCEMENT_FILES)
    throw new Error(groupChatCode("ANNOUNCEMENT_ATTACHMENTS_INVALID"));
  for (const id of existingFileIds) requireId(id, "ANNOUNCEMENT_ATTACHMENT_INVALID");
  const scope = await core.context(workspaceId);
  const { tag, standing } = await loadAnnouncement(scope, roomId);
  const merged = requireMerged(seenFields(seen), { content: text, fileIds: existingFileIds }, standing);
  const added = attachments.map(({ fileName, bytes }) => [fileName, bytes.length]);
  await publishOnce(JSON.stringify([workspaceId, roomId, text, publishMode, added]), (clientMessageId) =>
    withUploads(core, scope, attachments, async (uploadedIds) => ({
      result: await scope.api.publishGroupChatAnnouncementV1(roomId, tag, {
        clientMessageId,
        content: merged.content,
        publishMode,
        fileIds: [...merged.fileIds, ...uploadedIds],
      }),
    })),
  );
}

/** New text for the current files. */
export async function updateAnnouncement(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  content: string,
  publishMode: PublishMode,
  seen: SeenAnnouncement,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  const text = trimText(content);
  if (text === "" || text.length > MAX_ANNOUNCEMENT_LENGTH)
    throw new Error(groupChatCode("ANNOUNCEMENT_INVALID"));
  const scope = await core.context(workspaceId);
  const { tag, standing } = await loadAnnouncement(scope, roomId);
  const merged = requireMerged(seenFields(seen), { ...seenFields(seen), content: text }, standing);
  await publishOnce(JSON.stringify([workspaceId, roomId, text, publishMode]), (clientMessageId) =>
    scope.api.publishGroupChatAnnouncementV1(roomId, tag, { ...merged, clientMessageId, publishMode }),
  );
}
