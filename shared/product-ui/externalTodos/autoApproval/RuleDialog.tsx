/*
 * Edits one automatic approval rule in a dialog and lets the member try it on an existing to-do
 * before saving. All edits gather in a local draft; saving and trying both take the entry from the
 * same function, which builds the decision rule from the requirements, the combinator and the
 * action. The chosen workflows decide which form fields and steps are read and offered. Rules
 * whose decisions don't fit this simple shape keep their decision rules, and the controls for
 * these are hidden.
 */
import type {
  AutoApprovalEntry,
  AutoApprovalRequirement,
  AutoApprovalTrialResult,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import {
  isGoRulesRequirementValid,
  judgmentView,
  passingRule,
  simpleDecisionCombinator,
} from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import { needsNoValue, ruleLeaves } from "@corvane/client-sdk/externalTodos/ruleTrees.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { SignatureOpinion } from "../drawer/SignatureOpinion.tsx";
import { autoApprovalErrors } from "./errors.ts";
import { Judgments } from "./Judgments.tsx";
import { Requirement } from "./Requirement.tsx";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";
import { useWorkflowSearch } from "./useWorkflowSearch.ts";

/**
 * Page size of one search. Further to-dos are reached by typing another search, as no second page
 * is loaded.
 */
const TRIAL_TODOS = 20;
/** Of a rule for more workflows, only what these have in common can be compared. */
const MAX_FORMS = 10;

/**
 * The shape that workflows and steps share, so that the same two helpers serve both pickers.
 */
interface Named {
  readonly id: string;
  readonly name: string;
}

/**
 * Makes choices with unique ids. A repeated id keeps its first position but takes its last name:
 * ids 1, 2, 1 with the names A, B, C become 1 as C, then 2 as B.
 */
const namedChoices = (items: readonly Named[]) =>
  [...new Map(items.map(({ id, name }) => [id, name]))].map(([value, label]) => ({ value, label }));

/**
 * Turns the picked ids back into named items, in the order of the choices and not of the ids. An
 * id that isn't among the choices is dropped, so callers must include what is already chosen in
 * the choices.
 */
const chosenOf = (choices: ReturnType<typeof namedChoices>, ids: readonly string[]): Named[] =>
  choices.filter(({ value }) => ids.includes(value)).map(({ value, label }) => ({ id: value, name: label }));

/**
 * Checks the leaves of both trees. A requirement without trees has no leaves and passes, so its
 * text alone decides whether it is complete.
 */
const hasAllValues = ({ requirementTree, conditionTree }: AutoApprovalRequirement) =>
  [requirementTree, conditionTree]
    .flatMap((tree) => (tree ? ruleLeaves(tree) : []))
    .every((leaf) => needsNoValue(leaf) || leaf.value.trim() !== "");

/**
 * Starts with empty text, which keeps the dialog's save and trial disabled until it is filled in.
 * The id serves as the key of the requirement's row, so every call needs a fresh one.
 */
const newRequirement = () => ({
  id: crypto.randomUUID(),
  mode: "SEMANTIC" as const,
  scope: "DOCUMENT" as const,
  text: "",
  fields: [],
});

/**
 * An entry without decision rules counts as plain in the dialog, which then starts with "and" and
 * APPROVE and writes the first decision rule when the entry is saved or tried.
 */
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

interface TrialProps {
  /**
   * A function, called when the trial starts, so that the unsaved draft is tried together with the
   * decision rule built from it.
   */
  readonly entry: () => AutoApprovalEntry;
  readonly applicationId: string;
  readonly source: AutoApprovalSource;
  readonly disabled: boolean;
}

/** What a model or the rules say of one past to-do, without acting. */
function Trial({ entry, applicationId, source, disabled }: TrialProps) {
  const t = useTranslate();
  const locale = useLocale();
  const [search, setSearch] = useState("");
  // Kept as the whole to-do, not just its id, because a later search may return a page without it
  // and its title is still needed. Picking an id that isn't in the current page leaves the choice
  // as it was.
  const [todo, setTodo] = useState<ExternalTodo>();
  const [result, setResult] = useState<AutoApprovalTrialResult>();
  const found = useQuery({
    key: [AUTO_APPROVAL_KEY, "trialTodos", applicationId, search],
    keepPrevious: true,
    // The search text is part of the key, so each text is a query of its own and the filtering is
    // left to the source.
    load: async () =>
      (await source.listExternalTodos({ applicationId, query: search, pageSize: TRIAL_TODOS })).items,
  });
  // Takes the id as an argument and the entry at the time of the call. The result goes into local
  // state so that the button can clear it before the next trial.
  const trial = useMutation(
    (id: string) => source.trialAutoApproval(applicationId, { todoId: id, entry: entry(), locale }),
    { errors: autoApprovalErrors, inlineError: true, onSuccess: setResult },
  );
  const view = result && judgmentView(result);
  // The chosen to-do is taken out here and put back in front of the list, so it stays available
  // under any search and doesn't appear twice.
  const others = (found.data ?? []).filter(({ id }) => id !== todo?.id);
  return (
    <section aria-label={t("autoApproval.trial")} className="mt-4 grid gap-2 border-t border-line pt-4">
      <div className="flex items-center gap-2">
        <Combobox
          aria-label={t("autoApproval.trialTodo")}
          placeholder={t("autoApproval.trialTodo")}
          choices={[...(todo ? [todo] : []), ...others].map(({ id, title, workflowTypeName }) => ({
            value: id,
            label: title,
            ...(workflowTypeName !== undefined && { description: workflowTypeName }),
          }))}
          loading={found.isFetching}
          onSearch={setSearch}
          value={todo?.id}
          onValueChange={(id) => setTodo(found.data?.find((each) => each.id === id) ?? todo)}
        />
        <Button
          busy={trial.isPending}
          disabled={disabled || !todo}
          onClick={() => {
            // Clears the last verdict before the new trial starts; otherwise it would still stand
            // there while the trial runs, or beside the error if it fails.
            setResult(undefined);
            if (todo) trial.mutate(todo.id);
          }}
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
          <li className="grid gap-1.5">
            <Judgments judgments={result.judgments} />
          </li>
        </ul>
      )}
    </section>
  );
}

