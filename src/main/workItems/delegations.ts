/*
 * Reads and decides the delegations of work items through the control plane client. Each method
 * first resolves the tenant and bearer through `context`, handing it the ids that the caller gave,
 * then sends its request and passes the answer through a parser, so callers get parsed records and
 * not raw responses. Methods that change a delegation also send the version that the caller
 * expects, and check version and text before the request goes out.
 */
import { requestText, responseList } from "@corvane/client-sdk/validation/checks.ts";
import {
  parseDelegationPlan,
  parseWorkDelegation,
  parseWorkDelegationPage,
} from "@corvane/client-sdk/workItems/delegations.ts";
import { RESPONSE_INVALID } from "@corvane/client-sdk/workItems/responses.ts";
import { requireVersion, type WorkItemsCore } from "./context.ts";

/**
 * `listDelegations` makes one request with this number and no cursor; `pageDelegations` is the way
 * to read further.
 */
const MAX_LISTED = 100;

export function workItemDelegations({ client, context }: WorkItemsCore) {
  // Accepting and cancelling take the same arguments and body, so one function builds both and
  // only the client operation differs.
  const decide =
    (operation: "acceptDelegationV1" | "cancelDelegationV1") =>
    async (workspaceId: string, delegationId: string, expectedVersion: number, reason: string) => {
      const { tenantId, bearer } = await context(workspaceId, delegationId);
      requireVersion(expectedVersion);
      const body = { expectedVersion, reason: requestText(reason, 500, "DESKTOP_DELEGATION_REASON_INVALID") };
      return parseWorkDelegation(await client[operation](tenantId, workspaceId, delegationId, body, bearer));
    };

  return {
    async listDelegations(workspaceId: string, workItemId: string) {
      const { tenantId, bearer } = await context(workspaceId, workItemId);
      return responseList(
        await client.listWorkItemDelegationsV1(tenantId, workspaceId, workItemId, MAX_LISTED, bearer),
        RESPONSE_INVALID,
      ).map(parseWorkDelegation);
    },

    async pageDelegations(workspaceId: string, workItemId: string, page: number, pageSize: number) {
      const { tenantId, bearer } = await context(workspaceId, workItemId);
      return parseWorkDelegationPage(
        await client.pageWorkItemDelegationsV1(tenantId, workspaceId, workItemId, page, pageSize, bearer),
      );
    },

    async loadDelegationPlan(workspaceId: string, planId: string) {
      const { tenantId, bearer } = await context(workspaceId, planId);
      return parseDelegationPlan(await client.getDelegationPlanV1(tenantId, workspaceId, planId, bearer));
    },

    acceptDelegation: decide("acceptDelegationV1"),
    cancelDelegation: decide("cancelDelegationV1"),

    async reworkDelegation(
      workspaceId: string,
      delegationId: string,
      expectedVersion: number,
      instruction: string,
    ) {
      const { tenantId, bearer } = await context(workspaceId, delegationId);
      requireVersion(expectedVersion);
      // The key ends in a random UUID, so each call has its own, even for the same delegation and
      // version.
      const body = {
        expectedVersion,
        instruction: requestText(instruction, 4000, "DESKTOP_DELEGATION_REWORK_INVALID"),
        idempotencyKey: `desktop-rework:${delegationId}:${expectedVersion}:${crypto.randomUUID()}`,
      };
      // The rework response wraps the delegation in an object, while accepting and cancelling
      // return it bare.
      return parseWorkDelegation(
        (await client.reworkDelegationV1(tenantId, workspaceId, delegationId, body, bearer)).delegation,
      );
    },
  };
}
