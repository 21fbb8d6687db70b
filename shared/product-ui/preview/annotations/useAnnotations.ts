import type { ArtifactEditRequest } from "@corvane/client-sdk/messages/embeddedPayloads.ts";
import { useCallback, useMemo, useRef, useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { RequestEdits } from "../types.ts";
import type { Mark } from "./marks.ts";

export interface Annotation extends Mark {
  readonly id: string;
}

/** The marks on one file, with the change that the user wants at each. */
export function useAnnotations(file: ArtifactEditRequest["file"], onRequestEdits: RequestEdits | undefined) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const [marks, setMarks] = useState<readonly Annotation[]>([]);
  // Apart from the marks, so that typing repaints nothing in the document.
  const [comments, setComments] = useState<Readonly<Record<string, string>>>({});
  const [isSending, setSending] = useState(false);
  const sending = useRef(false);
  const add = useCallback((mark: Mark) => {
    const [id, key] = [crypto.randomUUID(), JSON.stringify(mark.target)];
    setMarks((all) =>
      all.some(({ target }) => JSON.stringify(target) === key) ? all : [...all, { ...mark, id }],
    );
  }, []);
  const annotations = marks
    .map(({ id, target }) => ({ target, comment: comments[id]?.trim() ?? "" }))
    .filter(({ comment }) => comment);

  async function sendArtifactEdits(): Promise<void> {
    if (!onRequestEdits || annotations.length === 0 || sending.current) return;
    sending.current = true;
    setSending(true);
    const outcome = await onRequestEdits({ file, annotations }).catch(() => false);
    sending.current = false;
    setSending(false);
    if (outcome === true) {
      setMarks([]);
      setOpen(false);
      productToast.success(t("desktop.workbench.artifactEdits.sent"));
    } else if (outcome)
      productToast.error(
        t("desktop.workbench.artifactEdits.sendFailedReason", { reason: outcome.errorMessage }),
      );
    else productToast.error(t("desktop.workbench.artifactEdits.sendFailed"));
  }

  return {
    isOpen,
    setOpen,
    marking: useMemo(() => ({ marks, add }), [marks, add]),
    comments,
    setComment: (id: string, comment: string) => setComments((all) => ({ ...all, [id]: comment })),
    remove: (id: string) => setMarks((all) => all.filter((mark) => mark.id !== id)),
    canSend: annotations.length > 0,
    isSending,
    send: () => void sendArtifactEdits(),
  };
}

export type Annotations = ReturnType<typeof useAnnotations>;
