import {
  MAX_ANNOUNCEMENT_FILES,
  MAX_ANNOUNCEMENT_LENGTH,
  NEWEST_SEQUENCE,
  type PublishMode,
} from "@corvane/client-sdk/groupChats/records.ts";
import type { AnnouncementInput } from "../../shared/groupChats/payloads.ts";
import { groupChatCode, requireId, requireText, strongTag, type GroupChatContext } from "./context.ts";
import { withUploads } from "./files.ts";
import { loadDetail, parseRoom } from "./rooms.ts";

export async function publishAnnouncement(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  { content, publishMode, existingFileIds, attachments }: AnnouncementInput,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  const text = requireText(content, MAX_ANNOUNCEMENT_LENGTH, "ANNOUNCEMENT_INVALID");
  if (existingFileIds.length + attachments.length > MAX_ANNOUNCEMENT_FILES)
    throw new Error(groupChatCode("ANNOUNCEMENT_ATTACHMENTS_INVALID"));
  for (const id of existingFileIds) requireId(id, "ANNOUNCEMENT_ATTACHMENT_INVALID");
  const scope = await core.context(workspaceId);
  const { room } = await loadDetail(scope, roomId);
  await withUploads(core, scope, attachments, async (uploadedIds) => ({
    result: await scope.api.publishGroupChatAnnouncementV1(roomId, strongTag(room), {
      clientMessageId: core.createMessageId(),
      content: text,
      publishMode,
      fileIds: [...existingFileIds, ...uploadedIds],
    }),
  }));
}

/** New text for the current files. */
export async function updateAnnouncement(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  content: string,
  publishMode: PublishMode,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  const text = content.trim();
  if (text === "" || text.length > MAX_ANNOUNCEMENT_LENGTH)
    throw new Error(groupChatCode("ANNOUNCEMENT_INVALID"));
  const { api } = await core.context(workspaceId);
  const { group, announcement } = await api.getGroupChatV1(roomId, NEWEST_SEQUENCE, 1, 0, "");
  await api.publishGroupChatAnnouncementV1(roomId, strongTag(parseRoom(group)), {
    clientMessageId: core.createMessageId(),
    content: text,
    publishMode,
    fileIds: announcement?.attachments.map(({ id }) => id).filter(Boolean) ?? [],
  });
}
