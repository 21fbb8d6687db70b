/*
 * Shows an agent's request for human input, either as a form that asks one question at a time or,
 * once it can't be answered here, as the prompt with its response. Answers and the current step
 * live in the draft from useReplyDraft; every edit writes a changed draft, and the step, the
 * composed response and the problem message are derived from it on each render. Submitting checks
 * all questions, sends the composed response and then closes the form through local state. Files
 * are uploaded and removed separately, and their results are laid over the request's own list.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  answerText,
  answerTo,
  composeHumanResponse,
  MAX_HUMAN_RESPONSE_LENGTH,
  replyQuestions,
  typedAnswers,
  type HumanAnswer,
} from "@corvane/client-sdk/executions/humanReplies.ts";
import type { InterventionPrompt } from "@corvane/client-sdk/executions/intervention.ts";
import { markdownToPlainText } from "@corvane/client-sdk/text/markdownText.ts";
import type { WorkItemHumanRequest } from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import type { MessageKey } from "@corvane/localization";
import MessageCircleQuestionMark from "lucide-react/icons/message-circle-question-mark";
import X from "lucide-react/icons/x";
import { useId, useState } from "react";
import { useKeptUploads } from "../attachments/keptUploads.ts";
import { UploadingFiles } from "../attachments/UploadingFiles.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { useSaidText } from "../components/feedback/useSaidText.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { AttachFilesButton } from "../components/files/AttachFilesButton.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { FieldMessage } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { OptionList } from "../components/forms/OptionList.tsx";
import { writtenField } from "../components/forms/whoWrote.ts";
import { DecidedTextContext } from "../components/text/decidedText.ts";
import { sendDraft, useSendingDraft, writeDraft } from "../data/drafts.ts";
import { errorMessage } from "../data/errorMessage.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";
import type { HumanReplyAttachmentPort } from "../workItems/humanInputPorts.ts";
import { useReplyDraft, type ReplyDraftPort } from "./useReplyDraft.ts";

/**
 * Sending the answers and removing a file run under one sending key, so this value tells which
 * button has to look busy.
 */
type Work = "send" | "files";

interface HumanRequestReplyFormProps extends ReplyDraftPort {
  readonly request: WorkItemHumanRequest;
  /** Stands in for the prompt of a request that has no questions. */
  readonly intervention?: InterventionPrompt | undefined;
  readonly attachments?: HumanReplyAttachmentPort | undefined;
  /** Keeps files until they are uploaded; names the account and the workspace. */
  readonly filesKey?: string;
  /**
   * Gets the composed response to all questions and, apart from it, what typedAnswers takes from
   * them. A rejection ends in a toast and leaves the form open.
   */
  readonly resolveHumanRequest: (requestId: string, response: string, userText: string) => Promise<unknown>;
}

