/*
 * Changes a document's state or its favorite mark on the server, then confirms it with a toast.
 * Both hooks wrap `useMutation` and name the queries to invalidate, so the new state reaches the
 * views by reloading. `useFavorite` also keeps the result locally to bridge the time until then.
 */
import type { KnowledgeActionInput } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import type { KnowledgeAction, KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

/**
 * Without `rowVersion`, because `useDocumentChange` adds that of the document it was given.
 */
export type DocumentChange = { readonly action: KnowledgeAction } & Omit<KnowledgeActionInput, "rowVersion">;

/**
 * Indexed by the action itself, so a new action needs an entry here before it can be confirmed.
 */
const DONE = {
  submit: "knowledgeCenter.done.submit",
  withdraw: "knowledgeCenter.done.withdraw",
  reopen: "knowledgeCenter.done.reopen",
  approve: "knowledgeCenter.done.approve",
  reject: "knowledgeCenter.done.reject",
  unpublish: "knowledgeCenter.done.unpublish",
  metadata: "common.saved",
  "restore-version": "knowledgeCenter.done.restore-version",
  process: "knowledgeCenter.done.process",
  delete: "knowledgeCenter.done.delete",
} as const;

/** Takes one of the document's `actions`. */
export function useDocumentChange({ id, rowVersion }: KnowledgeDocument, onDone?: () => void) {
  const t = useTranslate();
  const { client } = useKnowledge();
  return useMutation(
    ({ action, ...input }: DocumentChange) =>
      client.api.changeKnowledgeLifecycle(id, action, { rowVersion, ...input }),
    {
      invalidates: [[KNOWLEDGE]],
      errors: knowledgeErrors,
      onSuccess({ reviewStatus }, { action }) {
        // Submitting can publish at once, and the message then has to be that of an approval and
        // not of a document waiting for one.
        const isPublished = action === "submit" && reviewStatus === "published";
        productToast.success(t(DONE[isPublished ? "approve" : action]));
        onDone?.();
      },
    },
  );
}

/** The mark that only this member sees. */
export function useFavorite(document: KnowledgeDocument | undefined) {
  const t = useTranslate();
  const { client } = useKnowledge();
  // Holds until the document itself has caught up.
  const [override, setOverride] = useState<{
    readonly id: string;
    readonly from: boolean;
    readonly to: boolean;
  }>();
  const loaded = document?.favorite ?? false;
  // The id keeps the mark of one document from showing on another. Without an override, `from` is
  // undefined and equals neither boolean, so the loaded value counts.
  const favorite = override?.id === document?.id && override?.from === loaded ? override.to : loaded;
  const toggle = useMutation(
    async (id: string) => {
      await client.api.setKnowledgeFavorite(id, { action: favorite ? "remove" : "add" });
      // Returns the value just set, which `onSuccess` receives as `to` for both the override and
      // the message.
      return !favorite;
    },
    {
      invalidates: [
        [KNOWLEDGE, "home"],
        [KNOWLEDGE, "document"],
      ],
      errors: knowledgeErrors,
      onSuccess(to, id) {
        setOverride({ id, from: loaded, to });
        productToast.success(t(to ? "knowledgeCenter.homeFavorited" : "knowledgeCenter.homeUnfavorited"));
      },
    },
  );
  return {
    favorite,
    isPending: toggle.isPending,
    toggle: () => document && toggle.mutate(document.id),
  };
}
