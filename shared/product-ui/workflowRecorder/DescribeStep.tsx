/*
 * Edits the title, objective, notes and transcript of a recording. Each keystroke goes into a
 * draft under `draftKey`, and the fields show that draft, or the recording itself while there is
 * none. Submitting passes the four texts to the `save` mutation, whose owner must clear the draft
 * afterwards; discarding clears it here. The draft's existence is therefore what marks unsaved
 * changes and brings up the two buttons.
 */
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { PageBody } from "../components/layout/Page.tsx";
import { useDraft, writeDraft } from "../data/drafts.ts";
import type { Mutation } from "../data/useMutation.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { detailsSchema, type RecordingDetails } from "./drafts.ts";

interface DescribeStepProps {
  readonly recording: WorkflowRecorderSession;
  readonly draftKey: string;
  /**
   * Owned by the parent, which also runs it before an analysis. Its pending state makes the fields
   * read-only, so nothing typed during a save is lost when the draft is cleared.
   */
  readonly save: Mutation<RecordingDetails>;
}

export function DescribeStep({ recording, draftKey, save }: DescribeStepProps) {
  const t = useTranslate();
  const format = useFormat();
  // The summary shows at least one second: a duration of 400 ms is formatted as 1000 ms.
  const { durationMs, eventCount, frameCount, state } = recording;
  const draft = useDraft(draftKey, detailsSchema);
  // The draft replaces the recording as a whole, not field by field, so it must hold all four
  // texts.
  const { title, objective, notes, transcript } = draft ?? recording;
  // Writes the complete set with the change on top. The first edit of a title thus also copies the
  // recording's objective, notes and transcript into the draft, and from then on newer stored
  // values of these stay hidden until the draft is gone.
  const change = (changes: Partial<RecordingDetails>) =>
    writeDraft(draftKey, { title, objective, notes, transcript, ...changes });
  // During an analysis the fields are disabled and the buttons hidden, but a draft is kept and
  // shows its buttons again afterwards.
  const isLocked = state === "analyzing";
  return (
    <PageBody>
      <form
        className="flex w-full max-w-200 flex-col pt-2 pb-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // Sends the texts as shown. The title is trimmed only to test for blankness: "   "
          // disables the save button, while " Demo " is sent with its spaces.
          save.mutate({ title, objective, notes, transcript });
        }}
      >
        <p className="mb-4 text-muted">
          {t("workflowRecorder.summary", {
            duration: format.duration(Math.max(1000, durationMs)),
            events: eventCount,
            frames: frameCount,
          })}
        </p>
        <Field label={t("workflowRecorder.field.title")}>
          <Input
            readOnly={save.isPending}
            maxLength={200}
            disabled={isLocked}
            value={title}
            onValueChange={(value) => change({ title: value })}
          />
        </Field>
        <Field
          label={t("workflowRecorder.field.objective")}
          description={t("workflowRecorder.field.objectiveHint")}
        >
          <Textarea
            readOnly={save.isPending}
            autoGrow
            maxLength={4000}
            disabled={isLocked}
            value={objective}
            onValueChange={(value) => change({ objective: value })}
          />
        </Field>
        <Field label={t("workflowRecorder.field.notes")} description={t("workflowRecorder.field.notesHint")}>
          <Textarea
            readOnly={save.isPending}
            maxLength={20_000}
            disabled={isLocked}
            value={notes}
            onValueChange={(value) => change({ notes: value })}
          />
        </Field>
        <Field label={t("workflowRecorder.field.transcript")}>
          <Textarea
            readOnly={save.isPending}
            rows={7}
            maxLength={100_000}
            disabled={isLocked}
            value={transcript}
            onValueChange={(value) => change({ transcript: value })}
          />
        </Field>
        {draft && !isLocked && (
          <div className="sticky bottom-0 -mx-2 flex justify-end gap-2 bg-surface px-2 py-3">
            <Button disabled={save.isPending} onClick={() => writeDraft(draftKey, undefined)}>
              {t("workflowRecorder.discardChanges")}
            </Button>
            <Button type="submit" tone="primary" busy={save.isPending} disabled={title.trim() === ""}>
              {t("common.save")}
            </Button>
          </div>
        )}
      </form>
    </PageBody>
  );
}
