import type { KnowledgeScope } from "@corvane/client-sdk/knowledge/client.ts";
import * as z from "zod/mini";
import { UnsentTexts } from "../../components/text/UnsentTexts.tsx";
import { useDraft, writeDraft } from "../../data/drafts.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge } from "../context.ts";

/** With the version that it was begun on, so that nobody's later one is overwritten unseen. */
export const textDraftSchema = z.object({ text: z.string(), rowVersion: z.number(), revision: z.number() });

export const textDraftKey = (
  { workspaceId, actorId }: Pick<KnowledgeScope, "workspaceId" | "actorId">,
  documentId: string,
): string => `knowledge:${workspaceId}:${actorId}:${documentId}`;

/** What the member has typed into a document that they can't save any more, since it is gone or only to be read. */
export function UnsavedText({ documentId }: { readonly documentId: string }) {
  const t = useTranslate();
  const { client } = useKnowledge();
  const key = textDraftKey(client.scope, documentId);
  const text = useDraft(key, textDraftSchema)?.text;
  if (text === undefined) return undefined;
  const texts = [{ id: key, text, discard: () => writeDraft(key, undefined) }];
  return (
    <div className="px-6 py-3">
      <UnsentTexts title={t("knowledgeCenter.draftKept")} texts={texts} />
    </div>
  );
}
