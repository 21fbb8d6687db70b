import {
  parseAutoApprovalActivityQuery,
  parseAutoApprovalAdminMutation,
  parseAutoApprovalMutation,
  parseAutoApprovalTrial,
  parseAutoApprovalWorkflowQuery,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import {
  autoApprovalRequests,
  externalTodoAuthorizationRequests,
  externalTodoRequests,
  unifiedTodoRequests,
} from "../../shared/externalTodos/requests.ts";
import { requestRows, requireService, unavailable } from "../requestRows.ts";

export const externalTodoRows = [
  ...requestRows(externalTodoRequests, "productSettings"),
  ...requestRows(externalTodoAuthorizationRequests, "productSettings", {
    // The companion joins a running authorisation, or first has the vendor's tool installed in a conversation.
    beginExternalTodoAuthorization:
      (service, { dependencies }) =>
      async (workspaceId, applicationId, locale) => {
        const companion = await requireService(dependencies, "digitalCompanion").load();
        if (!companion.authorizeTodayTodo) return unavailable();
        return companion.authorizeTodayTodo(workspaceId, applicationId, locale, service);
      },
  }),
  ...requestRows(unifiedTodoRequests, "productSettings"),
  ...requestRows(autoApprovalRequests, "productSettings", {
    getAutoApprovalActivity: (service) => (workspaceId, applicationId, query) =>
      service.getAutoApprovalActivity(workspaceId, applicationId, parseAutoApprovalActivityQuery(query)),
    trialAutoApproval: (service) => (workspaceId, applicationId, input) =>
      service.trialAutoApproval(workspaceId, applicationId, parseAutoApprovalTrial(input)),
    getAutoApprovalWorkflows: (service) => (workspaceId, applicationId, query) =>
      service.getAutoApprovalWorkflows(workspaceId, applicationId, parseAutoApprovalWorkflowQuery(query)),
    updateAutoApproval: (service) => (workspaceId, applicationId, version, mutation) =>
      service.updateAutoApproval(workspaceId, applicationId, version, parseAutoApprovalMutation(mutation)),
    updateAutoApprovalAdmin: (service) => (workspaceId, applicationId, version, mutation) =>
      service.updateAutoApprovalAdmin(
        workspaceId,
        applicationId,
        version,
        parseAutoApprovalAdminMutation(mutation),
      ),
  }),
];
