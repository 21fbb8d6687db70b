/*
 * Feeds the guardrails page from three separate queries: the policy lists, the execution location
 * and the member counts by role. Because they are separate, the location can still be shown when
 * the lists fail to load.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductGuardrailsPage } from "@corvane/product-ui/governance/guardrails/ProductGuardrailsPage.tsx";
import { EXECUTION_LOCATION_KEY } from "@corvane/product-ui/governance/guardrails/Rules.tsx";
import { GUARDRAILS_KEY } from "@corvane/product-ui/governance/guardrails/useRuleEdit.ts";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

/** Other people's private runs send an administrator no events. */
const POLL_MS = 15_000;

export function GuardrailsSection() {
  const { governance, memberships } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const { actorId } = useAccount();
  const guardrails = useQuery({
    key: GUARDRAILS_KEY,
    pollMs: POLL_MS,
    invalidateOn: [onWorkspaceEvents(id, ["guardrail_policy", "governance_incident"])],
    // The three requests fail as one, so a broken request can't pass for an empty list.
    async load() {
      const [policies, approvals, incidents] = await Promise.all([
        governance.listPolicies(),
        governance.listApprovals(),
        governance.listIncidents(),
      ]);
      return { policies, approvals, incidents };
    },
  });
  const location = useQuery({
    key: EXECUTION_LOCATION_KEY,
    load: () => governance.loadExecutionLocation(),
  });
  // Only the counts matter here, so a single member is asked for. Until they arrive both counts
  // fall back to 0, and 0 + 0 is not 1, so nobody is taken for the only administrator too early.
  const roles = useQuery({
    key: ["memberships", "roles"],
    load: async () => (await memberships.loadMemberDirectoryPage({ limit: 1 })).counts.byRole,
  }).data;
  return (
    <ProductGuardrailsPage
      api={governance}
      query={guardrails}
      location={location}
      draftKey={`guardrails:${actorId}:${id}`}
      isOnlyAdministrator={(roles?.["OWNER"] ?? 0) + (roles?.["ADMIN"] ?? 0) === 1}
    />
  );
}
