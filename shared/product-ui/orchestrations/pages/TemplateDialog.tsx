import type { OrchestrationTemplate } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";

type TemplateFields = Pick<OrchestrationTemplate, "name" | "description" | "category" | "visibleToWorkspace">;

interface TemplateDialogProps {
  readonly title: string;
  readonly initial: TemplateFields;
  readonly saving: ReturnType<typeof useOrchestrationCommand>;
  readonly onSave: (fields: TemplateFields) => void;
  readonly onClose: () => void;
}

export function TemplateDialog({ title, initial, saving, onSave, onClose }: TemplateDialogProps) {
  const t = useTranslate();
  const [fields, setFields] = useState(initial);
  const change = (next: Partial<TemplateFields>) => setFields({ ...fields, ...next });
  const { name, description, category, visibleToWorkspace } = fields;
  return (
    <FormDialog
      title={title}
      submitDisabled={name.trim() === "" || category.trim() === ""}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => onSave(fields)}
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={120} value={name} onValueChange={(next) => change({ name: next })} />
      </Field>
      <Field label={t("common.description")}>
        <Textarea
          rows={3}
          maxLength={10_000}
          value={description}
          onValueChange={(next) => change({ description: next })}
        />
      </Field>
      <Field label={t("orchestration.templates.category")}>
        <Input maxLength={60} value={category} onValueChange={(next) => change({ category: next })} />
      </Field>
      <Field
        label={t("orchestration.templates.shared")}
        description={t("orchestration.templates.sharedHint")}
      >
        <Switch
          checked={visibleToWorkspace}
          onCheckedChange={(next) => change({ visibleToWorkspace: next })}
        />
      </Field>
    </FormDialog>
  );
}