/** What the forms of all chosen workflows have, and the steps that any of them has. */
async function readForms(source: AutoApprovalSource, applicationId: string, workflowIds: readonly string[]) {
  const read = workflowIds.slice(0, MAX_FORMS);
  // Makes two requests per workflow, so at most 20 at once for the ten that are read. Promise.all
  // rejects with the first failure: one workflow that can't be read fails the whole reading, and
  // the dialog then shows a note that there are no fields.
  const [fields, nodes] = await Promise.all([
    Promise.all(read.map((id) => source.getAutoApprovalWorkflowFields(applicationId, id))),
    Promise.all(read.map((id) => source.getAutoApprovalWorkflowNodes(applicationId, id))),
  ]);
  // The default covers an empty list of workflows, for which there is no first form.
  const [first = [], ...others] = fields;
  // Fields are matched by key and carry the label of the first form: with a and b in the first
  // form and b and c in the second, only b remains. Steps are merely joined and may repeat;
  // namedChoices removes the duplicates later.
  return {
    fields: first.filter(({ key }) => others.every((form) => form.some((field) => field.key === key))),
    nodes: nodes.flat(),
  };
}

interface RuleDialogProps {
  readonly entry: AutoApprovalEntry;
  readonly applicationId: string;
  readonly source: AutoApprovalSource;
  /** Administrators offer it to members, who can then choose its workflows themselves. */
  readonly isTemplate?: boolean;
  /**
   * Receives the edited entry, with its decision rule rebuilt if the rule is plain.
   */
  readonly onSave: (entry: AutoApprovalEntry) => Promise<unknown>;
  readonly onClose: () => void;
}

