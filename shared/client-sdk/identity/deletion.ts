import { failureField } from "../errors/failures.ts";
import { valueAt } from "../validation/values.ts";

/** What the control plane has confirmed to be gone for good. */
export type DeletedIdentity = { readonly workspaceId: string } | { readonly actorId: string };

/** The details of a refusal whose reason is a deletion, and not a lost right that may come back. */
export const DELETED = { deleted: true } as const;

export const isRefusedAsDeleted = (failure: unknown): boolean =>
  valueAt(failureField(failure, "details"), "deleted") === true;
