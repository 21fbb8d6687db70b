/*
 * Holds the marks on one file and the comments on them, keeps both as a draft and sends them as
 * one request. Marks and comments are separate states, joined by `id` when the request is built. A
 * change to either rewrites the draft, from which the next mount starts. Sending clears the marks
 * and the draft only if it succeeds; after a failure they stay for another try.
 */
import type { ArtifactEditRequest } from "@corvane/client-sdk/messages/embeddedPayloads.ts";
import { ownText, withoutGaps, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import * as z from "zod/mini";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { readDraft, writeDraft } from "../../data/drafts.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { RequestEdits } from "../types.ts";
import type { Mark, MarkTarget } from "./marks.ts";

export interface Annotation extends Mark {
  readonly id: string;
}

const NO_TEXT = ownText("");

const draftSchema = z.object({
  marks: z.array(z.object({ id: z.string(), target: z.custom<MarkTarget>(isRecord) })),
  comments: z.record(z.string(), z.string()),
  /** What of them the user has typed. */
  typed: z.optional(z.record(z.string(), z.string())),
});

/** The marks on one file, with the change that the user wants at each. They stay under `draftKey` until they are sent. */
export function useAnnotations(
  file: ArtifactEditRequest["file"],
  onRequestEdits: RequestEdits | undefined,
  draftKey: string | undefined,
) {
  const t = useTranslate();
  // Read on the first render only. Another file therefore needs a new mount, which `PreviewPane`
  // brings about with the path as `key`.
  const [draft] = useState(() => (draftKey === undefined ? undefined : readDraft(draftKey, draftSchema)));
  const [isOpen, setOpen] = useState(draft !== undefined);
  const [marks, setMarks] = useState<readonly Annotation[]>(draft?.marks ?? []);
  // Apart from the marks, so that typing repaints nothing in the document.
  const [comments, setComments] = useState<Readonly<Record<string, WrittenText>>>(() =>
    Object.fromEntries(
      Object.entries(draft?.comments ?? {}).map(([id, text]) => [
        id,
        { text, userText: draft?.typed?.[id] ?? "" },
      ]),
    ),
  );
  useEffect(() => {
    if (draftKey === undefined) return;
    // A mark without any text isn't worth a draft. If no mark has text, `undefined` is written, so
    // that no empty draft opens the panel at the next mount.
    const written = marks.filter(({ id }) => comments[id]?.text);
    const texts = (key: keyof WrittenText) =>
      Object.fromEntries(Object.entries(comments).map(([id, comment]) => [id, comment[key]]));
    // Where a passage stands is known only as long as the document is shown.
    const kept = {
      marks: written.map(({ id, target }) => ({ id, target })),
      comments: texts("text"),
      typed: texts("userText"),
    };
    writeDraft(draftKey, written.length > 0 ? kept : undefined);
  }, [draftKey, marks, comments]);
  const [isSending, setSending] = useState(false);
  // A second Enter can come before `isSending` has rendered. The ref changes at once and stops it.
  const sending = useRef(false);
  // Must stay the same function: `useMarkable` sets up its listeners anew for another one.
  const add = useCallback((mark: Mark) => {
    const [id, key] = [crypto.randomUUID(), JSON.stringify(mark.target)];
    // Equal targets are one mark: clicking page 2 twice adds it once. The range isn't compared.
    setMarks((all) =>
      all.some(({ target }) => JSON.stringify(target) === key) ? all : [...all, { ...mark, id }],
    );
  }, []);
  const annotations = marks
    .map(({ id, target }) => {
      // Marks with a blank comment are not sent: of three marks with one comment, one goes out.
      const comment = comments[id] ?? NO_TEXT;
      return { target, comment: trimText(comment.text), userText: withoutGaps(comment) };
    })
    .filter(({ comment }) => comment);

  async function sendArtifactEdits(): Promise<void> {
    if (!onRequestEdits || annotations.length === 0 || sending.current) return;
    sending.current = true;
    setSending(true);
    // The outcome is true for success, an object with a message for a known failure, or false,
    // which also covers a rejected call.
    const outcome = await onRequestEdits({ file, annotations }).catch(() => false);
    sending.current = false;
    setSending(false);
    if (outcome === true) {
      // The pane may have closed by now.
      if (draftKey !== undefined) writeDraft(draftKey, undefined);
      setMarks([]);
      setOpen(false);
      productToast.success(t("desktop.workbench.artifactEdits.sent"));
    } else if (outcome)
      productToast.error(
        t("desktop.workbench.artifactEdits.sendFailedReason", { reason: outcome.errorMessage }),
      );
    else productToast.error(t("desktop.workbench.artifactEdits.sendFailed"));
  }

  // `marking` stays the same object while only comments change, so typing doesn't render the
  // readers of its context again.
  return {
    isOpen,
    setOpen,
    marking: useMemo(() => ({ marks, add }), [marks, add]),
    comments,
    setComment: (id: string, comment: WrittenText) => setComments((all) => ({ ...all, [id]: comment })),
    remove: (id: string) => setMarks((all) => all.filter((mark) => mark.id !== id)),
    canSend: annotations.length > 0,
    isSending,
    send: () => void sendArtifactEdits(),
  };
}

export type Annotations = ReturnType<typeof useAnnotations>;
