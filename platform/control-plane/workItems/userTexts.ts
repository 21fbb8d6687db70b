import { storedUserText, type SaidText } from "@corvane/client-sdk/text/namedAddresses.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkItemUserTexts } from "@corvane/client-sdk/workItems/userTexts.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import type { WorkItem, WorkItemChange } from "./services.ts";

const FIELDS = ["title", "description", "acceptanceCriteria"] as const;

const NOTHING: WorkItemUserTexts = { title: "", description: "", acceptanceCriteria: "" };

/** Whether its texts are the caller's: made by them, of nothing that a run or others have said, and changed by nobody else. */
function isWrittenBy({ sql }: ControlPlane, { actorId }: WorkspaceCaller, item: WorkItem): boolean {
  if (item.createdBy !== actorId || item.originType) return false;
  return !sql.get`SELECT 1 FROM work_timeline WHERE work_item_id = ${item.id}
    AND type IN ('TITLE_CHANGED', 'DESCRIPTION_CHANGED', 'ACCEPTANCE_CRITERIA_CHANGED')
    AND record -> '$.actor' ->> 'id' <> ${actorId}`;
}

/** What the caller has typed of its texts. */
export const userTextsOf = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
): WorkItemUserTexts => (isWrittenBy(plane, caller, item) ? (item.userTexts ?? {}) : NOTHING);

const textOf = (item: WorkItem, field: (typeof FIELDS)[number]): string => [item[field]].flat().join("\n");

/** Its texts, each with what the caller has typed of it. */
export function textsOf(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): SaidText[] {
  const userTexts = userTextsOf(plane, caller, item);
  return FIELDS.map((field) => ({ text: textOf(item, field), userText: userTexts[field] }));
}

/** What has to be stored beside an item's texts once some of them have changed. */
export const changedUserTexts = (
  previous: WorkItem,
  item: WorkItem,
  change: WorkItemChange,
): WorkItemUserTexts =>
  present(
    Object.fromEntries(
      FIELDS.map((field) => [
        field,
        change[field] === undefined
          ? previous.userTexts?.[field]
          : storedUserText({ text: textOf(item, field), userText: change.userTexts?.[field] }),
      ]),
    ),
  );
