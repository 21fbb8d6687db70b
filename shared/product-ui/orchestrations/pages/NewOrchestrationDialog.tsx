/*
 * Asks for a name and a starting point, and creates an orchestration from a template or an empty
 * one. Opened with a template, it offers no other start; otherwise the first few templates stand
 * next to the empty one. The chosen start decides which command is sent, which warnings show and
 * whether a description can be given. After success the dialog closes, hands on the description
 * and then reports the new id.
 */
import { MAX_BUILD_PROMPT_LENGTH } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { OrchestrationTemplate } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import FilePlus from "lucide-react/icons/file-plus-2";
import LayoutTemplate from "lucide-react/icons/layout-template";
import { useState } from "react";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { describeOrchestration } from "../assistant/description.ts";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { templatePreflightWarnings } from "../editor/validation/templatePreflight.ts";

interface NewOrchestrationDialogProps {
  /**
   * Fixes the start: the list of templates is then neither loaded nor shown.
   */
  readonly template?: OrchestrationTemplate | undefined;
  /**
   * Called after `onClose`, and not at all if the result holds no id.
   */
  readonly onCreated: (id: string) => void;
  readonly onClose: () => void;
}

/**
 * Both the page size asked for and the number taken off the total for the hint about further
 * templates.
 */
const MAX_SHOWN = 8;

/** A name, and what to begin with. */
export function NewOrchestrationDialog({ template, onCreated, onClose }: NewOrchestrationDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  // Undefined stands for the empty start. The property gives just the first value; a later change
  // of it doesn't get here.
  const [chosen, setChosen] = useState(template);
  const [name, setName] = useState(template?.name ?? "");
  const [description, setDescription] = useState("");
  const templates = useQuery({
    key: [ORCHESTRATIONS, "templates", "new", locale],
    load: () => api.loadTemplatePage({ page: 1, pageSize: MAX_SHOWN }, locale),
    enabled: template === undefined,
  });
  // Needed for a fixed template too, since its graph is checked against the catalog. Until it has
  // loaded there are no warnings, and creating doesn't wait for them.
  const catalog = useQuery({
    key: [ORCHESTRATIONS, "catalog", locale],
    load: () => api.loadComponentCatalog(locale),
  });
  const creation = useOrchestrationCommand({
    inlineError: true,
    onSuccess({ createdOrchestrationId: id }) {
      onClose();
      // The text outlives its field: whoever describes something and then picks a template still
      // has it in the state, hence the check of `chosen`. It is handed over before `onCreated`,
      // which may leave for the new orchestration.
      if (id && !chosen && description.trim() !== "") describeOrchestration(id, description.trim());
      if (id) onCreated(id);
    },
  });
  const warnings = chosen && catalog.data ? templatePreflightWarnings(chosen.graph, catalog.data) : [];
  // With 20 templates in all, 12 are announced. Before the load this is -8, and the hint stays
  // hidden as for any number up to zero.
  const others = (templates.data?.total ?? 0) - MAX_SHOWN;
  // The radio button is transparent but still there, so keyboard and focus work as usual and the
  // label draws the outline for it.
  const option = (item: OrchestrationTemplate | undefined) => {
    const title = item?.name ?? t("orchestration.new.empty");
    const description = item?.description ?? t("orchestration.new.emptyHint");
    // For the empty start both ids are undefined, and so equal.
    const isChosen = chosen?.id === item?.id;
    return (
      <label
        key={item?.id ?? "empty"}
        className={cn(
          "relative flex cursor-pointer gap-3 rounded-lg border px-3 py-2.5 outline-accent-ink has-focus-visible:outline-2",
          isChosen ? "border-accent-ink bg-accent-soft" : "border-line hover:bg-fill",
        )}
      >
        <input
          type="radio"
          name="template"
          className="absolute opacity-0"
          checked={isChosen}
          onChange={() => {
            setChosen(item);
            // `chosen` is still the previous choice here. A name that is empty or was taken from
            // that template follows the new one, while a typed name stays. Going from "Triage" to
            // "Intake" renames; "My flow" is kept. The empty start leaves the name alone.
            if (item && (!name || name === chosen?.name)) setName(title);
          }}
        />
        {decorativeIcon(item ? LayoutTemplate : FilePlus, "mt-0.75 text-muted")}
        <span className="min-w-0">
          <span className="block truncate font-medium">{title}</span>
          <span className="line-clamp-2 text-sm text-muted">{description}</span>
        </span>
      </label>
    );
  };
  return (
    <FormDialog
      title={t("orchestration.new.title")}
      size="large"
      submitLabel={t("common.create")}
      submitDisabled={name.trim() === ""}
      busy={creation.isPending}
      error={creation.errorText}
      onSubmit={() =>
        creation.mutate(
          chosen
            ? { command: "use-template", templateVersionId: chosen.templateVersionId, name }
            : { command: "create", name },
        )
      }
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={120} value={name} onValueChange={setName} />
      </Field>
      {template === undefined && (
        <fieldset className="mt-4">
          <legend className="mb-2 font-medium">{t("orchestration.new.begin")}</legend>
          <div className="grid grid-cols-2 gap-2">
            {option(undefined)}
            {templates.data?.items.map(option)}
          </div>
          {others > 0 && (
            <p className="mt-2 text-sm text-muted">
              {t("orchestration.new.moreTemplates", {
                count: others,
                place: t("orchestration.templates.title"),
              })}
            </p>
          )}
        </fieldset>
      )}
      {!chosen && (
        <Field className="mt-4" label={t("orchestration.new.describe")}>
          <Textarea
            rows={3}
            maxLength={MAX_BUILD_PROMPT_LENGTH}
            placeholder={t("orchestration.assistant.describePlaceholder")}
            value={description}
            onValueChange={setDescription}
          />
        </Field>
      )}
      {warnings.length > 0 && (
        <Alert tone="warning" className="mt-4">
          {warnings.map((warning) => (
            <p key={warning}>{t(warning)}</p>
          ))}
        </Alert>
      )}
    </FormDialog>
  );
}
