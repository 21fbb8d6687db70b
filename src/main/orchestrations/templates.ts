/*
 * Serves the template requests of a workspace, from paging and creating to refreshing, deleting
 * and restoring. Each method gets an API client through one of the three scope functions and then
 * makes a single call on it, so nothing is kept between requests. Paging goes through `context`,
 * the two system template methods through `manageContext`, and the rest through `accessContext`.
 */
import type {
  OrchestrationTemplateInput,
  OrchestrationTemplatePageRequest,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { definitionBasics } from "./definitions.ts";
import { requireUuid, strongVersion, withEncodedErrors, type OrchestrationScope } from "./scope.ts";

/**
 * Callers run this before they ask for a context, so a malformed id fails with this code and
 * nothing is requested.
 */
const requireTemplateId = (id: string) => requireUuid(id, "DESKTOP_ORCHESTRATION_TEMPLATE_ID_INVALID");

export function templateOperations({ context, accessContext, manageContext }: OrchestrationScope) {
  return {
    async loadTemplatePage(workspaceId: string, request: OrchestrationTemplatePageRequest, locale: Locale) {
      const { api } = await context(workspaceId);
      return api.loadOrchestrationTemplatePage(locale, request);
    },

    async createFromTemplate(
      workspaceId: string,
      templateVersionId: string,
      _sourceDefinitionId: string,
      name: string,
      description: string,
    ) {
      // The id of a template version goes through the same check, so a malformed one is reported
      // with the template id's code.
      requireTemplateId(templateVersionId);
      const { api } = await accessContext(workspaceId);
      return api.createOrchestrationFromTemplate(templateVersionId, definitionBasics(name, description));
    },

    async createTemplate(
      workspaceId: string,
      orchestrationId: string,
      definitionVersion: number,
      input: OrchestrationTemplateInput,
      _locale?: Locale,
    ): Promise<void> {
      const { api } = await accessContext(workspaceId);
      // `input` is spread last, so a field of the same name in it would win over the two
      // arguments.
      const draft = { orchestrationId, definitionVersion, ...input };
      // Just the API call runs inside the wrapper. A failure to get the access context reaches the
      // caller as it is.
      await withEncodedErrors(() => api.createOrchestrationTemplate(draft));
    },

    async updateTemplate(
      workspaceId: string,
      templateId: string,
      templateVersion: number,
      input: OrchestrationTemplateInput,
    ): Promise<void> {
      const { api } = await accessContext(workspaceId);
      await api.updateOrchestrationTemplate(templateId, strongVersion(templateVersion), input);
    },

    async refreshTemplate(
      workspaceId: string,
      templateId: string,
      templateVersion: number,
      sourceDefinitionVersion: number,
      _locale?: Locale,
    ): Promise<void> {
      const { api } = await accessContext(workspaceId);
      // Two versions travel with a refresh: the template's, which goes through `strongVersion`,
      // and the source definition's, which stays a plain number.
      const source = { sourceDefinitionVersion };
      await withEncodedErrors(() =>
        api.refreshOrchestrationTemplate(templateId, strongVersion(templateVersion), source),
      );
    },

    async deleteTemplate(workspaceId: string, templateId: string, templateVersion: number): Promise<void> {
      const { api } = await accessContext(workspaceId);
      await api.deleteOrchestrationTemplate(templateId, strongVersion(templateVersion));
    },

    async editSystemTemplate(workspaceId: string, templateId: string, name: string, description: string) {
      requireTemplateId(templateId);
      const { api } = await manageContext(workspaceId);
      return api.editSystemOrchestrationTemplate(templateId, definitionBasics(name, description));
    },

    async restoreSystemTemplate(workspaceId: string, templateId: string): Promise<void> {
      requireTemplateId(templateId);
      const { api } = await manageContext(workspaceId);
      await api.restoreSystemOrchestrationTemplate(templateId);
    },
  };
}
