/*
 * Sends the shared content of a conversation turn to the control plane for memory. It finds the
 * workspace in the signed-in identity, loads one token, then runs a single proposal for the local
 * employees beside one consolidation per execution. The whole call fails if any of these fails or
 * reports an unexpected outcome.
 */
import { retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import type {
  DigitalEmployeeMemoryConsolidator,
  DigitalEmployeeMemoryConsolidationRequest,
} from "../../workbench/ports.ts";

type Identity = Pick<DesktopAuthService, "status" | "loadAccessToken">;

/** Submits what was shared of a turn to the control plane, which decides what is worth remembering, once for each turn. */
export class ControlPlaneDigitalEmployeeMemoryConsolidator implements DigitalEmployeeMemoryConsolidator {
  readonly #client: ControlPlaneClient;
  readonly #identity: Identity;

  constructor(client: ControlPlaneClient, identity: Identity) {
    this.#client = client;
    this.#identity = identity;
  }

  async consolidate({
    workspaceId,
    localEmployeeIds,
    executions,
    ...shared
  }: DigitalEmployeeMemoryConsolidationRequest) {
    // Leaves before touching the identity, so an empty turn succeeds even when signed out. If just
    // one list is empty, the proposal is still sent.
    if (executions.length === 0 && localEmployeeIds.length === 0) return;
    const state = await this.#identity.status();
    if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
    const workspace = state.workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error("DIGITAL_EMPLOYEE_MEMORY_SCOPE_DENIED");
    // The tenant comes from the identity's own workspace entry, not from the request.
    const path = [workspace.tenantId, workspaceId] as const;
    const bearer = await this.#identity.loadAccessToken();

    // Placed after the spread, so isShared is true whatever the request held.
    const turn = { ...shared, isShared: true };
    const proposal = { ...turn, employeeIds: [...localEmployeeIds] };
    // The requests start together. The first failure rejects the result, but the others are not
    // cancelled and may still take effect.
    await Promise.all([
      retryBackgroundRead(() =>
        this.#client.proposeDigitalEmployeeConversationMemoryV1(...path, proposal, bearer),
      ),
      ...executions.map(async ({ employeeId, attemptIds }) => {
        const body = { ...turn, executionAttemptIds: [...attemptIds] };
        const { status, reasonCode }: { status: string; reasonCode?: string } = await retryBackgroundRead(
          () =>
            this.#client.consolidateDigitalEmployeeInfiniteMemoryTurnV1(...path, employeeId, body, bearer),
        );
        // The outcome is judged outside the retry, so an unwelcome status is not retried here.
        // IN_PROGRESS counts as done without waiting, and SKIPPED is accepted only with
        // NO_ACCEPTED_FACT.
        if (status === "SUCCEEDED" || status === "IN_PROGRESS") return;
        if (status !== "SKIPPED") throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_INVALID");
        if (reasonCode !== "NO_ACCEPTED_FACT")
          throw new Error(`DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_SKIPPED:${reasonCode}`);
      }),
    ]);
  }
}
