import { isRefusedAsDeleted } from "@corvane/client-sdk/identity/deletion.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth, ownerLedger } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import type { DeletedOwner } from "./ledger.ts";
import { removePageData } from "./pageStorage.ts";
import { removeOwnerData } from "./removal.ts";

const FAILURE_CODE = "DESKTOP_OWNER_DATA_REMOVAL_FAILED";

/**
 * Removes what this computer keeps for a workspace or an account once the control plane has said that it was
 * deleted. Who has only signed out, or lost a workspace, may come back to it.
 */
export const ownerDataRemoval: StartStep = {
  name: "owner data removal",
  afterWindow: "calm",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    const ledgerFile = host.use(ownerLedger);
    const inTurn = createSerialQueue();
    const report = (failure: unknown) => void recordDesktopError(FAILURE_CODE, failure);
    const remove = (owner: DeletedOwner) => removeOwnerData(host, owner, report);
    host.ownerData.push(async (owner) => {
      await removePageData(host.mainWindow?.page, owner);
      return [];
    });
    /** Each is asked about, and removed, once a run; the next start looks again. */
    const settled = new Set<string>();
    function isNew(key: string): boolean {
      const isSettled = settled.has(key);
      settled.add(key);
      return !isSettled;
    }

    async function wasDeleted(workspaceId: string): Promise<boolean> {
      try {
        await service.readWithAccessToken((token) => client.getWorkspaceV1(workspaceId, token));
      } catch (failure) {
        // Without an answer, the next change of the state asks again.
        if (failureField(failure, "status") === undefined) settled.delete(workspaceId);
        return isRefusedAsDeleted(failure);
      }
      return false;
    }

    async function follow(state: DesktopAuthState): Promise<void> {
      const ledger = await ledgerFile.load();
      const missing = state.authenticated ? await ledger.remember(state) : [];
      for (const workspaceId of missing.filter(isNew))
        if (await wasDeleted(workspaceId)) await ledger.markDeleted({ workspaceId });
      for (const owner of await ledger.deleted())
        if (!host.quitRequested && isNew(JSON.stringify(owner))) await remove(owner);
    }

    async function finishEarlier(): Promise<void> {
      const ledger = await ledgerFile.load();
      for (const owner of await ledger.deleted())
        if (!host.quitRequested && (await remove(owner))) await ledger.settle(owner);
    }

    const reconcile = (state: DesktopAuthState) => inTurn(() => follow(state));
    host.identityFollowers.push({ failureCode: FAILURE_CODE, reconcile });
    inTurn(finishEarlier)
      .then(async () => reconcile(await service.localStatus()))
      .catch(report);
  },
};
