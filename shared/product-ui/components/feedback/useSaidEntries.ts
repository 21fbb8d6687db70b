import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { announce } from "./announce.ts";

const MAX_SAID = 3;
const MAX_SAID_LENGTH = 3000;

/** An entry of a list to which others add. */
export interface SaidEntry {
  readonly id: string;
  /** Absent for the reader's own, and until it is complete. */
  readonly text: (() => string) | undefined;
}

/**
 * Says what others add to a list, from its newest end, while the list is open. The list itself stays silent, since
 * scrolling fills it, too. Without entries, nothing is known yet of what has been there before.
 */
export function useSaidEntries<Entry>(
  entries: readonly Entry[] | undefined,
  describe: (entry: Entry) => SaidEntry,
): void {
  const t = useTranslate();
  const isVisible = useDocumentTabVisible();
  /** Whether each was complete. */
  const heard = useRef<ReadonlyMap<string, boolean>>(undefined);
  const hear = useEffectEvent(() => {
    const before = heard.current;
    const all = entries?.map(describe);
    heard.current = all && new Map(all.map(({ id, text }) => [id, text !== undefined]));
    if (!all || !before || !isVisible) return;
    const end = all.findLastIndex(({ id }) => before.has(id));
    // Another list, or another page of it.
    if (end < 0 && before.size > 0) return;
    const added = all.flatMap(({ id, text }, index) =>
      text && !(before.get(id) ?? index < end) ? { id, text } : [],
    );
    if (added.length > MAX_SAID)
      announce(`${added.at(-1)?.id}:count`, t("groupChat.unread.count", { count: added.length }));
    else for (const { id, text } of added) announce(id, text().slice(0, MAX_SAID_LENGTH).toWellFormed());
  });
  useEffect(() => hear(), [entries]);
}
