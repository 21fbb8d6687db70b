/*
 * Lets the reader ask questions about a meeting and lists the answers with the passages and
 * documents they cite. The text being typed lives in the draft store under a key for client and
 * meeting; the field, the dictation and submit all read and write it there. Submit finishes a
 * running dictation, reads the draft and sends it, and a success invalidates the list of questions
 * and clears what was sent. Retrying a failed question goes straight to the same mutation, without
 * touching the field first.
 */
import { markdownToPlainText } from "@corvane/client-sdk/text/markdownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import type { Meeting, MeetingQuestion } from "@corvane/client-sdk/meetings/records.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import BookOpen from "lucide-react/icons/book-open";
import { useRef, useState } from "react";
import * as z from "zod/mini";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useSaidEntries } from "../../components/feedback/useSaidEntries.ts";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { clockTime } from "../../components/media/clockTime.ts";
import { Markdown } from "../../components/text/Markdown.tsx";
import { readDraft, useDraft, writeDraft, writtenSince } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useOncePer } from "../../data/useOncePer.ts";
import { DictationButton, type DictationHandle } from "../../dictation/DictationButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText, meetingErrorText, useQuestions } from "../queries.ts";
import { MeetingCitationDocument } from "./MeetingCitationDocument.tsx";
import { Missing } from "./Missing.tsx";
import { Panel } from "./Panel.tsx";

const draftSchema = z.object({ text: z.string() });
/**
 * The field's maxLength limits typing, but dictated words are written to the draft directly, so
 * submit checks the length again.
 */
const MAX_QUESTION_LENGTH = 2000;

/**
 * The cache key is included so that drafts written under different clients do not mix, even for
 * the same meeting id.
 */
export const questionDraftKey = (cacheKey: string, meetingId: string) =>
  `meetings.question:${cacheKey}:${meetingId}`;

interface AnswerProps {
  readonly question: MeetingQuestion;
  readonly onPlay: (atMs: number) => void;
  readonly onAskAgain: (question: string) => void;
}

/**
 * Each part depends on its own data: an answer text or a citation shows as soon as it is there,
 * whatever the state says. Questions without documents get an empty list, so the length can be
 * read without a check.
 */
