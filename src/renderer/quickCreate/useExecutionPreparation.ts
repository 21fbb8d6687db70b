/*
 * Shows who has yet to begin on a work item, and starts one of them by creation key. A start never
 * relies on the preparation on display: it loads a fresh one to learn whether an orchestration
 * needs its entry form filled in, and another after the form, which may have been open for long.
 */
import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
import type { WorkDevelopmentInput } from "@corvane/client-sdk/quickCreate/development.ts";
import type { WorkExecutionPreparation } from "@corvane/client-sdk/quickCreate/records.ts";
import { workItemRequest } from "@corvane/client-sdk/workItems/fallbackTitle.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { askOrchestrationEntry, entryWithFileIds, filesOfEntry } from "./orchestrationEntry.ts";
import { useDraftAttachments } from "./useDraftAttachments.ts";

/**
 * Either field may be absent: with no `pending` and no `unstarted` the search runs over
 * `[undefined]` and finds nothing.
 */
const findStart = ({ pending, unstarted = [] }: WorkExecutionPreparation, creationKey: string) =>
  [pending, ...unstarted].find((each) => each?.creationKey === creationKey);

/** Who is to work on an item and has not begun, and a function that starts one of them. */
export function useExecutionPreparation(workItemId: string, version: number) {
  const { quickCreate, workItems } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const load = () => quickCreate.loadExecutionPreparation(workspaceId, workItemId);
  // Under the item's key: whatever changes it may also change this.
  const key = ["workItems", "detail", workItemId, "preparation"] as const;
  // A new version makes a new key and so a new load, while the previous answer stays on display.
  const preparation = useQuery({ key: [...key, version], load, keepPrevious: true }).data;

  const { upload, uploadedId, batch } = useDraftAttachments();
  /** Undefined when the user gives up. The form's files become the item's. */
  async function askEntry(orchestrationId: string) {
    const item = await workItems.get(workspaceId, workItemId);
    const entry = await askOrchestrationEntry(orchestrationId, workItemRequest(item));
    if (!entry) return undefined;
    const sent = await uploadFilesWithRecovery(
      filesOfEntry(entry),
      (file, batchId) => upload(workItemId, file, batchId),
      batch(workItemId, item.desensitizationEnabled === true),
    );
    // A failed upload ends the start before anything is finalized.
    if (!sent.completed) throw sent.error;
    // The entry must still hold the `File` objects uploaded above, as their ids are looked up by
    // object.
    return entryWithFileIds(entry, uploadedId);
  }

  async function start(creationKey: string, development?: WorkDevelopmentInput): Promise<void> {
    const assigned = findStart(await load(), creationKey)?.assignee;
    const isFlow = assigned?.type === "ORCHESTRATION";
    const entry = isFlow ? await askEntry(assigned.id) : undefined;
    if (isFlow && !entry) return;
    // Files may have been added since the panel was loaded.
    const latest = await load();
    const waiting = findStart(latest, creationKey);
    // It may have been started elsewhere while the form was open.
    if (!waiting) return;
    // The version, the digest and the assignee all come from the latest load, so they describe the
    // same moment.
    await quickCreate.finalizeAssignment(
      workspaceId,
      workItemId,
      latest.expectedVersion,
      waiting.assignee,
      entry,
      waiting.conversationExecution,
      waiting.executionLocationOverride,
      creationKey,
      development,
      latest.attachmentGenerationDigest,
    );
  }
  return { key, preparation, start };
}
