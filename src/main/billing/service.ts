import { readJsonResponse } from "@corvane/client-sdk/controlPlane/jsonResponse.ts";
import {
  loadBillingWorkspaceData,
  type BillingPort,
  type BillingWorkspaceData,
} from "@corvane/client-sdk/usage/billing.ts";
import { isFilledText, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { DEFAULT_API_URL, parseBareTransportUrl } from "../shell/endpoints.ts";

const MAX_DETAIL_LENGTH = 2000;

/** What the current workspace owes. The summary is read here, so that the token never reaches a page. */
export class DesktopBillingService {
  readonly #scope: ReturnType<typeof workspaceScope>;
  readonly #endpoint: string;
  readonly #fetch: typeof fetch;

  constructor(
    identity: ScopeIdentity,
    endpoint = process.env["CORVANE_API_URL"] ?? DEFAULT_API_URL,
    // Looked up with each call: start-up replaces it for the whole process.
    fetchImpl: typeof fetch = (...request) => globalThis.fetch(...request),
  ) {
    this.#endpoint = endpoint;
    this.#fetch = fetchImpl;
    this.#scope = workspaceScope(identity, {
      invalid: "DESKTOP_BILLING_WORKSPACE_INVALID",
      denied: "DESKTOP_BILLING_WORKSPACE_SCOPE_DENIED",
    });
  }

  async load(workspaceId: string): Promise<BillingWorkspaceData> {
    const { tenantId, bearer, state } = await this.#scope(workspaceId);
    const base = parseBareTransportUrl(this.#endpoint);
    if (!base) throw new Error("DESKTOP_BILLING_ENDPOINT_DENIED");
    return loadBillingWorkspaceData(this.#port(base, state.locale), bearer, tenantId, workspaceId);
  }

  #port(base: URL, locale: Locale): BillingPort {
    return {
      getBillingSnapshot: async (tenantId, workspaceId, bearer) => {
        const place = `tenants/${encodeURIComponent(tenantId)}/workspaces/${encodeURIComponent(workspaceId)}`;
        const response = await this.#fetch(new URL(`/v1/${place}/billing/summary`, base), {
          headers: { Authorization: `Bearer ${bearer}`, "Accept-Language": locale },
          redirect: "error",
        });
        const answer = await readJsonResponse(response);
        if (response.ok) return answer;
        const detail = valueAt(answer, "detail");
        throw new Error(
          isFilledText(detail) && detail.length <= MAX_DETAIL_LENGTH ? detail : "DESKTOP_BILLING_LOAD_FAILED",
        );
      },
    };
  }
}
