import type { DeletedIdentity } from "@corvane/client-sdk/identity/deletion.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { identifier } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readJsonFile } from "../files/readJson.ts";

/** A member of a workspace whose data is to go, since one of the two was deleted for good. */
export interface DeletedOwner extends WorkbenchOwnerScope {
  /** Its address: no other one can say what became of them. */
  readonly controlPlane: string;
  readonly accountDeleted: boolean;
  /** Nobody here has the workspace any more, so that what names no member of it goes, too. */
  readonly isLastHere: boolean;
}

/**
 * Of a deleted workspace the record stays, as "removed": what the account's workspaces share is removed with the
 * account.
 */
const STATES = ["present", "workspace-deleted", "account-deleted", "removed"] as const;

const recordsSchema = z.lazy(() =>
  z.array(
    z.object({
      controlPlane: z.string(),
      tenantId: identifier,
      workspaceId: identifier,
      actorId: identifier,
      state: z.enum(STATES),
    }),
  ),
);
type LocalOwner = Readonly<z.infer<typeof recordsSchema>[number]>;

/**
 * Remembers whose data lies on this computer, since most of it is filed under names that don't tell, and whose
 * is still to be removed.
 */
export class OwnerLedger {
  readonly #file: string;
  readonly #controlPlane: string;
  readonly #inTurn = createSerialQueue();
  #owners: readonly LocalOwner[] | undefined;

  constructor(file: string, controlPlane: string) {
    this.#file = file;
    this.#controlPlane = controlPlane;
  }

  deleted(): Promise<readonly DeletedOwner[]> {
    return this.#inTurn(async () => {
      const owners = await this.#read();
      const isPresent = ({ controlPlane, workspaceId }: LocalOwner) =>
        owners.some(
          (other) =>
            other.state === "present" &&
            other.controlPlane === controlPlane &&
            other.workspaceId === workspaceId,
        );
      return owners.flatMap((each) => {
        const { state, ...owner } = each;
        if (state !== "workspace-deleted" && state !== "account-deleted") return [];
        return [{ ...owner, accountDeleted: state === "account-deleted", isLastHere: !isPresent(each) }];
      });
    });
  }

  /** Returns the workspaces that the account no longer has, for whatever reason. */
  remember({ actorId, workspaces }: SignedInState): Promise<readonly string[]> {
    return this.#inTurn(async () => {
      const owners = await this.#read();
      const controlPlane = this.#controlPlane;
      const added = workspaces
        .map(({ id, tenantId }) => ({ controlPlane, tenantId, workspaceId: id, actorId }))
        .filter((listed) => !owners.some((owner) => sameWorkbenchOwner(owner, listed)))
        .map((owner) => ({ ...owner, state: "present" as const }));
      if (added.length > 0) await this.#write([...owners, ...added]);
      return owners
        .filter((owner) => owner.controlPlane === controlPlane && owner.actorId === actorId)
        .filter(
          ({ state, workspaceId }) => state === "present" && !workspaces.some(({ id }) => id === workspaceId),
        )
        .map(({ workspaceId }) => workspaceId);
    });
  }

  /** Those that aren't signed in: nothing else tells this computer what became of them. */
  absentAccounts(signedIn: string | undefined): Promise<readonly string[]> {
    return this.#inTurn(async () => {
      const absent = (await this.#read()).filter(
        ({ controlPlane, actorId, state }) =>
          controlPlane === this.#controlPlane && actorId !== signedIn && state !== "account-deleted",
      );
      return [...new Set(absent.map(({ actorId }) => actorId))];
    });
  }

  markDeleted(identity: DeletedIdentity): Promise<void> {
    return this.#change((owner) => {
      if (owner.controlPlane !== this.#controlPlane) return owner;
      if ("actorId" in identity)
        return owner.actorId === identity.actorId ? { ...owner, state: "account-deleted" } : owner;
      const isDeleted = owner.state === "present" && owner.workspaceId === identity.workspaceId;
      return isDeleted ? { ...owner, state: "workspace-deleted" } : owner;
    });
  }

  /** Once nothing is left to remove. */
  settle(deleted: DeletedOwner): Promise<void> {
    return this.#change((owner) => {
      if (!sameWorkbenchOwner(owner, deleted)) return owner;
      return deleted.accountDeleted ? undefined : { ...owner, state: "removed" };
    });
  }

  #change(step: (owner: LocalOwner) => LocalOwner | undefined): Promise<void> {
    return this.#inTurn(async () => this.#write((await this.#read()).flatMap((owner) => step(owner) ?? [])));
  }

  async #read(): Promise<readonly LocalOwner[]> {
    return (this.#owners ??= (await readJsonFile(this.#file, recordsSchema)) ?? []);
  }

  async #write(owners: readonly LocalOwner[]): Promise<void> {
    await writeFileAtomically(this.#file, JSON.stringify(owners));
    this.#owners = owners;
  }
}
