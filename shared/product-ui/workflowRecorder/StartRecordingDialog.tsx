/*
 * Collects a title, an objective and the audio choices for a new recording and starts it through
 * the actions handed in. What the user enters stays in local state until the form is submitted,
 * when the callback given to useWriteForm builds the input from it. The form that the hook returns
 * is spread into the dialog, and onStarted is registered to receive the recording on success.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { Switch } from "../components/forms/Switch.tsx";
import { SettingsRow } from "../components/layout/Settings.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { RECORDER, type Microphone, type WorkflowRecorderActions } from "./types.ts";

interface StartRecordingDialogProps {
  readonly actions: WorkflowRecorderActions;
  readonly microphones: readonly Microphone[];
  /**
   * When false, a recording can still be started: the speech switch is just held off and its row
   * says why.
   */
  readonly speechRecognitionAvailable: boolean;
  readonly onStarted: (recording: WorkflowRecorderSession) => void;
  readonly onClose: () => void;
}

export function StartRecordingDialog({
  actions,
  microphones,
  speechRecognitionAvailable,
  onStarted,
  onClose,
}: StartRecordingDialogProps) {
  const t = useTranslate();
  const [title, setTitle] = useState("");
  const [objective, setObjective] = useState("");
  const [usesMicrophone, setUsesMicrophone] = useState(true);
  const [writesSpeech, setWritesSpeech] = useState(true);
  // The empty string is the choice of the default microphone. It becomes undefined at the start,
  // so no device id is passed on.
  const [microphone, setMicrophone] = useState("");
  // The wish and the result are kept apart. Turning the microphone off makes this false but leaves
  // writesSpeech as it was, so turning it on again brings the earlier choice back.
  const speechRecognitionEnabled = usesMicrophone && writesSpeech && speechRecognitionAvailable;
  const form = useWriteForm(
    () =>
      actions.start(
        {
          title: title.trim(),
          objective: trimText(objective),
          microphoneEnabled: usesMicrophone,
          speechRecognitionEnabled,
        },
        microphone || undefined,
      ),
    { errors: actions.errorMessage, invalidates: [[RECORDER, "list"]], onClose, onSuccess: onStarted },
  );
  // The picker needs more than one microphone to appear. Entries with the id "" or "default" are
  // dropped because the first choice already stands for them: the ids "default", "a" and "b" give
  // the choices "", "a" and "b".
  return (
    <FormDialog
      title={t("workflowRecorder.record")}
      description={t("workflowRecorder.start.description")}
      submitLabel={t("workflowRecorder.start.submit")}
      submitDisabled={title.trim() === ""}
      {...form}
    >
      <Field label={t("workflowRecorder.field.title")}>
        <Input autoFocus maxLength={200} value={title} onValueChange={setTitle} />
      </Field>
      <Field
        label={t("workflowRecorder.field.objective")}
        description={t("workflowRecorder.field.objectiveHint")}
      >
        <Textarea maxLength={4000} value={objective} onValueChange={setObjective} />
      </Field>
      <div className="divide-y divide-line rounded-lg border border-line">
        <SettingsRow label={t("workflowRecorder.start.microphone")}>
          <Switch checked={usesMicrophone} onCheckedChange={setUsesMicrophone} />
        </SettingsRow>
        {usesMicrophone && microphones.length > 1 && (
          <SettingsRow label={t("workflowRecorder.microphone")}>
            <Select
              value={microphone}
              onValueChange={setMicrophone}
              choices={[
                { value: "", label: t("workflowRecorder.microphone.default") },
                ...microphones
                  .filter(({ deviceId }) => deviceId !== "" && deviceId !== "default")
                  .map(({ deviceId, label }) => ({ value: deviceId, label })),
              ]}
            />
          </SettingsRow>
        )}
        <SettingsRow
          label={t("workflowRecorder.start.speech")}
          description={!speechRecognitionAvailable && t("workflowRecorder.start.speechUnavailable")}
        >
          <Switch
            disabled={!usesMicrophone || !speechRecognitionAvailable}
            checked={speechRecognitionEnabled}
            onCheckedChange={setWritesSpeech}
          />
        </SettingsRow>
      </div>
    </FormDialog>
  );
}
