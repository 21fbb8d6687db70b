/*
 * Lists the marks on a file with a comment field for each, and lets the user send them all or mark
 * the whole file. The panel keeps no state of its own: everything it shows comes from
 * `annotations`, and every change goes back there. A mark and its comment are joined by the mark's
 * `id`. While a request is being sent, the fields are read-only and the buttons for adding and
 * removing marks are disabled.
 */
import { artifactEditTargetLabel } from "@corvane/client-sdk/toolCalls/labels.ts";
import { ownText } from "@corvane/client-sdk/text/ownText.ts";
import X from "lucide-react/icons/x";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { isComposing } from "../../components/forms/composition.ts";
import { Input } from "../../components/forms/Input.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { Annotations } from "./useAnnotations.ts";

/**
 * For a mark without a comment: `comments` has no entry for a new mark until `setComment` first
 * runs for it.
 */
const NO_TEXT = ownText("");
const MAX_COMMENT_LENGTH = 2000;

/**
 * A mark for the whole file has an empty target. Pressing that button twice still gives one mark,
 * since `add` drops a target that is already there.
 */
export function AnnotationPanel({ annotations }: { readonly annotations: Annotations }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { marking, comments, isSending } = annotations;
  return (
    <section
      aria-label={t("desktop.workbench.artifactEdits.title")}
      data-slot="annotation-panel"
      className="flex max-h-2/5 shrink-0 flex-col border-t border-line"
      onKeyDown={(event) => {
        // During composition, Escape belongs to the input method and must not close the panel.
        if (event.key !== "Escape" || isComposing(event)) return;
        // In a window of its own, the next Escape closes that.
        event.preventDefault();
        // This only hides the panel. The marks and comments stay in `annotations` and are back
        // when it opens again.
        annotations.setOpen(false);
      }}
    >
      {marking.marks.length === 0 ? (
        <p className="px-4 pt-3 text-sm text-muted">{t("desktop.workbench.artifactEdits.hint")}</p>
      ) : (
        <ol className="grid min-h-0 grid-cols-1 gap-2 overflow-y-auto px-4 pt-2 pb-1">
          {marking.marks.map(({ id, target }) => {
            const label = artifactEditTargetLabel(target, locale, t);
            // A new row takes the focus with its field, so the user can type right after marking.
            // The `id` as key keeps the other rows' fields in place when one is removed.
            return (
              <li key={id}>
                <div className="flex items-center gap-2 text-sm">
                  <span className="max-w-1/2 shrink-0 truncate font-medium text-nowrap">{label}</span>
                  <span title={target.text} className="min-w-0 grow truncate text-nowrap text-muted">
                    {target.text}
                  </span>
                  <IconButton
                    size="compact"
                    icon={X}
                    label={t("desktop.workbench.artifactEdits.remove")}
                    disabled={isSending}
                    onClick={() => annotations.remove(id)}
                  />
                </div>
                <Input
                  autoFocus
                  aria-label={label}
                  placeholder={t("desktop.workbench.artifactEdits.placeholder")}
                  maxLength={MAX_COMMENT_LENGTH}
                  readOnly={isSending}
                  {...writtenField(comments[id] ?? NO_TEXT, (comment) => annotations.setComment(id, comment))}
                  onEnter={annotations.send}
                />
              </li>
            );
          })}
        </ol>
      )}
      <div className="flex shrink-0 justify-between gap-2 px-4 pt-2 pb-3">
        <Button tone="secondary" disabled={isSending} onClick={() => marking.add({ target: {} })}>
          {t("desktop.workbench.artifactEdits.wholeFile")}
        </Button>
        <Button tone="primary" busy={isSending} disabled={!annotations.canSend} onClick={annotations.send}>
          {t("desktop.workbench.artifactEdits.send")}
        </Button>
      </div>
    </section>
  );
}
