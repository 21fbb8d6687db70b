import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
import type { WorkDevelopmentInput } from "@corvane/client-sdk/quickCreate/development.ts";
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import { workItemRequest } from "@corvane/client-sdk/workItems/fallbackTitle.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { Alert } from "@corvane/product-ui/components/feedback/Alert.tsx";
import { FormError } from "@corvane/product-ui/components/forms/FormError.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { RepositoryButton } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import Play from "lucide-react/icons/play";
import { useState } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { askOrchestrationEntry, entryWithFileIds, filesOfEntry } from "./orchestrationEntry.ts";
import { useDraftAttachments } from "./useDraftAttachments.ts";
import { useDevelopmentInput } from "./useDevelopmentInput.ts";

interface DesktopExecutionPreparationProps {
  readonly workItemId: string;
  readonly files: readonly WorkItemFile[];
  readonly version: number;
  readonly onChanged: () => unknown;
}

/** For an item whose agent waits for its files or a repository; nothing for any other. Key it by the item. */
export function DesktopExecutionPreparation({
  workItemId,
  files,
  version,
  onChanged,
}: DesktopExecutionPreparationProps) {
  const t = useTranslate();
  const { quickCreate, workItems } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const repository = useDevelopmentInput(workItemId, files);
  const [development, setDevelopment] = useState<WorkDevelopmentInput>();
  const load = () => quickCreate.loadExecutionPreparation(workspaceId, workItemId);
  const key = ["quickCreate", "preparation", workItemId] as const;
  const pending = useQuery({ key: [...key, version], load, keepPrevious: true }).data?.pending;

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
    if (!sent.completed) throw sent.error;
    return entryWithFileIds(entry, uploadedId);
  }
  const start = useMutation(
    async () => {
      const assigned = (await load()).pending?.assignee;
      const isFlow = assigned?.type === "ORCHESTRATION";
      const entry = isFlow ? await askEntry(assigned.id) : undefined;
      if (isFlow && !entry) return;
      // Files may have been added since the panel was loaded.
      const { pending: waiting, expectedVersion, attachmentGenerationDigest } = await load();
      if (!waiting) return;
      const { assignee, conversationExecution, executionLocationOverride, creationKey } = waiting;
      await quickCreate.finalizeAssignment(
        workspaceId,
        workItemId,
        expectedVersion,
        assignee,
        entry,
        conversationExecution,
        executionLocationOverride,
        creationKey,
        development,
        attachmentGenerationDigest,
      );
    },
    {
      invalidates: [key],
      inlineError: true,
      onSuccess: () => void onChanged(),
      onError: () => setDevelopment(undefined),
    },
  );

  if (!pending) return null;
  return (
    <Alert tone="info" title={t("work.preparation.title", { name: pending.assigneeName })}>
      <p className="text-sm">
        {development
          ? t("work.preparation.attached", {
              name: development.repositoryRef,
              commit: development.baseCommit.slice(0, 8),
            })
          : t(pending.canFinalize ? "work.preparation.hint" : "work.preparation.waitsForCreator")}
      </p>
      {pending.canFinalize && (
        <div className="mt-2 mb-0.5 flex flex-wrap gap-2">
          <Button
            size="compact"
            tone="primary"
            icon={Play}
            busy={start.isPending}
            onClick={() => start.mutate()}
          >
            {t("work.preparation.start")}
          </Button>
          <RepositoryButton
            {...repository}
            onAttached={(input) => {
              setDevelopment(input);
              void onChanged();
            }}
          />
        </div>
      )}
      <FormError text={start.failure && t(quickCreateErrorKey(start.failure.error))} className="mt-2" />
    </Alert>
  );
}
