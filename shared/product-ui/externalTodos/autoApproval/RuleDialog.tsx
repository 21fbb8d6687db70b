import type {
  AutoApprovalEntry,
  AutoApprovalSettings,
  AutoApprovalTrialResult,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import {
  isGoRulesRequirementValid,
  judgmentView,
  passingRule,
  simpleDecisionCombinator,
} from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { SignatureOpinion } from "../drawer/SignatureOpinion.tsx";
import { autoApprovalErrors } from "./errors.ts";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

const newRequirement = () => ({
  id: crypto.randomUUID(),
  mode: "SEMANTIC" as const,
  scope: "DOCUMENT" as const,
  text: "",
  fields: [],
});

export function newEntry(): AutoApprovalEntry {
  return {
    id: crypto.randomUUID(),
    name: "",
    workflows: [],
    workflowEnabled: true,
    requirements: [newRequirement()],
    decisionRules: [],
    otherwise: "HUMAN",
    opinion: "",
    nodes: [],
  };
}

/** What a model or the rules say of one past to-do, without acting. */
function Trial({
  entry,
  settings,
  source,
  todos,
  disabled,
}: {
  readonly entry: () => AutoApprovalEntry;
  readonly settings: AutoApprovalSettings;
  readonly source: AutoApprovalSource;
  readonly todos: readonly ExternalTodo[];
  readonly disabled: boolean;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const [todoId, setTodoId] = useState<string>();
  const [result, setResult] = useState<AutoApprovalTrialResult>();
  const trial = useMutation(
    (id: string) => source.trialAutoApproval(settings.applicationId, { todoId: id, entry: entry(), locale }),
    { errors: autoApprovalErrors, inlineError: true, onSuccess: setResult },
  );
  const view = result && judgmentView(result);
  return (
    <section aria-label={t("autoApproval.trial")} className="mt-4 grid gap-2 border-t border-line pt-4">
      <div className="flex items-center gap-2">
        <Combobox
          aria-label={t("autoApproval.trialTodo")}
          placeholder={t("autoApproval.trialTodo")}
          choices={todos.map(({ id, title }) => ({ value: id, label: title }))}
          value={todoId}
          onValueChange={setTodoId}
        />
        <Button
          busy={trial.isPending}
          disabled={disabled || todoId === undefined}
          onClick={() => todoId !== undefined && trial.mutate(todoId)}
        >
          {t("autoApproval.trial")}
        </Button>
      </div>
      <FormError text={trial.errorText} />
      {result && view && (
        <ul className="grid gap-1.5" aria-live="polite">
          <li>
            <Badge tone={view.tone}>{t(view.message)}</Badge>
          </li>
          {result.judgments.map(({ requirementId, text, result: outcome, reason }) => (
            <li key={requirementId} className="text-sm">
              <span className="font-medium">{t(`autoApproval.check.${outcome}`)}</span> {text}
              {reason && <span className="block text-muted">{reason}</span>}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

interface RuleDialogProps {
  readonly entry: AutoApprovalEntry;
  readonly settings: AutoApprovalSettings;
  readonly source: AutoApprovalSource;
  /** To try the rule out on. */
  readonly todos: readonly ExternalTodo[];
  readonly onSave: (entry: AutoApprovalEntry) => Promise<unknown>;
  readonly onClose: () => void;
}

/** One rule: which requests, what must hold, and what is then done. */
export function RuleDialog({ entry, settings, source, todos, onSave, onClose }: RuleDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const [draft, setDraft] = useState(entry);
  const change = (fields: Partial<AutoApprovalEntry>) => setDraft({ ...draft, ...fields });
  const known = simpleDecisionCombinator(entry.requirements, entry.decisionRules);
  // Rules that administrators have made may decide in a way that this form can't show. They stay as they are.
  const isPlain = known !== undefined || entry.decisionRules.length === 0;
  const [combinator, setCombinator] = useState(known ?? "and");
  const [action, setAction] = useState(entry.decisionRules[0]?.action ?? "APPROVE");
  const { requirements } = draft;
  const edited = (): AutoApprovalEntry =>
    isPlain ? { ...draft, decisionRules: [{ when: passingRule(requirements, combinator), action }] } : draft;
  const workflows = useQuery({
    key: [AUTO_APPROVAL_KEY, "workflows", settings.applicationId],
    load: () =>
      source.getAutoApprovalWorkflows(settings.applicationId, {
        query: "",
        page: 1,
        pageSize: 100,
        locale,
        status: "ALL",
      }),
  });
  const form = useWriteForm(() => onSave(edited()), { errors: autoApprovalErrors, onClose });
  const isComplete =
    draft.workflows.length > 0 &&
    requirements.length > 0 &&
    requirements.every((each) => each.text.trim() !== "" && isGoRulesRequirementValid(each));
  const choices = [
    ...new Map([...(workflows.data?.items ?? []), ...draft.workflows].map(({ id, name }) => [id, name])),
  ].map(([value, label]) => ({ value, label }));
  return (
    <FormDialog {...form} size="large" title={t("autoApproval.rule")} submitDisabled={!isComplete}>
      <Field label={t("autoApproval.workflows")}>
        <Combobox
          multiple
          choices={choices}
          loading={workflows.isFetching}
          value={draft.workflows.map(({ id }) => id)}
          onValueChange={(ids) =>
            change({
              workflows: choices
                .filter(({ value }) => ids.includes(value))
                .map(({ value, label }) => ({ id: value, name: label })),
            })
          }
        />
      </Field>
      <div className="mb-1.5 flex items-center justify-between gap-3">
        <p className="font-medium">{t("autoApproval.requirements")}</p>
        {isPlain && (
          <SegmentedControl
            aria-label={t("autoApproval.requirements")}
            value={combinator}
            onValueChange={setCombinator}
            choices={[
              { value: "and", label: t("autoApproval.all") },
              { value: "or", label: t("autoApproval.any") },
            ]}
          />
        )}
      </div>
      <ul className="grid gap-2">
        {requirements.map((requirement) => (
          <li key={requirement.id} className="flex items-center gap-1">
            <Input
              aria-label={t("autoApproval.requirement")}
              placeholder={t("autoApproval.requirementPlaceholder")}
              value={requirement.text}
              onValueChange={(text) =>
                change({
                  requirements: requirements.map((each) => (each === requirement ? { ...each, text } : each)),
                })
              }
            />
            {isPlain && requirements.length > 1 && (
              <IconButton
                icon={Trash2}
                label={t("common.delete")}
                onClick={() => change({ requirements: requirements.filter((each) => each !== requirement) })}
              />
            )}
          </li>
        ))}
      </ul>
      {isPlain && (
        <Button
          tone="ghost"
          size="compact"
          icon={Plus}
          className="my-2 justify-self-start"
          onClick={() => change({ requirements: [...requirements, newRequirement()] })}
        >
          {t("autoApproval.addRequirement")}
        </Button>
      )}
      {isPlain && (
        <Field label={t("autoApproval.then")} description={t("autoApproval.otherwise")}>
          <Select
            value={action}
            onValueChange={setAction}
            choices={(["APPROVE", "REJECT", "HUMAN"] as const).map((value) => ({
              value,
              label: t(`autoApproval.decision.${value}`),
            }))}
          />
        </Field>
      )}
      <SignatureOpinion
        hint="autoApproval.node.opinionHint"
        value={draft.opinion}
        onValueChange={(opinion) => change({ opinion })}
      />
      <Trial entry={edited} settings={settings} source={source} todos={todos} disabled={!isComplete} />
    </FormDialog>
  );
}