/** One rule: which requests, what must hold, and what is then done. */
export function RuleDialog({
  entry,
  applicationId,
  source,
  isTemplate = false,
  onSave,
  onClose,
}: RuleDialogProps) {
  const t = useTranslate();
  // The entry is copied once, when the dialog mounts. A different entry passed later wouldn't
  // reach the draft, so the dialog has to be mounted anew for it.
  const [draft, setDraft] = useState(entry);
  // Merges into the draft of the current render. Fields that change together belong in one call,
  // since a second call in the same handler would start from the old draft and undo the first.
  const change = (fields: Partial<AutoApprovalEntry>) => setDraft({ ...draft, ...fields });
  // Read from the entry as it was opened, not from the draft. The draft's decision rules stay as
  // loaded while its requirements change, so comparing those two could turn a plain rule into one
  // that isn't in the middle of editing.
  const known = simpleDecisionCombinator(entry.requirements, entry.decisionRules);
  // Rules that administrators have made may decide in a way that this form can't show. They stay as they are.
  const isPlain = known !== undefined || entry.decisionRules.length === 0;
  // Combinator and action live beside the draft and enter the entry only through edited(). For a
  // rule that isn't plain they are neither shown nor used.
  const [combinator, setCombinator] = useState(known ?? "and");
  const [action, setAction] = useState(entry.decisionRules[0]?.action ?? "APPROVE");
  const { requirements } = draft;
  // Both saving and trying go through here, so what is tried is what would be saved. For a plain
  // rule the condition is built anew from the current requirements: after one of three is removed,
  // it covers the remaining two. For other rules adding and removing requirements is disabled,
  // because the kept decision rules were made for the existing ones.
  const edited = (): AutoApprovalEntry =>
    isPlain ? { ...draft, decisionRules: [{ when: passingRule(requirements, combinator), action }] } : draft;
  const { workflows, picker } = useWorkflowSearch(applicationId, source);
  const workflowIds = draft.workflows.map(({ id }) => id);
  // The workflow ids are part of the key, so choosing another workflow reads the forms again.
  // Without a workflow there is nothing to read, as in a template that leaves the choice to
  // members.
  const forms = useQuery({
    key: [AUTO_APPROVAL_KEY, "forms", applicationId, workflowIds],
    enabled: workflowIds.length > 0,
    keepPrevious: true,
    load: () => readForms(source, applicationId, workflowIds),
  });
  const form = useWriteForm(() => onSave(edited()), { errors: autoApprovalErrors, onClose });
  // Gates both saving and the trial. A template may leave the workflows open, any other rule needs
  // at least one; each requirement needs text, valid conditions and a value wherever its
  // comparison takes one.
  const isComplete =
    (isTemplate || workflowIds.length > 0) &&
    requirements.length > 0 &&
    requirements.every(
      (each) => each.text.trim() !== "" && isGoRulesRequirementValid(each) && hasAllValues(each),
    );
  // The steps already chosen are added to those of the forms, so that they keep their names and
  // survive the next change while the forms are loading or no longer have them.
  const nodes = namedChoices([...(forms.data?.nodes ?? []), ...draft.nodes]);
  // The search returns one page for the current text. Without the chosen workflows in the list,
  // picking another one would drop those that the search doesn't show.
  const choices = namedChoices([...workflows, ...draft.workflows]);
  return (
    <FormDialog {...form} size="large" title={t("autoApproval.rule")} submitDisabled={!isComplete}>
      <Field label={t("autoApproval.workflows")}>
        <Combobox
          {...picker}
          multiple
          choices={choices}
          value={draft.workflows.map(({ id }) => id)}
          onValueChange={(ids) => change({ workflows: chosenOf(choices, ids) })}
        />
      </Field>
      {nodes.length > 0 && (
        <Field label={t("autoApproval.nodes")}>
          <Combobox
            multiple
            placeholder={t("autoApproval.allNodes")}
            choices={nodes}
            loading={forms.isFetching}
            value={draft.nodes.map(({ id }) => id)}
            onValueChange={(ids) => change({ nodes: chosenOf(nodes, ids) })}
          />
        </Field>
      )}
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
      <ul className="grid gap-2.5">
        {requirements.map((requirement) => (
          <Requirement
            key={requirement.id}
            requirement={requirement}
            fields={forms.data?.fields}
            onChange={(next) =>
              change({ requirements: requirements.map((each) => (each === requirement ? next : each)) })
            }
            onRemove={
              isPlain && requirements.length > 1
                ? () => change({ requirements: requirements.filter((each) => each !== requirement) })
                : undefined
            }
          />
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
      {forms.error !== undefined && (
        <p className="text-sm text-muted">
          {t("autoApproval.noFields")} {errorMessage(forms.error, autoApprovalErrors, t)}
        </p>
      )}
      <Trial entry={edited} applicationId={applicationId} source={source} disabled={!isComplete} />
    </FormDialog>
  );
}
