import {
  FEEDBACK_CATEGORIES,
  MAX_FEEDBACK_TEXT_LENGTH,
  MAX_FEEDBACK_TITLE_LENGTH,
  type FeedbackCategory,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { useState } from "react";
import { flushSync } from "react-dom";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useLeaveGuard } from "../shell/tabs/useLeaveGuard.ts";
import { CATEGORY_ICONS } from "./labels.tsx";
import { HISTORY_KEY, readFeedbackFiles, SEND_ERRORS } from "./requests.ts";
import type { FeedbackActions, FeedbackEnvironment } from "./types.ts";
import { useFeedbackFiles } from "./useFeedbackFiles.tsx";

interface FeedbackFormProps {
  readonly environment: FeedbackEnvironment;
  readonly submit: FeedbackActions["submit"];
  readonly onSubmitted: (feedbackId: string) => void;
}

export function FeedbackForm({ environment, submit, onSubmitted }: FeedbackFormProps) {
  const t = useTranslate();
  const [category, setCategory] = useState<FeedbackCategory>("BUG");
  const [title, setTitle] = useState("");
  const [message, setMessage] = useState("");
  useLeaveGuard((title + message).trim() !== "");
  const [checked, setChecked] = useState(false);
  const { files, picker, dropZone, clear } = useFeedbackFiles();
  const { submitterName, organizationName, ...client } = environment;

  const send = useMutation(
    async () =>
      submit({
        category,
        title,
        message,
        clientType: "DESKTOP",
        ...client,
        attachments: await readFeedbackFiles(files),
      }),
    {
      invalidates: [HISTORY_KEY],
      errors: SEND_ERRORS,
      inlineError: true,
      successMessage: t("feedback.submitted"),
      onSuccess({ id }) {
        setTitle("");
        setMessage("");
        setChecked(false);
        clear();
        onSubmitted(id);
      },
    },
  );

  return (
    <form
      {...dropZone}
      noValidate
      aria-label={t("feedback.new")}
      onSubmit={(event) => {
        event.preventDefault();
        if (title.trim() && message.trim()) return send.mutate();
        flushSync(() => setChecked(true));
        event.currentTarget.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
      }}
    >
      <h2 className="mb-4 text-lg font-semibold">{t("feedback.new")}</h2>
      <fieldset disabled={send.isPending} className="min-w-0">
        <SegmentedControl
          aria-label={t("feedback.category")}
          className="mb-5"
          value={category}
          onValueChange={setCategory}
          choices={FEEDBACK_CATEGORIES.map((value) => ({
            value,
            label: t(`feedback.category.${value}`),
            icon: decorativeIcon(CATEGORY_ICONS[value]),
          }))}
        />
        <Field
          label={t("feedback.title")}
          error={checked && !title.trim() ? t("feedback.titleRequired") : undefined}
        >
          <Input
            readOnly={send.isPending}
            value={title}
            maxLength={MAX_FEEDBACK_TITLE_LENGTH}
            onValueChange={setTitle}
          />
        </Field>
        <Field
          label={t("feedback.message")}
          error={checked && !message.trim() ? t("feedback.messageRequired") : undefined}
        >
          <Textarea
            readOnly={send.isPending}
            rows={7}
            value={message}
            maxLength={MAX_FEEDBACK_TEXT_LENGTH}
            placeholder={t(`feedback.placeholder.${category}`)}
            onValueChange={setMessage}
          />
        </Field>
        {picker}
      </fieldset>
      {send.errorText && <Alert className="mt-4">{send.errorText}</Alert>}
      <div className="mt-5 flex items-center gap-6 border-t border-line pt-4">
        <p className="min-w-0 grow text-sm wrap-anywhere text-muted">
          {t("feedback.environment", {
            submitter: submitterName,
            organization: organizationName,
            version: client.clientVersion,
            system: client.systemVersion,
            path: client.currentPath,
          })}
        </p>
        <Button type="submit" tone="primary" busy={send.isPending}>
          {t("feedback.submit")}
        </Button>
      </div>
    </form>
  );
}
