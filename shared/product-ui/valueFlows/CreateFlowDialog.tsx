/*
 * Shows the form that creates a value flow, either empty or from a template. On submit the entered
 * texts are cleaned and filled up from the template, a draft is created, and a chosen template is
 * then written into that draft as a second step. Success closes the dialog and moves the view to
 * the settings of the new flow.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { toEnteredText } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import {
  buildValueFlowTemplateDocument,
  findValueFlowTemplate,
  VALUE_FLOW_TEMPLATES,
} from "@corvane/client-sdk/valueFlows/templates.ts";
import { systemTimeZone } from "@corvane/localization/timeZone.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { useNotices, useValueFlows } from "./context.ts";
import { TimeZoneField } from "./TimeZoneField.tsx";

export function CreateFlowDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, change } = useValueFlows();
  const [templateKey, setTemplateKey] = useState("");
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [timeZone, setTimeZone] = useState(systemTimeZone);
  // Looked up on each render, so the placeholders follow the selected template and the locale. The
  // key "" is the choice of no template.
  const template = findValueFlowTemplate(templateKey, locale);
  const form = useWriteForm(
    async () => {
      // A blank field falls back to the template's text, which the placeholder already shows.
      // Typing "  " as the name with a template named "Sales" therefore creates "Sales"; without a
      // template the name becomes "".
      const basics = {
        name: toEnteredText(name).trim() || template?.name || "",
        description: trimText(toEnteredText(description)) || template?.description || "",
        timeZone,
      };
      // Reached only when neither the field nor a template gives a name. Throwing here stops the
      // submit before anything is written.
      if (basics.name === "") throw new Error("VALUE_FLOW_NAME_REQUIRED");
      // The draft has to exist first, because the update below needs its id and version.
      const draft = await api.create(basics);
      if (template) {
        // The basics are spread last, so the entered name, description and time zone win over
        // those of the template.
        const document = buildValueFlowTemplateDocument({ ...template, ...basics });
        await api.update(draft.id, draft.version, document);
      }
      return draft;
    },
    {
      ...useNotices("valueFlow.notice.created", "valueFlow.notice.createFailed"),
      onClose,
      // A flow from a template opens at its stages, which are already filled; an empty one opens
      // at its basic data.
      onSuccess({ id }) {
        onClose();
        change({ view: "settings", flow: id, step: template ? "stages" : "basic" });
      },
    },
  );
  return (
    <FormDialog {...form} title={t("valueFlow.editor.new")} submitLabel={t("common.create")}>
      <Field label={t("valueFlow.editor.template")}>
        <Select
          value={templateKey}
          onValueChange={setTemplateKey}
          choices={[
            { value: "", label: t("valueFlow.editor.template.none") },
            ...VALUE_FLOW_TEMPLATES.map((value) => ({ value, label: t(`valueFlowTemplate.${value}`) })),
          ]}
        />
      </Field>
      <Field label={t("common.name")}>
        <Input maxLength={200} placeholder={template?.name} value={name} onValueChange={setName} />
      </Field>
      <Field label={t("common.description")}>
        <Textarea
          maxLength={2000}
          placeholder={template?.description}
          value={description}
          onValueChange={setDescription}
        />
      </Field>
      <TimeZoneField value={timeZone} onValueChange={setTimeZone} />
    </FormDialog>
  );
}
