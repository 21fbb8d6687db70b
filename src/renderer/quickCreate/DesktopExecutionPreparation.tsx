/*
 * Offers to start an agent whose work item is still waiting, with or without a repository attached
 * first. The preparation hook supplies what is pending and the call that starts it; the repository
 * button yields a development input, which is held in local state until the start sends it along.
 * Both attaching and starting call onChanged, so that the owner can read the item again.
 */
import type { WorkDevelopmentInput } from "@corvane/client-sdk/quickCreate/development.ts";
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { Alert } from "@corvane/product-ui/components/feedback/Alert.tsx";
import { FormError } from "@corvane/product-ui/components/forms/FormError.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { RepositoryButton } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import Play from "lucide-react/icons/play";
import { useState } from "react";
import { useDevelopmentInput } from "./useDevelopmentInput.ts";
import { useExecutionPreparation } from "./useExecutionPreparation.ts";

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
  const repository = useDevelopmentInput(workItemId, files);
  // Undefined until a repository is attached, and the start then goes out without one.
  const [development, setDevelopment] = useState<WorkDevelopmentInput>();
  const { key, preparation, start: startOne } = useExecutionPreparation(workItemId, version);
  const pending = preparation?.pending;
  // With nothing pending this resolves without a call. Otherwise the creation key names which
  // waiting assignment is started.
  const start = useMutation(async () => pending && startOne(pending.creationKey, development), {
    invalidates: [key],
    inlineError: true,
    onSuccess: () => void onChanged(),
    // A failed start drops the attached repository, so the text returns to the hint and the next
    // try sends none unless it is attached again.
    onError: () => setDevelopment(undefined),
  });

  // Placed after the hooks, because React needs them to run in the same order on every render.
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
              // Kept for the later start; attaching alone starts nothing.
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
