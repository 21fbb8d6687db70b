/*
 * Lets the member put the composer's message aside and bring back an earlier one. The text being
 * written lives in the screen state under a draft key, while the list of drafts belongs to the
 * parent and changes only through onDraftsChange. Choosing an entry swaps the two and reopens the
 * part of the brief that was stored with it.
 */
import NotebookPen from "lucide-react/icons/notebook-pen";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { Message } from "../../workbench/state/drafts.ts";
import { draftKeyOf, useDraft, useScreen, useScreenState } from "../../workbench/state/screen.ts";
import { useTodayHome, type TodayBriefView } from "../context.ts";

/** A message that the member has put aside to write another one. */
export interface HomeDraft extends Message {
  readonly id: string;
  /** The to-do whose conversation it belongs to. */
  readonly subjectId: string | undefined;
  /** The card that it is about is shown again with it. */
  readonly briefView: TodayBriefView;
}

interface DraftMenuProps {
  readonly drafts: readonly HomeDraft[];
  readonly onDraftsChange: (drafts: readonly HomeDraft[]) => void;
}

/** In the composer, as soon as something is written or put aside. */
export function DraftMenu({ drafts, onDraftsChange }: DraftMenuProps) {
  const t = useTranslate();
  const { screen } = useScreen();
  const { subject, briefView, openBrief } = useTodayHome();
  const key = useScreenState(draftKeyOf);
  const { text, userText, attachments } = useDraft(key, (draft) => draft);
  // Spaces alone don't count as a message, but a single attachment does.
  const isEmpty = text.trim() === "" && attachments.length === 0;
  // Outside a to-do's conversation both sides are undefined, so exactly the drafts without a
  // subject are listed there.
  const shown = drafts.filter(({ subjectId }) => subjectId === subject?.id);
  if (isEmpty && shown.length === 0) return undefined;

  function switchTo(next?: HomeDraft): void {
    const id = crypto.randomUUID();
    const current = { id, text, userText, attachments, subjectId: subject?.id, briefView };
    // Compares objects, not ids, so next has to come out of this same drafts array. Without next
    // nothing is dropped.
    const others = drafts.filter((draft) => draft !== next);
    // With A and B put aside and C in the composer, choosing B leaves C, A. With an empty composer
    // it leaves just A, so no blank draft is ever stored.
    onDraftsChange(isEmpty ? others : [current, ...others]);
    screen.changeDraft(key, {
      text: next?.text ?? "",
      userText: next?.userText ?? "",
      attachments: next?.attachments ?? [],
      editorId: crypto.randomUUID(),
    });
    // A new, empty message comes with no card and no earlier edition, hence the empty view.
    openBrief(next?.briefView ?? {});
  }
  return (
    <DropdownMenu>
      <Tooltip content={t("todayHome.drafts")}>
        <DropdownMenuTrigger
          variant="text"
          icon={NotebookPen}
          aria-label={t("todayHome.drafts")}
          count={shown.length}
          className="px-2 text-muted"
        />
      </Tooltip>
      {/* The composer keeps the focus that it got with the other text. */}
      <DropdownMenuContent align="start" onCloseAutoFocus={(event) => event.preventDefault()}>
        {!isEmpty && (
          <DropdownMenuItem onSelect={() => switchTo()}>{t("todayHome.drafts.putAside")}</DropdownMenuItem>
        )}
        {!isEmpty && shown.length > 0 && <DropdownMenuSeparator />}
        {shown.map((draft) => (
          <DropdownMenuItem key={draft.id} onSelect={() => switchTo(draft)}>
            <span className="max-w-64 truncate">{draft.text.trim() || draft.attachments[0]?.name}</span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