function Answer({
  question: { question, state, answer, citations, documents = [] },
  onPlay,
  onAskAgain,
}: AnswerProps) {
  const t = useTranslate();
  // Without knowledge the cited documents appear as plain titles that cannot be opened.
  const { knowledge } = useMeetings();
  // The document opened from this answer, or undefined when none is. It is kept per answer, so
  // each one opens and closes its own.
  const [cited, setCited] = useState<(typeof documents)[number]>();
  return (
    <li className="border-b border-line py-4 last:border-0">
      <p className="font-medium break-words whitespace-pre-wrap">{question}</p>
      {state === "RUNNING" && (
        <div role="status" aria-label={t("meetingClient.question.running")} className="mt-3 space-y-2">
          <Skeleton className="w-4/5" />
          <Skeleton className="w-1/2" />
        </div>
      )}
      {state === "FAILED" && (
        <p className="mt-1 text-danger-ink">
          {t("meetingClient.question.failed")}{" "}
          <Button size="compact" tone="ghost" onClick={() => onAskAgain(question)}>
            {t("common.retry")}
          </Button>
        </p>
      )}
      {answer && (
        <div className="mt-1">
          <Markdown kind="answer" text={answer} />
        </div>
      )}
      {citations.length > 0 && (
        <ul aria-label={t("meetingClient.question.citations")} className="mt-2 space-y-0.5">
          {citations.map(({ seq, startMs, text, speakerLabel }) => (
            <li key={seq}>
              <button
                type="button"
                className="flex w-full gap-2 rounded-sm px-1 py-0.5 text-left text-sm text-muted hover:bg-fill hover:text-ink"
                onClick={() => onPlay(startMs)}
              >
                <span className="shrink-0 tabular-nums">{clockTime(startMs)}</span>
                <span className="truncate">
                  {speakerLabel && `${speakerLabel}: `}
                  {text}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
      {documents.length > 0 && (
        <ul aria-label={t("meetingClient.question.documents")} className="mt-2 space-y-0.5">
          {documents.map((document) => (
            <li key={document.documentId} className="flex items-center gap-2 px-1 text-sm">
              <BookOpen aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
              {knowledge ? (
                <TextButton className="truncate" onClick={() => setCited(document)}>
                  {document.title}
                </TextButton>
              ) : (
                <span className="truncate text-muted">{document.title}</span>
              )}
            </li>
          ))}
        </ul>
      )}
      {knowledge && cited && (
        <MeetingCitationDocument client={knowledge} cited={cited} onClose={() => setCited(undefined)} />
      )}
    </li>
  );
}

interface QuestionPanelProps {
  readonly meeting: Meeting;
  /**
   * The caller keeps the panel mounted and switches this, so questions go on loading their state
   * while it is hidden.
   */
  readonly open: boolean;
  readonly onPlay: (atMs: number) => void;
  readonly onClose: () => void;
}

/** Answers about the meeting. What is typed stays when the panel closes. */
export function QuestionPanel({ meeting, open, onPlay, onClose }: QuestionPanelProps) {
  const t = useTranslate();
  const { client, dictation, onConfigure } = useMeetings();
  const draftKey = questionDraftKey(client.cacheKey, meeting.id);
  const text = useDraft(draftKey, draftSchema)?.text ?? "";
  // An emptied field removes the draft instead of storing an empty one.
  const setText = (next: string) => writeDraft(draftKey, next === "" ? undefined : { text: next });
  const questions = useQuestions(client, meeting.id);
  // A closed panel hands over no entries, so nothing is told about answers the reader has not got
  // in front of them. A running question has no text yet; the other two states give functions,
  // which puts off the work until the text is wanted.
  useSaidEntries(open ? questions.data : undefined, ({ id, state, answer = "" }) => ({
    id,
    text: {
      RUNNING: undefined,
      // Markdown signs would only disturb here, so the plain text is used.
      ANSWERED: () => markdownToPlainText(answer).text,
      FAILED: () => t("meetingClient.question.failed"),
    }[state],
  }));
  const list = useRef<HTMLOListElement>(null);
  // The key below joins open, id and state. It changes when the panel opens, when a question is
  // added, and when the last one moves on, as from "true q7 RUNNING" to "true q7 ANSWERED"; each
  // change scrolls the last entry into view once. With no questions the optional calls do nothing.
  const last = questions.data?.at(-1);
  // Below many others, nobody would see that it is answered.
  useOncePer(`${open} ${last?.id} ${last?.state}`, () =>
    list.current?.lastElementChild?.scrollIntoView({ block: "start" }),
  );
  const ask = useDraftMutation(draftKey, (question: string, key) => client.ask(meeting.id, question, key), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "questions", meeting.id]],
    // The reader can type while the question is under way, so the draft is read afresh. If "Who
    // leads? " is still there, it equals the sent "Who leads?" after trimming and is cleared;
    // otherwise writtenSince works out from both texts what stays. A retried question ends here
    // too, when the draft may be about something else.
    onSuccess(_asked, question) {
      const now = readDraft(draftKey, draftSchema)?.text ?? "";
      // The next one may have been begun.
      setText(trimText(now) === question ? "" : writtenSince(question, now));
    },
  });
  // Stays null where dictation is not offered.
  const speech = useRef<DictationHandle>(null);
  async function submit() {
    // Dictation is ended first, so that its last words reach the draft before it is sent. If
    // finish gives a false result, nothing is sent.
    if (speech.current && !(await speech.current.finish())) return;
    // Read from the store after the wait: the text of this render would lack words that arrived in
    // the meantime.
    const question = trimText(readDraft(draftKey, draftSchema)?.text ?? "");
    // A question of 2000 characters is sent, one of 2001 is not. Whatever is held back stays in
    // the field.
    if (question && question.length <= MAX_QUESTION_LENGTH) ask.mutate(question);
  }
  // Without a model the field and the send button are disabled and the hint for an empty list is
  // left out, but earlier answers remain readable.
  const cannotAnswer = meeting.missing.includes("model");

  return (
    <Panel title={t("meetingClient.question.title", { title: meeting.title })} open={open} onClose={onClose}>
      <div className="flex min-h-0 grow flex-col overflow-y-auto px-5">
        {cannotAnswer && <Missing requirement="model" />}
        <AsyncView
          query={questions}
          errors={meetingErrorText}
          empty={!cannotAnswer && <EmptyState title={t("meetingClient.question.empty")} />}
        >
          {(items) => (
            <ol ref={list}>
              {items.map((question) => (
                <Answer key={question.id} question={question} onPlay={onPlay} onAskAgain={ask.mutate} />
              ))}
            </ol>
          )}
        </AsyncView>
      </div>
      <div className="flex shrink-0 items-end gap-1 px-5 pt-2 pb-4">
        <Textarea
          autoGrow
          rows={1}
          maxLength={MAX_QUESTION_LENGTH}
          aria-label={t("meetingClient.question.field")}
          placeholder={t("meetingClient.question.field")}
          value={text}
          disabled={cannotAnswer}
          onValueChange={setText}
          onEnter={() => void submit()}
        />
        {dictation && (
          <DictationButton
            ref={speech}
            controller={dictation}
            onConfigureSpeech={onConfigure?.speech}
            onText={(heard) => {
              // Taken from the store and not from the rendered text, so that results in quick
              // succession add up. Empty parts are dropped before joining: no draft and "hello"
              // give "hello", while "Who" and "leads" give "Who leads".
              const typed = readDraft(draftKey, draftSchema)?.text;
              setText([typed, heard].filter(Boolean).join(" "));
            }}
          />
        )}
        <IconButton
          icon={ArrowUp}
          tone="primary"
          label={t("meetingClient.question.send")}
          busy={ask.isPending}
          disabled={text.trim() === "" || cannotAnswer}
          onClick={() => void submit()}
        />
      </div>
    </Panel>
  );
}
