/*
 * Finishes the removals that the ledger still holds, then follows the identity's state: it asks
 * the control plane about workspaces that the account misses and accounts that aren't signed in,
 * marks confirmed deletions, and removes their data. All of it runs in one queue, since the passes
 * share the ledger and `settled`. Only `finishEarlier` settles a record, so what `follow` removes
 * is removed once more by the next start.
 */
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
    // The page's storage takes part like any other domain, so its failure counts as well. It has
    // no files to name.
    host.ownerData.push(async (owner) => {
      await removePageData(host.mainWindow?.page, owner);
      return [];
    });
    /** Each is asked about, and removed, once a run; the next start looks again. */
    const settled = new Set<string>();
    // Asking also marks the key, so a second call with the same one returns false.
    function isNew(key: string): boolean {
      const isSettled = settled.has(key);
      settled.add(key);
      return !isSettled;
    }

    /** Without an answer, the next change of the state asks again. */
    async function wasDeleted(id: string, ask: () => Promise<boolean>): Promise<boolean> {
      try {
        return await ask();
      } catch (failure) {
        // No status means that no server has answered, so the id may be asked about again. After
        // an answer it isn't, whatever the answer was.
        if (failureField(failure, "status") === undefined) settled.delete(id);
        return isRefusedAsDeleted(failure);
      }
    }

    async function isWorkspaceDeleted(workspaceId: string): Promise<boolean> {
      // Reading the workspace is the question. Success means that it exists; a deletion shows as a
      // refusal, which `wasDeleted` recognises.
      await service.readWithAccessToken((token) => client.getWorkspaceV1(workspaceId, token));
      return false;
    }

    const isAccountDeleted = async (actorId: string): Promise<boolean> =>
      (await client.getAccountDeletionV1(actorId)).deleted === true;

    async function follow(state: DesktopAuthState): Promise<void> {
      const ledger = await ledgerFile.load();
      const missing = state.authenticated ? await ledger.remember(state) : [];
      for (const workspaceId of missing.filter(isNew))
        if (await wasDeleted(workspaceId, () => isWorkspaceDeleted(workspaceId)))
          await ledger.markDeleted({ workspaceId });
      const signedIn = state.authenticated ? state.actorId : undefined;
      for (const actorId of (await ledger.absentAccounts(signedIn)).filter(isNew))
        if (await wasDeleted(actorId, () => isAccountDeleted(actorId))) await ledger.markDeleted({ actorId });
      // The key is the whole owner, so one removed for its workspace is new again once
      // `accountDeleted` turns true.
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
    // Queued before the first state is followed, and not awaited, so that the start goes on
    // meanwhile.
    inTurn(finishEarlier)
      .then(async () => reconcile(await service.localStatus()))
      .catch(report);
  },
};
