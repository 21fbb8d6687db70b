/*
 * Asks the control plane for an authorization page and opens it in the browser. Both flows share
 * begin and differ only in their Connection: where the web application takes over, which call
 * starts the flow, which response field holds the address and which codes report a failure.
 * Nothing is returned, as the flow ends outside this process.
 */
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { WorkspaceScope } from "../identity/workspaceScope.ts";
import { safeDesktopApplicationUrl } from "../shell/endpoints.ts";
import { requireAuthorization, webApplicationUrl, type ProductSettingsCore } from "./core.ts";

/** A code of the control plane's own; the client makes one of the HTTP status when there is none. */
const PROBLEM_CODE = /^(?!CONTROL_PLANE_HTTP_)[A-Z][A-Z0-9_]{2,100}$/;

interface Connection {
  readonly returnPath: (slug: string) => string;
  readonly start: (scope: WorkspaceScope, returnTo: string) => Promise<unknown>;
  /** The field of the response that holds the authorization page. */
  readonly field: string;
  /**
   * Replaces failures that have no code of the control plane's own.
   */
  readonly failed: string;
  readonly urlInvalid: string;
}

/** Starts flows that go on in the system browser and end in the web application. */
export function connections(core: ProductSettingsCore) {
  const { client } = core;

  async function begin(workspaceId: string, { returnPath, start, field, failed, urlInvalid }: Connection) {
    // Also used at the end to open the page, so the return address and the browser call belong to
    // the same sign-in.
    const authorization = requireAuthorization(core);
    const scope = await core.managementScope(workspaceId);
    const returnTo = webApplicationUrl(authorization, returnPath(scope.workspace.slug));
    // Errors that aren't control plane failures pass through untouched. For the others the code
    // decides: one such as CONTROL_PLANE_HTTP_502 says only the status, so it is replaced by the
    // flow's own code with the failure kept as its cause.
    const response = await start(scope, returnTo).catch((cause: unknown) => {
      if (!(cause instanceof ControlPlaneFailure)) throw cause;
      // An invalid response is treated like one without an address, so it ends in the urlInvalid
      // error below.
      if (cause.code === "CONTROL_PLANE_RESPONSE_INVALID") return undefined;
      throw PROBLEM_CODE.test(cause.code) ? cause : new Error(failed, { cause });
    });
    // This is false for a response that is no record; like any value that isn't text, it becomes
    // an empty address and still goes through the URL check.
    const address = isRecord(response) && response[field];
    await authorization.open(safeDesktopApplicationUrl(isString(address) ? address : "", urlInvalid).href);
  }

  return {
    beginGitConnection: (workspaceId: string) =>
      begin(workspaceId, {
        returnPath: (slug) => workspaceHref(slug, settingsTabRoute("github")),
        start: ({ tenantId, bearer }, returnTo) =>
          client.beginGitConnectionV1(tenantId, workspaceId, { provider: "GITHUB", returnTo }, bearer),
        field: "authorizationUrl",
        failed: "DESKTOP_GIT_CONNECTION_BEGIN_FAILED",
        urlInvalid: "DESKTOP_GIT_AUTHORIZATION_URL_INVALID",
      }),

    beginMessagingInstallation: (workspaceId: string) =>
      begin(workspaceId, {
        // The slug travels as a query parameter, and URLSearchParams escapes it.
        returnPath: (workspace) => `/integrations/callback?${new URLSearchParams({ workspace }).toString()}`,
        start: ({ tenantId, bearer }, returnTo) =>
          client.beginMessagingInstallationV1(
            tenantId,
            workspaceId,
            { provider: "FEISHU", returnTo },
            bearer,
          ),
        field: "authorizationUri",
        failed: "DESKTOP_MESSAGING_INSTALLATION_BEGIN_FAILED",
        urlInvalid: "DESKTOP_MESSAGING_AUTHORIZATION_URL_INVALID",
      }),
  };
}
