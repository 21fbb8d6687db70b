/*
 * Takes untyped input from the caller, parses it against the call's schema and sends the parsed
 * call to the control plane with the tenant and bearer of the workspace's management scope. Input
 * that doesn't parse is never sent. Replies go back as they came, except for the open platform's
 * configuration.
 */
import { openPlatformCall } from "@corvane/client-sdk/productSettings/openPlatform.ts";
import { organizationSyncCall } from "@corvane/client-sdk/productSettings/organizationSync.ts";
import { workspacePersonnelCall } from "@corvane/client-sdk/productSettings/personnel.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { requireAuthorization, webApplicationUrl, type ProductSettingsCore } from "./core.ts";

/** Calls that the host only validates, authenticates and forwards. */
export function administrationCalls(core: ProductSettingsCore) {
  const { client, managementScope } = core;
  return {
    async openPlatform(workspaceId: string, input: unknown): Promise<unknown> {
      const call = parse(openPlatformCall, input, "OPEN_PLATFORM_CALL_INVALID");
      const { tenantId, bearer } = await managementScope(workspaceId);
      // Fetched for each action, before the call goes out, although only the configuration reply
      // uses it.
      const authorization = requireAuthorization(core);
      const result = await client.executeOpenPlatformCallV1(tenantId, workspaceId, call, bearer);
      // Other actions, and a configuration reply that is no record, pass through unchanged.
      if (call.action !== "configuration" || !isRecord(result)) return result;
      const { apiBaseUrl } = result;
      // The reply is rebuilt from two fields, so whatever else it holds is dropped. A missing,
      // empty or non-text API address is replaced by the one this host is signed in to.
      return {
        apiBaseUrl: isString(apiBaseUrl) && apiBaseUrl !== "" ? apiBaseUrl : authorization.apiUrl,
        documentationUrl: webApplicationUrl(authorization, "/openapi"),
      };
    },

    async workspacePersonnel(workspaceId: string, input: unknown): Promise<unknown> {
      const { tenantId, bearer } = await managementScope(workspaceId);
      const call = parse(workspacePersonnelCall, input, "WORKSPACE_PERSONNEL_CALL_INVALID");
      return client.executeWorkspacePersonnelCallV1(tenantId, workspaceId, call, bearer);
    },

    async organizationSync(workspaceId: string, input: unknown): Promise<unknown> {
      const call = parse(organizationSyncCall, input, "ORGANIZATION_SYNC_CALL_INVALID");
      const { tenantId, bearer } = await managementScope(workspaceId);
      return client.executeOrganizationSyncCallV1(tenantId, workspaceId, call, bearer);
    },
  };
}
