import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DeletedIdentity } from "@corvane/client-sdk/identity/deletion.ts";
import { identifier } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readJsonFile } from "../files/readJson.ts";

/** A member of a workspace who has worked on this computer. */
export interface LocalOwner extends WorkbenchOwnerScope {
  /** Its address: no other one can say what became of them. */
  readonly controlPlane: string;
}

/** One whose workspace or account has been deleted for good. */
export interface DeletedOwner extends LocalOwner {
  readonly accountDeleted: boolean;
}

interface Records {
  readonly known: readonly LocalOwner[];
  readonly deleted: readonly DeletedOwner[];
}

const recordsSchema = z.lazy(() => {
  const owner = {
    controlPlane: z.string(),
    tenantId: identifier,
    workspaceId: identifier,
    actorId: identifier,
  };
  return z.object({
    known: z.array(z.object(owner)),
    deleted: z.array(z.object({ ...owner, accountDeleted: z.boolean() })),
  });
});

/**
 * Remembers whose data lies on this computer, since most of it is filed under names that don't tell, and whose
 * is still to be removed.
 */
export class OwnerLedger {
  readonly #file: string;
  readonly #controlPlane: string;
  readonly #inTurn = createSerialQueue();
  #records: Records | undefined;

  constructor(file: string, controlPlane: string) {
    this.#file = file;
    this.#controlPlane = controlPlane;
  }

  deleted(): Promise<readonly DeletedOwner[]> {
    return this.#inTurn(async () => (await this.#read()).deleted);
  }

  /** Returns the workspaces that the account no longer has, for whatever reason. */
  remember({ actorId, workspaces }: SignedInState): Promise<readonly string[]> {
    return this.#inTurn(async () => {
      const { known, deleted } = await this.#read();
      const controlPlane = this.#controlPlane;
      const listed = workspaces.map(({ id, tenantId }) => ({
        controlPlane,
        tenantId,
        workspaceId: id,
        actorId,
      }));
      const isKnown = (owner: LocalOwner) => known.some((each) => sameWorkbenchOwner(each, owner));
      // A stored state may still list a workspace that is gone.
      const added = listed.filter(
        (owner) => !isKnown(owner) && !deleted.some((each) => sameWorkbenchOwner(each, owner)),
      );
      if (added.length > 0) await this.#write({ known: [...known, ...added], deleted });
      return known
        .filter((each) => each.controlPlane === controlPlane && each.actorId === actorId)
        .map(({ workspaceId }) => workspaceId)
        .filter((id) => !workspaces.some((workspace) => workspace.id === id));
    });
  }

  markDeleted(identity: DeletedIdentity): Promise<void> {
    return this.#inTurn(async () => {
      const { known, deleted } = await this.#read();
      const accountDeleted = "actorId" in identity;
      const isDeleted = (owner: LocalOwner) =>
        owner.controlPlane === this.#controlPlane &&
        (accountDeleted ? owner.actorId === identity.actorId : owner.workspaceId === identity.workspaceId);
      const added = known.filter(isDeleted).map((owner) => ({ ...owner, accountDeleted }));
      if (added.length === 0) return;
      await this.#write({
        known: known.filter((owner) => !isDeleted(owner)),
        deleted: [...deleted, ...added],
      });
    });
  }

  /** Once nothing is left of the owner. */
  forget(owner: DeletedOwner): Promise<void> {
    return this.#inTurn(async () => {
      const { known, deleted } = await this.#read();
      await this.#write({ known, deleted: deleted.filter((each) => !sameWorkbenchOwner(each, owner)) });
    });
  }

  async #read(): Promise<Records> {
    return (this.#records ??= (await readJsonFile(this.#file, recordsSchema)) ?? { known: [], deleted: [] });
  }

  async #write(records: Records): Promise<void> {
    await writeFileAtomically(this.#file, JSON.stringify(records));
    this.#records = records;
  }
}
