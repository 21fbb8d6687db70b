/*
 * Lists texts that were left unsent, each with a button to copy it and one to delete it. The
 * component keeps no list of its own: deleting asks for confirmation and then calls the entry's
 * own callback, and the row goes once the parent passes a list without it.
 */
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import Trash2 from "lucide-react/icons/trash-2";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { CopyButton } from "../buttons/CopyButton.tsx";
import { IconButton } from "../buttons/IconButton.tsx";
import { Alert } from "../feedback/Alert.tsx";
import { useConfirmDeletion } from "../overlays/useConfirm.tsx";

export interface UnsentText {
  readonly id: string;
  readonly text: string;
  /**
   * Called only after the deletion was confirmed; it has to drop the entry from wherever the
   * parent keeps it.
   */
  readonly discard: () => void;
}

/** What was typed where its writer can't send it any more, so that they can take it elsewhere. */
export function UnsentTexts({
  texts,
  title,
}: {
  readonly texts: readonly UnsentText[];
  /** Instead of saying that they were not sent. */
  readonly title?: string;
}) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  async function remove({ discard }: UnsentText): Promise<void> {
    if (await confirmDeletion(t("common.deleteWritten"))) discard();
  }
  // Stands below the hooks, which have to run on every render, even with an empty list.
  if (texts.length === 0) return null;
  return (
    <Alert tone="info" title={title ?? t("common.unsentTexts")} className="mx-auto w-full max-w-150">
      <ul className="-m-1 max-h-80 overflow-y-auto p-1">
        {texts.map((each) => {
          const { id, text } = each;
          // Mention tokens become "@" and the token's first captured group, for display and
          // copying alike.
          const readable = text.replaceAll(MENTION_TOKEN, "@$1");
          return (
            <li key={id} className="mt-1.5 flex items-start gap-1">
              <p className="min-w-0 grow wrap-anywhere whitespace-pre-wrap select-text">{readable}</p>
              <CopyButton text={readable} />
              <IconButton
                size="compact"
                icon={Trash2}
                label={t("common.delete")}
                onClick={() => void remove(each)}
              />
            </li>
          );
        })}
      </ul>
    </Alert>
  );
}
