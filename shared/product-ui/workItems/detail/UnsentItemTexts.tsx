import * as z from "zod/mini";
import { UnsentTexts } from "../../components/text/UnsentTexts.tsx";
import { readDraft, useDraftKeys, writeDraft } from "../../data/drafts.ts";
import { itemDraftKey } from "./drafts.ts";
import type { DetailScope } from "./scope.ts";

/** Loose, since the composers share what is read here. */
const writtenSchema = z.looseObject({ text: z.string() });

interface UnsentItemTextsProps {
  readonly scope: Pick<DetailScope, "viewerId" | "workspaceId" | "workItemId">;
  /** Edits of the item's own texts stand in their fields as long as there is an item. */
  readonly withFields?: boolean;
}

/** What the viewer has written about an item that has been deleted, or that they may only read by now. */
export function UnsentItemTexts({ scope, withFields = false }: UnsentItemTextsProps) {
  const prefix = itemDraftKey(scope, "");
  const texts = useDraftKeys(prefix).flatMap((key) => {
    const text = readDraft(key, writtenSchema)?.text ?? "";
    const isShown = text.trim() !== "" && (withFields || !key.startsWith(`${prefix}field:`));
    return isShown ? [{ id: key, text, discard: () => writeDraft(key, undefined) }] : [];
  });
  return <UnsentTexts texts={texts} />;
}
