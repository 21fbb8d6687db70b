/*
 * Moves orchestrations through delete, restore, purge and disable, singly or as a batch, and
 * reads, activates and confirms their published versions. The four single moves come from one
 * factory and differ in the API method they name and in one version check. Where arguments are
 * checked, this happens before the workspace is opened, so a refused request makes no call. The
 * moves, the batch and the activation use accessContext; the rest use context.
 */
import type { NamedInput } from "../../shared/ipc/contract.ts";
import type { orchestrationsRequests } from "../../shared/orchestrations/requests.ts";
import type { LifecycleAction, LifecycleItem } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { requireOrchestrationId, requireUuid, withEncodedErrors, type OrchestrationScope } from "./scope.ts";

/**
 * Puts the version in double quotes, the form of a strong HTTP entity tag: 3 becomes "3" with the
 * quotes included. It only formats and does not check the number.
 */
const tagOf = (version: number) => `"${version}"`;

function requireVersion(version: number): void {
  if (!isCount(version)) throw new Error("DESKTOP_ORCHESTRATION_VERSION_INVALID");
}

/**
 * These names also index the api in move, so each must be an API method that takes an
 * orchestration id and a tag.
 */
type Move = "deleteOrchestration" | "restoreOrchestration" | "purgeOrchestration" | "disableOrchestration";

export function lifecycleOperations({ context, accessContext }: OrchestrationScope) {
  const move =
    (operation: Move) =>
    async (workspaceId: string, orchestrationId: string, version: number): Promise<void> => {
      requireOrchestrationId(orchestrationId);
      // Only delete checks the version here; the other three go on to the call without this step.
      if (operation === "deleteOrchestration") requireVersion(version);
      const { api } = await accessContext(workspaceId);
      await withEncodedErrors(() => api[operation](orchestrationId, tagOf(version)));
    };

  return {
    /** Into the trash. */
    delete: move("deleteOrchestration"),
    restore: move("restoreOrchestration"),
    purge: move("purgeOrchestration"),
    disable: move("disableOrchestration"),

    async applyLifecycleBatch(
      workspaceId: string,
      action: LifecycleAction,
      items: readonly LifecycleItem[],
    ): Promise<void> {
      // Every item is checked before the single call, so one bad id or version stops the batch
      // with nothing sent. An empty list passes the loop and is sent as it is.
      for (const { id, expectedVersion } of items) {
        requireOrchestrationId(id);
        requireVersion(expectedVersion);
      }
      const { api } = await accessContext(workspaceId);
      await withEncodedErrors(() => api.applyOrchestrationLifecycleBatch({ action, items }));
    },

    async activatePublishedVersion(
      workspaceId: string,
      orchestrationId: string,
      snapshotId: string,
      _locale?: Locale,
    ): Promise<void> {
      requireOrchestrationId(orchestrationId);
      requireUuid(snapshotId, "DESKTOP_ORCHESTRATION_VERSION_ID_INVALID");
      const { api } = await accessContext(workspaceId);
      await api.activatePublishedOrchestrationVersion(orchestrationId, snapshotId);
    },

    async confirmVersion(workspaceId: string, orchestrationId: string, snapshotId: string): Promise<void> {
      requireOrchestrationId(orchestrationId);
      requireUuid(snapshotId, "DESKTOP_ORCHESTRATION_VERSION_ID_INVALID");
      // Confirming opens the workspace with context, whereas activating a version goes through
      // accessContext.
      const { api } = await context(workspaceId);
      await api.confirmOrchestrationVersionV1(orchestrationId, snapshotId);
    },

    async loadActivePublishedVersion(workspaceId: string, orchestrationId: string, _locale: Locale) {
      const { api } = await context(workspaceId);
      return api.loadActivePublishedOrchestrationVersion(orchestrationId);
    },

    async loadCallContract(workspaceId: string, orchestrationId: string, _locale: Locale) {
      const { api } = await context(workspaceId);
      return api.loadOrchestrationCallContract(orchestrationId);
    },

    // The two ids and the locale are taken out by name, so the rest object holds only the fields
    // of the page request. Naming the unused locale is what keeps it out of that request.
    async loadPublishedVersionPage({
      workspaceId,
      orchestrationId,
      locale: _locale,
      ...request
    }: NamedInput<typeof orchestrationsRequests, "loadPublishedVersionPage">) {
      const { api } = await context(workspaceId);
      return api.loadPublishedOrchestrationVersionPage(orchestrationId, request);
    },
  };
}
