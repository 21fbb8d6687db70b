/*
 * Keeps a half-typed key and value in the draft store, under a key built from actor, workspace,
 * instance and place, so that each place has its own draft.
 */
import { toEnteredText } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { useState } from "react";
import * as z from "zod/mini";
import { moveDrafts, useDraft, writeDraft } from "../data/drafts.ts";
import { useValueFlows } from "./context.ts";

const entrySchema = z.lazy(() => z.object({ key: z.string(), value: z.string() }));
const blank = { key: "", value: "" };

/** What is typed in an instance, kept until it is submitted. `place` names the stage or the operation. */
export function useEntryDraft(instanceId: string, place: string | number) {
  const { actorId, workspaceId } = useValueFlows();
  const draftsKey = `valueFlow:${actorId}:${workspaceId}:${instanceId}:`;
  // Runs in a state initializer, so the move to the key with a workspace happens on mount, before
  // useDraft below reads it.
  useState(() => moveDrafts(`valueFlow:${actorId}:${instanceId}:`, draftsKey));
  const draftKey = `${draftsKey}${place}`;
  const entry = useDraft(draftKey, entrySchema) ?? blank;
  return {
    ...entry,
    draftKey,
    // A field left out keeps its present value, so changing one leaves the other alone.
    change: ({ key = entry.key, value = entry.value }: Partial<typeof blank>) =>
      writeDraft(draftKey, { key: toEnteredText(key), value: toEnteredText(value) }),
    clear: () => writeDraft(draftKey, undefined),
  };
}
