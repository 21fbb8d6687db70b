/*
 * Takes the last complete answer from the rendered transcript and announces it if its sequence is
 * higher than any heard before. The history is read without subscribing, so the caller has to
 * render when it changes.
 */
import { useEffect, useEffectEvent, useRef, type RefObject } from "react";
import { announce } from "../components/feedback/announce.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../shell/tabs/documentTab.ts";
import type { TranscriptHistory } from "./history/transcriptHistory.ts";

const MAX_SAID_LENGTH = 3000;
const QUESTION = "[data-slot=user-message]";
const ANSWER = "[data-slot=agent-message]:not([data-phase=commentary])";

/** Says each answer once it is complete. The list stays silent, since writing and scrolling fill it, too. */
export function useSaidAnswers(
  root: RefObject<HTMLElement | null>,
  running: boolean,
  history: TranscriptHistory,
): void {
  const t = useTranslate();
  const isVisible = useDocumentTabVisible();
  const { entries, loaded, hasMoreAfter } = history.getSnapshot();
  /** The last answer that was there or has been said. */
  const heard = useRef<number>(undefined);
  const listen = useEffectEvent(() => {
    // Forgetting makes the next run a silent baseline, so answers that come with loading or paging
    // aren't said.
    if (!loaded || hasMoreAfter) return void (heard.current = undefined);
    const messages = [...(root.current?.querySelectorAll<HTMLElement>(`${QUESTION}, ${ANSWER}`) ?? [])];
    // During a turn, only what stands before the last question is complete. With no question the
    // index is -1, which leaves no candidates.
    const end = running ? messages.findLastIndex((message) => message.matches(QUESTION)) : messages.length;
    const answer = messages.slice(0, Math.max(0, end)).findLast((message) => message.matches(ANSWER));
    const row = answer?.closest<HTMLElement>("[data-workbench-message-sequence]");
    const sequence = Number(row?.dataset["workbenchMessageSequence"] ?? 0);
    const before = heard.current;
    // Recorded before the checks, so an answer that came while the tab was hidden isn't said
    // later. With 12 heard, 18 is said once.
    heard.current = Math.max(before ?? 0, sequence);
    if (!answer || before === undefined || sequence <= before || !isVisible) return;
    const text = (answer.firstElementChild as HTMLElement).innerText.slice(0, MAX_SAID_LENGTH).toWellFormed();
    const label = t("desktop.workbench.transcript.answer");
    announce(`${history.sessionId}:${sequence}`, t("common.labelled", { label, text }));
  });
  const question = entries.findLast(({ kind }) => kind === "user-message")?.sequence;
  // Undefined during a turn, so that streamed entries don't run the effect each time.
  const last = running ? undefined : entries.at(-1);
  useEffect(() => listen(), [running, loaded, hasMoreAfter, question, last]);
}
