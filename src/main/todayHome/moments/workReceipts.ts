/*
 * Keeps the progress of a piece of moment work as JSON in the receipt store, one entry per
 * account, workspace and action. Saving and loading derive the same name from the scope and action
 * id, and loading checks the content against both before it is used. Outputs have a key of their
 * own, under which their uploads are recorded.
 */
import { hash } from "node:crypto";
import { isWorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { MAX_MOMENT_RESULT_FILES } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { MOMENT_WORK_END_STATES, momentWorkFileSchema } from "@corvane/client-sdk/todayHome/moments/work.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  compact,
  integer,
  list,
  matching,
  timestamp,
} from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { workbenchFileChanges } from "@corvane/client-sdk/workbench/outputs.ts";
import * as z from "zod/mini";
import { sameWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { MomentReceiptStore } from "./core.ts";
import type { MomentWorkScope } from "./scope.ts";

export const RECORD_INVALID = "TODAY_MOMENTS_WORK_RECORD_INVALID";

/**
 * Loose, so that properties of an output beyond these pass through parsing and are kept.
 */
const outputSchema = z.lazy(() =>
  z.looseObject({
    id: z.string(),
    path: z.string(),
    change: z.enum(workbenchFileChanges),
    updatedAt: z.number(),
    historySequence: z.optional(z.number()),
  }),
);

const receiptSchema = z.lazy(() =>
  compact(
    z.object({
      schemaVersion: z.literal(1),
      scope: z.object({ owner: matching(isWorkbenchOwnerScope), loginSessionId: boundedString(512, 1) }),
      postId: z.string(),
      actionId: z.string(),
      sessionId: z.string(),
      turnSequence: integer(1),
      uploads: z.record(z.string(), momentWorkFileSchema),
      terminal: z.optional(
        z.object({
          state: z.enum(MOMENT_WORK_END_STATES),
          completedAt: timestamp,
          outputs: list(outputSchema, MAX_MOMENT_RESULT_FILES),
        }),
      ),
    }),
  ),
);

/** How far a piece of work has been reported. What it says is never worked out again. */
export type MomentWorkReceipt = z.infer<typeof receiptSchema>;
export type MomentWorkOutput = z.infer<typeof outputSchema>;

const sha256 = (value: unknown) => hash("sha256", JSON.stringify(value));

/**
 * Hashing the pair as a JSON array keeps the border between the parts: "a" with "bc" and "ab" with
 * "c" give different keys.
 */
export const outputKey = ({ id, path }: Pick<MomentWorkOutput, "id" | "path">): string => sha256([id, path]);

/**
 * The ids are picked one by one, so neither their order in the owner nor further properties affect
 * the name. The login session is not part of it; loadReceipt compares the scope after reading.
 */
const receiptName = ({ owner: { actorId, tenantId, workspaceId } }: MomentWorkScope, actionId: string) =>
  `${sha256([{ actorId, tenantId, workspaceId }, actionId])}.json`;

export async function loadReceipt(
  store: MomentReceiptStore,
  scope: MomentWorkScope,
  actionId: string,
): Promise<MomentWorkReceipt | undefined> {
  const text = await store.load(receiptName(scope, actionId));
  // Only a missing entry counts as no receipt. Content that does not fit the schema is an error,
  // since starting afresh would forget the files already uploaded.
  if (text === undefined) return undefined;
  const receipt = parse(receiptSchema, parseJson(text), RECORD_INVALID);
  if (!sameWorkbenchAccess(receipt.scope, scope) || receipt.actionId !== actionId)
    throw new Error(RECORD_INVALID);
  return receipt;
}

export function saveReceipt(store: MomentReceiptStore, receipt: MomentWorkReceipt): Promise<void> {
  // Fields are named one by one, so that extra properties of the scope or its owner are not
  // written. JSON.stringify leaves out terminal while it is undefined.
  const { schemaVersion, scope, postId, actionId, sessionId, turnSequence, uploads, terminal } = receipt;
  const { actorId, tenantId, workspaceId } = scope.owner;
  const content = {
    schemaVersion,
    scope: { owner: { actorId, tenantId, workspaceId }, loginSessionId: scope.loginSessionId },
    postId,
    actionId,
    sessionId,
    turnSequence,
    uploads,
    terminal,
  };
  return store.save(receiptName(scope, actionId), JSON.stringify(content));
}
