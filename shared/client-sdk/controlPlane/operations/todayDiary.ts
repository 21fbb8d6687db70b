/*
 * Describes the requests that list, save and delete diary entries, addressed by the date in the
 * path, with writes carrying an entity tag.
 */
import { diaryContent, type TodayDiaryEntry, type TodayDiaryPage } from "../../todayHome/diary.ts";
import { body, entityTag, operation } from "../operation.ts";

/**
 * Has a workspace but no tenant, so the operations name only workspaceId.
 */
const DIARY = "/v1/workspaces/{workspaceId}/today/diary";

/** The member's own: nobody else reads or writes it. */
export const todayDiaryOperations = {
  listTodayDiaryV1: operation(`GET ${DIARY}`, "workspaceId", "before", "limit").returns<TodayDiaryPage>(),
  saveTodayDiaryEntryV1: operation(
    `PUT ${DIARY}/{date}`,
    "workspaceId",
    "date",
    entityTag,
    body(diaryContent),
  )
    .role("VIEWER")
    .returns<TodayDiaryEntry>(),
  deleteTodayDiaryEntryV1: operation(`DELETE ${DIARY}/{date}`, "workspaceId", "date", entityTag).role(
    "VIEWER",
  ),
};
