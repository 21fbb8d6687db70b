/*
 * Turns a debug run into a saved test case: its inputs and mocked outputs are taken over, and the
 * member adds a name and checks on what steps gave. The dialog starts with checks that expect the
 * run's present results. These can be edited and tried against the same run, and the same
 * `assertions` are used for trying and for saving. Trying is optional and stores nothing in the
 * dialog but the marks beside the checks.
 */
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleX from "lucide-react/icons/circle-x";
import FlaskConical from "lucide-react/icons/flask-conical";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

const OPERATORS = ["eq", "contains"] as const;

/**
 * One row of the dialog. `id` only keeps the row's identity for React and is stripped before
 * sending. `value` is always text here and is parsed when the assertions are built.
 */
interface Check {
  readonly id: string;
  readonly nodeId: string;
  /**
   * Not editable in the dialog; both the first checks and added ones use "out".
   */
  readonly field: string;
  readonly operator: (typeof OPERATORS)[number];
  readonly value: string;
}

/**
 * Only completed nodes of these two components get a check to begin with; checks on other steps
 * are added by hand.
 */
const RESULTS = ["native.output", "native.end"];

/** At first, that the results stay as they are. */
const firstChecks = ({ nodes }: OrchestrationRunDebugView): Check[] =>
  nodes
    .filter(({ componentKey, status }) => status === "COMPLETED" && RESULTS.includes(componentKey))
    .map(({ nodeId, outputs }) => ({
      id: nodeId,
      nodeId,
      field: "out",
      operator: "eq",
      value: valueText(outputs["out"]),
    }));

function CaseDialog({
  view,
  onClose,
}: {
  readonly view: OrchestrationRunDebugView;
  readonly onClose: () => void;
}) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useOrchestrationsScreen();
  const { run, nodes, bindings, debugPolicy, definitionSnapshot } = view;
  const [name, setName] = useState("");
  // Derived from the run once, on mount, so later changes of `view` do not overwrite edited
  // checks.
  const [checks, setChecks] = useState(() => firstChecks(view));
  /** How the checks went when they were tried, until one changes. */
  const [passed, setPassed] = useState<readonly boolean[]>();
  // Every edit of the checks must go through here. The marks are matched to the checks by
  // position, so after removing the first row the old marks would stand beside the wrong ones;
  // clearing them avoids that.
  const change = (next: readonly Check[]) => {
    setChecks([...next]);
    setPassed(undefined);
  };
  const { orchestrationId } = run;
  // Numbers and data compare as such.
  const assertions = checks.map(({ id: _id, value, ...check }) => ({
    ...check,
    value: parseGivenJson(value) ?? value,
  }));
  // Saving closes the dialog only on success; after a failure the name and checks are still there.
  const saving = useOrchestrationCommand({ onSuccess: onClose });
  // Sends the checks with parsed values: "5" goes out as the number 5, while text for which the
  // parser gives null or undefined goes as typed. The results are kept as a list of booleans, read
  // in the order of the checks.
  const trial = useMutation(() => api.evaluateDebugAssertions(orchestrationId, run.id, assertions, locale), {
    errors: (failure) => failureSentence(failure, t),
    onSuccess: ({ results }) => setPassed(results.map((result) => result.passed)),
  });
  // Offers the steps this run has a record of, named after the definition as it was when run. A
  // node no longer found in that snapshot is left out. Without any steps no check can be added;
  // otherwise a new one starts on the last step with "contains".
  const steps = nodes.flatMap(({ nodeId }) => {
    const node = definitionSnapshot.nodes.find(({ id }) => id === nodeId);
    return node ? [{ value: nodeId, label: nodeName(node, definitionSnapshot.nodes, t) }] : [];
  });
  // A name of blanks alone cannot be submitted, and the saved name is trimmed. Assertions, inputs
  // and mocks are sent as JSON text. A run without a `debugPolicy` is saved with no mocks and with
  // side effects not allowed. Having no checks does not prevent saving.
  return (
    <FormDialog
      title={t("orchestration.run.keepAsTest")}
      description={t("orchestration.run.keepAsTestHint")}
      submitLabel={t("common.save")}
      submitDisabled={name.trim() === ""}
      busy={saving.isPending}
      onSubmit={() =>
        saving.mutate({
          command: "save-debug-test-case",
          orchestrationId,
          assertions: JSON.stringify(assertions),
          testCaseName: name.trim(),
          inputs: JSON.stringify(bindings),
          mockOutputs: JSON.stringify(debugPolicy?.mockOutputs ?? {}),
          allowSideEffects: debugPolicy?.allowSideEffects ?? false,
        })
      }
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={120} value={name} onValueChange={setName} />
      </Field>
      <ul className="mt-3 grid gap-2">
        {checks.map((check, index) => {
          // Copies the row and the array instead of changing them, as React state requires.
          // Replacing `{ value: "7" }` at index 1 leaves row 0 as the same object and keeps the
          // `id` of row 1, so its input keeps the focus while typing.
          const replace = (part: Partial<Check>) => change(checks.with(index, { ...check, ...part }));
          return (
            <li
              key={check.id}
              className="grid grid-cols-[minmax(0,1fr)_7rem_minmax(0,1fr)_auto] items-center gap-2"
            >
              <Select
                aria-label={t("orchestration.run.steps")}
                value={check.nodeId}
                choices={steps}
                onValueChange={(nodeId) => replace({ nodeId })}
              />
              <Select
                aria-label={t("orchestration.run.comparison")}
                value={check.operator}
                choices={OPERATORS.map((value) => ({
                  value,
                  label: t(`orchestration.option.operator.${value}`),
                }))}
                onValueChange={(operator) => replace({ operator })}
              />
              <Input
                aria-label={t("orchestration.run.expected")}
                value={check.value}
                onValueChange={(value) => replace({ value })}
              />
              <span className="flex items-center">
                {passed && (
                  <span
                    className={passed[index] ? "text-success-ink" : "text-danger-ink"}
                    title={t(`orchestration.suite.status.${passed[index] ? "PASSED" : "FAILED"}`)}
                  >
                    {decorativeIcon(passed[index] ? CircleCheck : CircleX)}
                  </span>
                )}
                <IconButton
                  size="compact"
                  icon={X}
                  label={t("common.remove")}
                  onClick={() => change(checks.toSpliced(index, 1))}
                />
              </span>
            </li>
          );
        })}
      </ul>
      <div className="mt-2 flex gap-2">
        <Button
          size="compact"
          icon={Plus}
          disabled={steps.length === 0}
          onClick={() =>
            change([
              ...checks,
              {
                id: crypto.randomUUID(),
                nodeId: steps.at(-1)?.value ?? "",
                field: "out",
                operator: "contains",
                value: "",
              },
            ])
          }
        >
          {t("orchestration.run.addCheck")}
        </Button>
        {checks.length > 0 && (
          <Button size="compact" busy={trial.isPending} onClick={() => trial.mutate()}>
            {t("orchestration.run.tryChecks")}
          </Button>
        )}
      </div>
    </FormDialog>
  );
}

/** What a debug run was given and gave can become a case of the flow's tests. */
export function KeepAsTest({ view }: { readonly view: OrchestrationRunDebugView }) {
  const t = useTranslate();
  // The dialog is mounted only while open, so each opening begins with a blank name and the run's
  // own first checks.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="compact" icon={FlaskConical} className="mt-3" onClick={() => setOpen(true)}>
        {t("orchestration.run.keepAsTest")}
      </Button>
      {isOpen && <CaseDialog view={view} onClose={() => setOpen(false)} />}
    </>
  );
}
