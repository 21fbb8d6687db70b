/*
 * Collects what one launch of a published flow needs and sends it through the screen's api. The
 * chosen flow id and the five texts are local state, lost when the dialog unmounts. On submit the
 * texts are converted, trimmed and built into launch inputs before the call goes out. The screen's
 * shared state decides what follows: closing clears its `launch` entry, and a success also moves
 * the screen to the new instance.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { toEnteredText } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { buildValueFlowLaunchInputs } from "@corvane/client-sdk/valueFlows/launchInputs.ts";
import type { PublishedValueFlow } from "@corvane/client-sdk/valueFlows/records.ts";
import { useState } from "react";
import { MoreSettings } from "../agents/form/MoreSettings.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useNotices, useValueFlows } from "./context.ts";
import { MetricNameInput } from "./MetricNameInput.tsx";

/**
 * These keys are the field names `control` accepts, and the submit handler hands them on unchanged
 * to the input builder, so renaming one changes what the builder receives.
 */
const blank = {
  businessObjectTitle: "",
  businessObjectKey: "",
  inputKey: "",
  inputValue: "",
  payloadJson: "",
};

export function LaunchDialog({
  published,
  initialId,
}: {
  readonly published: readonly PublishedValueFlow[];
  readonly initialId: string;
}) {
  const t = useTranslate();
  const { api, change } = useValueFlows();
  // The prop only seeds this state. A different `initialId` has no effect while the dialog stays
  // mounted.
  const [flowId, setFlowId] = useState(initialId);
  const [form, setForm] = useState(blank);
  // Undefined when the id matches no published flow. The combobox then shows no choice and
  // submitting is disabled, although `flowId` keeps the unmatched id.
  const flow = published.find(({ id }) => id === flowId);
  const write = useWriteForm(
    async () => {
      const texts = Object.entries(form).map(([name, text]) => [name, trimText(toEnteredText(text))]);
      return api.launch(flowId, buildValueFlowLaunchInputs(Object.fromEntries(texts)));
    },
    {
      ...useNotices("valueFlow.notice.launched", "valueFlow.notice.launchFailed"),
      onClose: () => change({ launch: "" }),
      // A single change closes the dialog and selects the new instance in the list of instances,
      // so no state in between is shown.
      onSuccess: ({ id }) => change({ launch: "", view: "operate", section: "mine", instance: id }),
    },
  );
  const control = (name: keyof typeof blank) => ({
    value: form[name],
    // Builds on the current state rather than the rendered one, so two fields changed before the
    // next render both keep their text.
    onValueChange: (text: string) => setForm((current) => ({ ...current, [name]: text })),
  });
  return (
    <FormDialog
      {...write}
      title={t("valueFlow.launch.title")}
      submitLabel={t("valueFlow.launch")}
      submitDisabled={!flow}
    >
      <Field label={t("valueFlow.launch.flow")}>
        <Combobox
          value={flow?.id}
          onValueChange={setFlowId}
          choices={published.map(({ id, name }) => ({ value: id, label: name }))}
        />
      </Field>
      <div className="grid grid-cols-[2fr_1fr] gap-x-3">
        <Field label={t("valueFlow.launch.object")}>
          <Input maxLength={500} {...control("businessObjectTitle")} />
        </Field>
        <Field label={t("valueFlow.launch.key")}>
          <Input maxLength={200} {...control("businessObjectKey")} />
        </Field>
      </div>
      <div className="grid grid-cols-2 gap-x-3">
        <Field label={t("valueFlow.launch.input")}>
          <MetricNameInput metrics={flow?.metrics} {...control("inputKey")} />
        </Field>
        <Field label={t("valueFlow.launch.value")}>
          <Input maxLength={2000} {...control("inputValue")} />
        </Field>
      </div>
      <MoreSettings>
        <Field label={t("valueFlow.launch.json")}>
          <Textarea
            maxLength={16_000}
            spellCheck={false}
            placeholder="{ }"
            className="font-mono text-sm"
            {...control("payloadJson")}
          />
        </Field>
      </MoreSettings>
    </FormDialog>
  );
}
