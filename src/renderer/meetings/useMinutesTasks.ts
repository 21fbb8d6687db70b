import { WorkspaceMemberNamesProvider } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { Meetings } from "@corvane/product-ui/meetings/context.ts";
import { workItemOfTask } from "@corvane/product-ui/meetings/rules/minutesTasks.ts";
import { requestProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { use } from "react";

/** Opens the main window's dialog for a new work item with what somebody has taken on in a meeting. */
export function useMinutesTasks(): NonNullable<Meetings["onCreateTask"]> {
  const t = useTranslate();
  const { profiles } = use(WorkspaceMemberNamesProvider);
  return useStableCallback((...task: Parameters<NonNullable<Meetings["onCreateTask"]>>) =>
    requestProductQuickCreate(workItemOfTask(...task, profiles, t)),
  );
}
