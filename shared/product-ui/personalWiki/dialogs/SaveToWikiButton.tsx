/*
 * Pairs a compact icon button with the save dialog, always in its form for notes, where the name
 * can be changed.
 */
import BookPlus from "lucide-react/icons/book-plus";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SaveToWikiDialog, type SaveToWikiDialogProps } from "./SaveToWikiDialog.tsx";

/** Saves a text of the page as a new note. */
export function SaveToWikiButton(props: Omit<SaveToWikiDialogProps, "isNote" | "onClose">) {
  const t = useTranslate();
  // The dialog is mounted only while open, so each opening starts again from the `name` passed in
  // and from the top folder.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        size="compact"
        icon={BookPlus}
        label={t("personalWiki.addToWiki")}
        onClick={() => setOpen(true)}
      />
      {isOpen && <SaveToWikiDialog {...props} isNote onClose={() => setOpen(false)} />}
    </>
  );
}
