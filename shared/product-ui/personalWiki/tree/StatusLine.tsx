/*
 * Draws the lines at the foot of the wiki tree: one for names that are garbled, and one for an
 * index that is being built, is paused or has failed. The latter pairs each state with a text and
 * a single button, whose query goes to the open wiki. The caller is then told to look at the
 * status again.
 */
import CircleAlert from "lucide-react/icons/circle-alert";
import CirclePause from "lucide-react/icons/circle-pause";
import FileQuestionMark from "lucide-react/icons/file-question-mark";
import FolderSync from "lucide-react/icons/folder-sync";
import { Button } from "../../components/buttons/Button.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useOpenWiki } from "../context.ts";
import { personalWikiIndexErrorKey } from "../errors.ts";
import { ToolStatusLine } from "../../transcript/activity/ToolStatusLine.tsx";
import type { PersonalWikiIndexStatus } from "../types.ts";

/**
 * Has an entry for each state that is drawn; READY has none, as the line is absent then.
 */
const icons = { SCANNING: FolderSync, PAUSED: CirclePause, ERROR: CircleAlert };

/** At the tree's foot, for what is missing in it. */
export function GarbledNames({ count }: { readonly count: number }) {
  const t = useTranslate();
  return (
    <div className="shrink-0 border-t border-line px-3 py-1">
      <ToolStatusLine
        icon={FileQuestionMark}
        title={t("personalWiki.garbledNames", { count })}
        kind="wiki-names"
        state="GARBLED"
        active={false}
        typography="panel"
      />
    </div>
  );
}

/** One line at the tree's foot while the wiki is being read, or can't be. */
export function StatusLine({
  status,
  onChanged,
}: {
  readonly status: PersonalWikiIndexStatus;
  readonly onChanged: () => void;
}) {
  const [t, format] = [useTranslate(), useFormat()];
  const wiki = useOpenWiki();
  const { state, processed, discovered, errorCode } = status;
  // Stands after the hooks, which have to run in the same order on every render. It also rules out
  // READY for the lookups by state below.
  if (state === "READY" || !wiki) return null;
  // The caller is told after a failure as well, so the line follows the real status even when the
  // request was refused.
  const run = (kind: "pause" | "resume" | "refresh") =>
    void wiki.query({ kind }).then(onChanged, () => onChanged());
  // The total is never below what is done: 12 processed with 10 discovered so far reads as 12 of
  // 12.
  const counts = { done: format.number(processed), total: format.number(Math.max(processed, discovered)) };
  const texts = {
    SCANNING: t("personalWiki.indexing", counts),
    PAUSED: t("personalWiki.indexPaused", counts),
    ERROR: t(personalWikiIndexErrorKey(errorCode, "personalWiki.indexQueryFailed")),
  };
  // The constant assertion keeps each pair a tuple with a literal action, which is what run
  // accepts.
  const actions = {
    SCANNING: [t("personalWiki.pause"), "pause"],
    PAUSED: [t("personalWiki.resume"), "resume"],
    ERROR: [t("common.retry"), "refresh"],
  } as const;
  const [label, action] = actions[state];
  return (
    <div className="flex min-h-9 shrink-0 items-center gap-2 border-t border-line py-1 pr-1.5 pl-3">
      <ToolStatusLine
        icon={icons[state]}
        title={texts[state]}
        kind="wiki-index"
        state={state}
        active={state === "SCANNING"}
        typography="panel"
        className="grow"
      />
      <Button tone="ghost" size="compact" onClick={() => run(action)}>
        {label}
      </Button>
    </div>
  );
}
