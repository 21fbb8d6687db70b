/*
 * Draws the form for a template's name, description, category and visibility without keeping any
 * of them. Each keystroke goes up through `onChange` and comes back as `fields`, and submitting
 * calls `onSave`, where the caller builds and sends its own command.
 */
import type { OrchestrationTemplate } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";

export type TemplateFields = Pick<
  OrchestrationTemplate,
  "name" | "description" | "category" | "visibleToWorkspace"
>;

interface TemplateDialogProps {
  readonly title: string;
  readonly fields: TemplateFields;
  readonly onChange: (fields: TemplateFields) => void;
  /**
   * Read here for the pending state and the error text alone; the form never starts the mutation
   * itself, so `onSave` has to.
   */
  readonly saving: ReturnType<typeof useOrchestrationCommand>;
  readonly onSave: () => void;
  readonly onClose: () => void;
}

export function TemplateDialog({ title, fields, onChange, saving, onSave, onClose }: TemplateDialogProps) {
  const t = useTranslate();
  // Callers get the whole set of fields, never a part: changing the category to "Sales" passes on
  // the current name, description and visibility with it.
  const change = (next: Partial<TemplateFields>) => onChange({ ...fields, ...next });
  // Name and category must hold more than spaces before the form can be submitted; the description
  // may be empty. Trimming serves that check alone, so the values go up as typed.
  const { name, description, category, visibleToWorkspace } = fields;
  return (
    <FormDialog
      title={title}
      submitDisabled={name.trim() === "" || category.trim() === ""}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={onSave}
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
