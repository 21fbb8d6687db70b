/*
 * Builds the operations that carry a page's requests to the control plane API of one workspace.
 * Each method opens the workspace with context(workspaceId), takes the api from it and makes its
 * call there, keeping no state between calls. Checks on ids and argument combinations come before
 * the context is opened, so a bad request ends without a call. Some methods run their call inside
 * withEncodedErrors, while others let a rejection pass through as it is.
 */
import type {
  InstructionPreview,
  InstructionPreviewRequest,
} from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import { entryFormSchema } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import { ORCHESTRATION_RESPONSE_INVALID } from "@corvane/client-sdk/orchestrations/recordRules.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { loadOrchestrationResources } from "@corvane/client-sdk/orchestrations/resources.ts";
import type {
  ComponentAvailability,
  OrchestrationDefinitionPageRequest,
  OrchestrationDetailData,
  OrchestrationListData,
  TransferRequest,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { loadRuns } from "./definitions.ts";
import { requireOrchestrationId, requireUuid, withEncodedErrors, type OrchestrationScope } from "./scope.ts";

export function collectionOperations({ context }: OrchestrationScope) {
  return {
    async loadProductList(
      workspaceId: string,
      locale: Locale,
      overviewOnly = false,
    ): Promise<OrchestrationListData> {
      const { api } = await context(workspaceId);
      // Both loads start together, and a failure of either rejects the whole list. With
      // overviewOnly the second slot holds plain undefined, which Promise.all passes through at
      // once.
      const [list, resources] = await Promise.all([
        api.loadOrchestrationList(locale),
        overviewOnly ? undefined : loadOrchestrationResources(api, workspaceId, locale),
      ]);
      // Spreading undefined adds no fields, so an overview is the list alone. Otherwise a resource
      // field replaces a list field of the same name.
      return { ...list, ...resources };
    },

    async loadDefinitionPage(
      workspaceId: string,
      request: OrchestrationDefinitionPageRequest,
      _locale: Locale,
    ) {
      const { api } = await context(workspaceId);
      return api.loadOrchestrationDefinitionPage(request);
    },

    async loadProductDetail(
      workspaceId: string,
      orchestrationId: string,
      locale: Locale,
      runId?: string,
      coreOnly = false,
    ): Promise<OrchestrationDetailData> {
      // Checking a run needs the list of runs, which a core-only load is meant to spare, so the
      // two arguments exclude each other. Only undefined counts as no run.
      if (coreOnly && runId !== undefined) throw new Error("IPC_PAYLOAD_INVALID");
      requireOrchestrationId(orchestrationId);
      const scope = await context(workspaceId);
      return withEncodedErrors(async () => {
        const [detail, resources, runs] = await Promise.all([
          scope.api.loadOrchestrationDetail(orchestrationId),
          coreOnly ? undefined : loadOrchestrationResources(scope.api, workspaceId, locale),
          runId === undefined ? undefined : loadRuns(scope, orchestrationId),
        ]);
        // The runs serve this check alone and are not part of the answer. loadRuns keeps only runs
        // of this orchestration, so the id of another orchestration's run is refused too. An
        // orchestration without runs gives [], which is truthy, so some() returns false and any
        // runId is refused.
        if (runs && !runs.some(({ id }) => id === runId))
          throw new Error("DESKTOP_ORCHESTRATION_RUN_SCOPE_DENIED");
        return { ...detail, ...resources };
      });
    },

    async loadWorkbenchOrchestrationEntryInput(workspaceId: string, id: string) {
      requireUuid(id, "IPC_PAYLOAD_INVALID");
      const { api } = await context(workspaceId);
      const form = await withEncodedErrors(() => api.getOrchestrationEntryInputV1(id));
      // The form is parsed after withEncodedErrors has settled, so a malformed answer fails with
      // the response code given here and does not pass through the wrapper.
      return parse(entryFormSchema, form, ORCHESTRATION_RESPONSE_INVALID);
    },

    async loadComponentCatalog(workspaceId: string, locale: Locale) {
      const { api } = await context(workspaceId);
      return api.loadOrchestrationComponentCatalog(locale);
    },

    async setComponentPolicy(
      workspaceId: string,
      componentKey: string,
      availability: ComponentAvailability,
      reason: string,
    ): Promise<void> {
      const { api } = await context(workspaceId);
      // Awaited but not returned, so the answer of the control plane does not reach the page.
      await api.setOrchestrationComponentPolicy(componentKey, { availability, reason });
    },

    async clearComponentPolicy(workspaceId: string, componentKey: string): Promise<void> {
      const { api } = await context(workspaceId);
      await api.clearOrchestrationComponentPolicy(componentKey);
    },

    async transfer(workspaceId: string, request: TransferRequest, _locale: Locale) {
      const { api } = await context(workspaceId);
      return withEncodedErrors(() => api.transferOrchestrations(request));
    },

    async optimizePrompt(
      workspaceId: string,
      prompt: string,
      provider: string,
      modelId: string,
      _locale: Locale,
    ): Promise<string> {
      const { api } = await context(workspaceId);
      // The prompt is unwrapped inside the callback, so a failure while reading the answer goes
      // through withEncodedErrors as well.
      return withEncodedErrors(
        async () => (await api.optimizeOrchestrationPrompt({ prompt, provider, modelId })).prompt,
      );
    },

    async previewInstruction(
      workspaceId: string,
      prompt: string,
      provider: string,
      modelId: string,
      _locale: Locale,
      instructionContext: unknown,
    ): Promise<InstructionPreview> {
      const { api } = await context(workspaceId);
      return withEncodedErrors(() =>
        api.previewOrchestrationInstruction({
          prompt,
          provider,
          modelId,
          // The control plane checks it.
          instructionContext: instructionContext as InstructionPreviewRequest["instructionContext"],
        }),
      );
    },

    async loadWorkspaceAccess(workspaceId: string) {
      const { api } = await context(workspaceId);
      return withEncodedErrors(() => api.loadOrchestrationWorkspaceAccess());
    },
  };
}