function ReplyForm({
  request,
  intervention,
  attachments,
  filesKey = "",
  resolveHumanRequest,
  ...drafts
}: HumanRequestReplyFormProps) {
  // After the named props are taken out, drafts holds loadDraft and saveDraft, the port that
  // useReplyDraft needs.
  const [t, format] = [useTranslate(), useFormat()];
  const questionId = useId();
  const { requestId, viewerCanRespond } = request;
  // The response that was accepted from this form. It closes the form and is shown as the answer
  // without waiting for the request prop to change.
  const [sent, setSent] = useState<string>();
  // The request may be a cached one that is still being reloaded, so only the changes are kept here.
  const [fileChanges, setFileChanges] = useState<Readonly<Record<string, WorkItemFile | undefined>>>({});
  const sendingKey = `humanRequest:${requestId}`;
  // The work handed to sendDraft comes back here; busy is undefined while nothing is being sent.
  const [busy] = (useSendingDraft(sendingKey) ?? []) as readonly Work[];
  // A missing answer is reported only after the first attempt to submit, not while the user is
  // still on the way through the questions.
  const [attempted, setAttempted] = useState(false);
  // Everything that edits depends on this: the draft hook, the uploads and the form itself. A
  // viewer who can't respond sees a pending request as plain text.
  const isOpen = viewerCanRespond && request.status === "PENDING" && sent === undefined;
  const draftKey = `${filesKey}:answers:${requestId}`;
  const [{ answers, activeQuestionId }, changeDraft] = useReplyDraft(draftKey, requestId, drafts, isOpen);

  // Undefined marks a removed file. The key has to stay, since it must override the same id in
  // request.attachments. The updater form keeps changes that finish close together from
  // overwriting each other.
  const changeFile = (id: string, file: WorkItemFile | undefined) =>
    setFileChanges((earlier) => ({ ...earlier, [id]: file }));
  const { uploading, add } = useKeptUploads(
    filesKey,
    {
      // Without an attachment port this resolves to undefined, which onStored ignores.
      upload: async (file) => attachments?.upload(requestId, file),
      onStored: (stored) => stored && changeFile(stored.id, stored),
      onFailed: ({ name }) => productToast.error(t("work.humanRequest.attachments.uploadFailed", { name })),
    },
    isOpen && attachments !== undefined,
  );
  const isUploading = uploading.length > 0;

  // The intervention's prompt counts only if it brings suggestions; with an empty list the
  // request's own prompt stays.
  const prompt = intervention?.suggestions.length ? intervention.prompt : request.prompt;
  const questions = replyQuestions({ ...request, prompt }, intervention?.suggestions);
  // An active id that is missing, or no longer among the questions, gives -1, which becomes the
  // first step.
  const step = Math.max(
    0,
    questions.findIndex(({ id }) => id === activeQuestionId),
  );
  const question = questions[step];
  // A closed request shows its whole prompt rather than the question of one step.
  const shown = isOpen ? question?.question : request.prompt;
  // This hook has to stay above the early return below, because React needs the same hooks in the
  // same order on each render.
  useSaidText(request.status === "PENDING" && shown ? markdownToPlainText(shown).text : undefined);
  if (!question) return undefined;
  const { chosen, custom, userText } = answerTo(question, answers);
  const response = composeHumanResponse(questions, answers);
  // The limit applies to the composed response of all questions, so the message can appear on any
  // step, not just the one whose answer is long.
  const isTooLong = response.length > MAX_HUMAN_RESPONSE_LENGTH;
  const isLast = step === questions.length - 1;
  // Replaces the answer of the current question and copies the others, so going back and forth
  // between steps loses nothing.
  const answer = (value: HumanAnswer) => changeDraft({ answers: { ...answers, [question.id]: value } });
  // The step is kept as a question id, not a number, so it is saved with the draft. An index
  // outside the list stores undefined, which leads to the first step.
  const go = (index: number) => changeDraft({ activeQuestionId: questions[index]?.id });

  const listed = Object.fromEntries(request.attachments.map((file) => [file.id, file]));
  // Later keys win, and undefined drops a file. With a and b listed and the changes { b:
  // undefined, c }, the files shown are a and c.
  const files = Object.values({ ...listed, ...fileChanges }).filter((file) => file !== undefined);

  // The catch sits inside the operation, so a failure becomes a toast and the promise that
  // sendDraft receives still resolves.
  const perform = (
    work: Work,
    operation: () => Promise<unknown>,
    fallback: MessageKey = "common.error.unknown",
  ) =>
    sendDraft(
      sendingKey,
      () =>
        operation().catch((failure: unknown) => productToast.error(errorMessage(failure, { fallback }, t))),
      work,
    );

  function submit() {
    setAttempted(true);
    // Steps can be passed without an answer, so all questions are checked here. With the first and
    // third of three answered, this gives 1 and the form moves to the second; -1 means that
    // nothing is missing.
    const unanswered = questions.findIndex((each) => answerText(each, answers) === "");
    if (unanswered >= 0) return go(unanswered);
    if (isTooLong) return;
    const send = async () => {
      // The steps below run only once the request has been accepted. If it is rejected, the form
      // stays open and the draft is kept for another try.
      await resolveHumanRequest(requestId, response, typedAnswers(questions, answers));
      // This also disables the draft hook, whose cleanup cancels a save that is still waiting for
      // its timer.
      setSent(response);
      writeDraft(draftKey, undefined);
      productToast.success(t("work.humanRequest.submitted"));
    };
    void perform("send", send, "work.humanRequest.submitFailed");
  }
  // Shared by the button and by Enter in both inputs, so they all advance until the last step and
  // submit there.
  const proceed = () => (isLast ? submit() : go(step + 1));

  // The file leaves the list only after the port has confirmed the removal; a failure keeps it
  // visible.
  function remove(port: HumanReplyAttachmentPort, file: WorkItemFile) {
    const operation = () => port.remove(requestId, file).then(() => changeFile(file.id, undefined));
    void perform("files", operation, "work.humanRequest.attachments.removeFailed");
  }

  // Excess length takes precedence over a missing answer. With neither, this is false and the
  // message stays empty.
  const problem = isTooLong
    ? t("work.humanRequest.tooLong", { limit: format.number(MAX_HUMAN_RESPONSE_LENGTH) })
    : attempted && answerText(question, answers) === "" && t("work.humanRequest.required");
  // On a single-choice question an option and typed text exclude each other: choosing clears the
  // text, and typing clears the choice. A multiple-choice question keeps both. The option list is
  // keyed by question, so its internal state starts afresh at each step.
  return (
    <section
      data-slot="human-request"
      aria-label={t("work.humanRequest.title")}
      className="flex flex-col gap-2.5 rounded-lg border border-accent-ink/40 bg-surface p-3 animate-appear"
    >
      <div className="flex gap-2">
        <MessageCircleQuestionMark aria-hidden="true" className="mt-0.5 size-4.5 shrink-0 text-accent-ink" />
        <div id={questionId} className="min-w-0 grow font-medium">
          <DecidedTextContext value={isOpen}>
            <AgentMarkdown readOnly text={shown ?? ""} />
          </DecidedTextContext>
        </div>
        {isOpen && questions.length > 1 && (
          <span className="shrink-0 text-sm text-muted tabular-nums">
            {step + 1} / {questions.length}
          </span>
        )}
      </div>
      {isOpen ? (
        <>
          <OptionList
            key={question.id}
            questionId={questionId}
            options={question.options}
            multiple={question.multiple}
            chosen={chosen}
            onChange={(next) =>
              answer({
                chosen: next,
                ...(question.multiple ? { custom, userText } : { custom: "", userText: "" }),
              })
            }
            onEnter={proceed}
          />
          {(question.allowCustom || question.options.length === 0) && (
            <Textarea
              autoGrow
              aria-label={t("work.humanRequest.answer")}
              placeholder={t("work.humanRequest.answer")}
              {...writtenField({ text: custom, userText }, ({ text, ...typed }) =>
                answer({ chosen: question.multiple ? chosen : [], custom: text, ...typed }),
              )}
              onEnter={proceed}
            />
          )}
          <ul className="flex flex-wrap gap-1.5 empty:hidden">
            {files.map((file) => (
              <li
                key={file.id}
                className="flex h-7 max-w-64 items-center gap-1.5 rounded-md bg-fill pl-2 text-sm"
              >
                <ProductFileTypeIcon filename={file.fileName} />
                <span className="truncate">{visibleFileName(file.fileName)}</span>
                <IconButton
                  icon={X}
                  size="compact"
                  label={t("work.humanRequest.attachments.remove", { name: file.fileName })}
                  onClick={() => attachments && remove(attachments, file)}
                />
              </li>
            ))}
          </ul>
          <UploadingFiles uploadsKey={filesKey} files={uploading} />
          <div className="flex items-center gap-2">
            {attachments && (
              <AttachFilesButton
                label={t("work.humanRequest.attachments.add")}
                busy={isUploading || busy === "files"}
                onFiles={(picked) => void add(picked)}
              />
            )}
            <FieldMessage invalid className="grow">
              {problem}
            </FieldMessage>
            {step > 0 && <Button onClick={() => go(step - 1)}>{t("common.back")}</Button>}
            <Button tone="primary" busy={busy === "send"} disabled={isLast && isUploading} onClick={proceed}>
              {t(`work.humanRequest.${isLast ? "submit" : "next"}`)}
            </Button>
          </div>
        </>
      ) : (
        <p className="pl-6.5 text-sm whitespace-pre-wrap text-muted">
          {sent ??
            request.response ??
            t(
              request.status === "PENDING"
                ? "work.approval.waitingForRequester"
                : "work.humanRequest.unanswered",
            )}
        </p>
      )}
    </section>
  );
}

/** An agent's questions, one at a time. What is typed or in flight for one request never reaches the next. */
export const HumanRequestReplyForm = (props: HumanRequestReplyFormProps) => (
  <ReplyForm key={props.request.requestId} {...props} />
);
