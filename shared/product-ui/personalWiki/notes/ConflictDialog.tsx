/*
 * Lets the user settle a note whose file was changed elsewhere while it had unsaved edits. The
 * file's text and the user's text stand side by side, and each of the three buttons ends the
 * conflict through the session's resolve. Keeping both first stores the user's text as another
 * note. Success closes the dialog; a rejection leaves it open.
 */
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { TextCompare } from "../../components/text/TextCompare.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { WikiDocument } from "../types.ts";
import type { NoteSession } from "./noteSession.ts";

interface ConflictDialogProps {
  readonly session: NoteSession;
  readonly theirs: WikiDocument;
  /** Saves the user's text as a note of its own. */
  readonly onSaveCopy: (document: WikiDocument, body: string) => Promise<unknown>;
  readonly onClose: () => void;
}

/** Shows both texts; neither is given up before the user chooses. */
export function ConflictDialog({ session, theirs, onSaveCopy, onClose }: ConflictDialogProps) {
  const t = useTranslate();
  // Taken once when the dialog opens, so the comparison stays still and the copy holds just the
  // text that was shown. Keeping mine goes by the editor's text at the time of saving instead.
  const [mine] = useState(() => session.editor.text);
  const options = { onSuccess: onClose, errors: { fallback: "personalWiki.saveFailed" as const } };
  // The session adopts the other version as its base before it saves, so the write is no longer
  // refused for an outdated modifiedAt.
  const keepMine = useMutation(() => session.resolve("mine"), options);
  const takeTheirs = useMutation(() => session.resolve("theirs"), options);
  // The order matters: resolving replaces the editor's text. If saving the copy rejects, resolve
  // is not reached, and both the text and the conflict are still there.
  const keepBoth = useMutation(async () => {
    await onSaveCopy(session.document, mine);
    await session.resolve("theirs");
  }, options);
  // Also holds back closing by onOpenChange while a save runs. Taking the file's text is not
  // counted, as resolve awaits nothing on that path.
  const isBusy = keepMine.isPending || keepBoth.isPending;
  return (
    <Dialog open onOpenChange={() => isBusy || onClose()}>
      <DialogContent size="wide" className="h-full max-h-180">
        <DialogHeader>
          <DialogTitle>{t("personalWiki.conflict.compareTitle", { title: theirs.title })}</DialogTitle>
          <DialogDescription>{t("personalWiki.conflict.compareDescription")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="flex flex-col">
          <TextCompare
            before={{ label: t("personalWiki.conflict.fileText"), text: theirs.bodyMarkdown }}
            after={{ label: t("personalWiki.conflict.ownText"), text: mine }}
          />
        </DialogBody>
        <DialogFooter>
          <Button disabled={isBusy} onClick={() => takeTheirs.mutate()}>
            {t("personalWiki.conflict.takeFile")}
          </Button>
          <Button disabled={isBusy} onClick={() => keepMine.mutate()}>
            {t("personalWiki.conflict.keepMine")}
          </Button>
          <Button tone="primary" busy={keepBoth.isPending} onClick={() => keepBoth.mutate()}>
            {t("personalWiki.conflict.keepBoth")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
