/*
 * Lets the user write feedback and send it together with files and some facts about the client.
 * The text lives in the draft kept under `draftKey`, not in component state: an edit writes a
 * whole new draft, and the fields show whatever `useDraft` gives back. Submitting first looks for
 * blank text and only then starts the mutation, which reads the files into bytes at that moment.
 * After a success the draft and the sent files are dropped before the owner learns the new id.
 */
import {
  FEEDBACK_CATEGORIES,
  MAX_FEEDBACK_TEXT_LENGTH,
  MAX_FEEDBACK_TITLE_LENGTH,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { useState } from "react";
import { flushSync } from "react-dom";
import * as z from "zod/mini";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { useDraft, writeDraft } from "../data/drafts.ts";
import { useDraftMutation } from "../data/useDraftMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { CATEGORY_ICONS } from "./labels.tsx";
import { HISTORY_KEY, readFeedbackFiles, SEND_ERRORS } from "./requests.ts";
import type { FeedbackActions, FeedbackEnvironment } from "./types.ts";
import { useFeedbackFiles } from "./useFeedbackFiles.tsx";

/**
 * Lazy, so the object is built when the schema is first used and not when the module loads. It
 * sets no lengths; those are limited by `maxLength` on the inputs.
 */
const draftSchema = z.lazy(() =>
  z.object({ category: z.enum(FEEDBACK_CATEGORIES), title: z.string(), message: z.string() }),
);

/**
 * Shown while no draft is kept, which is also the state after a successful send. BUG is therefore
 * the preselected category.
 */
const EMPTY = { category: "BUG", title: "", message: "" } as const;

interface FeedbackFormProps {
  /** What is written is kept under it until it is sent. */
  readonly draftKey: string;
  readonly environment: FeedbackEnvironment;
  readonly submit: FeedbackActions["submit"];
  readonly onSubmitted: (feedbackId: string) => void;
}

export function FeedbackForm({ draftKey, environment, submit, onSubmitted }: FeedbackFormProps) {
  const t = useTranslate();
  const draft: z.infer<typeof draftSchema> = useDraft(draftKey, draftSchema) ?? EMPTY;
  const { category, title, message } = draft;
  // Writes all three fields, since the draft is replaced as a whole: `{ title: "Crash" }` on an
  // empty form stores BUG, "Crash" and an empty message.
  const change = (fields: Partial<typeof draft>) => writeDraft(draftKey, { ...draft, ...fields });
  // Set by an attempt to send blank text. Until then no field complains; afterwards an error goes
  // as soon as its field has text.
  const [checked, setChecked] = useState(false);
  const { files, picker, dropZone, clear } = useFeedbackFiles(draftKey);
  // The two names are only displayed below the form. What remains in `client` is spread into the
  // request.
  const { submitterName, organizationName, ...client } = environment;

  // Takes no input, because text and files come from the render. `requestId` is handed on to
  // `submit` unchanged.
  const send = useDraftMutation(
    draftKey,
    async (_input: void, requestId) =>
      submit(
        {
          category,
          title,
          message,
          clientType: "DESKTOP",
          ...client,
          attachments: await readFeedbackFiles(files),
        },
        requestId,
      ),
    {
      invalidates: [HISTORY_KEY],
      errors: SEND_ERRORS,
      inlineError: true,
      successMessage: t("feedback.submitted"),
      onSuccess({ id }) {
        writeDraft(draftKey, undefined);
        // Without this, the emptied form would at once report both texts as missing if an earlier
        // attempt had been blank.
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
        // Keeps the browser from submitting the form itself, which would load a page.
        event.preventDefault();
        // Text of spaces alone counts as blank. Trimming serves this check only; the text is sent
        // as written.
        if (title.trim() && message.trim()) return send.mutate();
        // Rendered at once, so that the invalid field is marked in the document before the next
        // line looks for it.
        flushSync(() => setChecked(true));
        // The first match in document order: the title if both texts are blank, otherwise the
        // message.
        event.currentTarget.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
      }}
    >
      <h2 className="mb-4 text-lg font-semibold">{t("feedback.new")}</h2>
      <fieldset disabled={send.isPending} className="min-w-0">
        <SegmentedControl
          aria-label={t("feedback.category")}
          className="mb-5"
          value={category}
          onValueChange={(value) => change({ category: value })}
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
            onValueChange={(value) => change({ title: value })}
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
            onValueChange={(value) => change({ message: value })}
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
