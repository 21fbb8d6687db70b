/*
 * Draws the form for one test case and leaves the data with the parent. The draft comes in as a
 * prop, an edit is merged into a copy of it, and the whole copy goes back through onChange, so the
 * parent has to store it and pass it in again for the change to show. Check rows report upwards in
 * the same way, and the changed row is put back at its index. Step choices, the default step of a
 * new check and the next step to mock are worked out from the nodes on each render.
 */
import { orchestrationTestSuiteRules } from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { EntryInputDescription } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { isEntry } from "../editor/connections.ts";
import { EntryInputFields } from "../runs/entry/EntryInputFields.tsx";
import { runStatusText } from "../runs/texts.ts";
import { isRecordText, newCheck, type CaseDraft, newMock, type CheckDraft } from "./caseDrafts.ts";

const { assertionTypes, runStatusValues } = orchestrationTestSuiteRules;

/**
 * Used here for steps: value is the node's id, which is what a check or mock stores, and label is
 * the name shown for it.
 */
interface Choice {
  readonly value: string;
  readonly label: string;
}

/**
 * The type decides which fields appear. RUN_STATUS offers a status, ERROR_CONTAINS takes free
 * text, and the other types pick a step. Choosing another type does not go through change: the
 * check is built anew by newCheck, so text typed for the old type is not carried over by this
 * component. Only the chosen step, or result while nodeId is empty, is passed on, and the id is
 * put back so that the row keeps its key in the list.
 */
function CheckFields({
  check,
  steps,
  result,
  onChange,
}: {
  readonly check: CheckDraft;
  readonly steps: readonly Choice[];
  /** The step that is looked at unless another is chosen. */
  readonly result: string | undefined;
  /**
   * Receives the complete check, not just the part that changed.
   */
  readonly onChange: (check: CheckDraft) => void;
}) {
  const t = useTranslate();
  const { type, nodeId, path, value } = check;
  // Merges over the check of this render. Two calls from the same render would both start from the
  // same check, and the second would undo the first, so fields that change together belong in one
  // call.
  const change = (part: Partial<CheckDraft>) => onChange({ ...check, ...part });
  // These two types hold a value found in a step's output against an expected one, so they show a
  // path and a value below the step. A type that is neither these nor RUN_STATUS or ERROR_CONTAINS
  // needs the step alone.
  const compares = type === "EQUALS" || type === "CONTAINS";
  return (
    <div className="grid min-w-0 grow grid-cols-2 gap-2">
      <Select
        aria-label={t("orchestration.suite.checkType")}
        value={type}
        choices={assertionTypes.map((each) => ({
          value: each,
          label: t(`orchestration.suite.check.${each}`),
        }))}
        onValueChange={(next) => onChange({ ...newCheck(next, nodeId || result), id: check.id })}
      />
      {type === "RUN_STATUS" ? (
        <Select
          aria-label={t("orchestration.run.expected")}
          value={value}
          choices={runStatusValues.map((status) => ({ value: status, label: runStatusText(status, t) }))}
          onValueChange={(status) => change({ value: status })}
        />
      ) : type === "ERROR_CONTAINS" ? (
        <Input
          aria-label={t("orchestration.run.expected")}
          value={value}
          onValueChange={(text) => change({ value: text })}
        />
      ) : (
        <Select
          aria-label={t("orchestration.suite.step")}
          value={nodeId || undefined}
          choices={steps}
          onValueChange={(id) => change({ nodeId: id })}
        />
      )}
      {compares && (
        <>
          <Input
            spellCheck={false}
            aria-label={t("orchestration.suite.path")}
            title={t("orchestration.suite.path")}
            className="font-mono text-sm"
            value={path}
            onValueChange={(text) => change({ path: text })}
          />
          <Input
            aria-label={t("orchestration.run.expected")}
            placeholder={t("orchestration.run.expected")}
            value={value}
            onValueChange={(text) => change({ value: text })}
          />
        </>
      )}
    </div>
  );
}

interface CaseFieldsProps {
  readonly draft: CaseDraft;
  /**
   * Describes which entry fields exist. The values typed into them are in draft.entry.
   */
  readonly entry: EntryInputDescription;
  /**
   * The full list, notes and groups included, because nodeName is given all nodes when it names
   * one.
   */
  readonly nodes: readonly OrchestrationNode[];
  /** Names what is missing. */
  readonly isChecked: boolean;
  /**
   * Gets a whole new draft. The one passed in is not changed.
   */
  readonly onChange: (draft: CaseDraft) => void;
}

/** What a test starts the flow with, and what has to come of it. */
export function CaseFields({ draft, entry, nodes, isChecked, onChange }: CaseFieldsProps) {
  const t = useTranslate();
  // The draft's entry is renamed to value here because the entry prop already holds the
  // description of the fields.
  const { name, entry: value, checks, mocks, allowSideEffects, otherInputs } = draft;
  // Notes and groups are left out, so they can be neither checked nor mocked.
  const running = nodes.filter(({ componentKey }) => !isOneOf(componentKey, ["native.note", "native.group"]));
  const steps = running.map((node) => ({ value: node.id, label: nodeName(node, nodes, t) }));
  // The step a new check looks at: the first output node, or the last remaining node if the flow
  // has no output. With steps A, B and an output it is the output, with only A and B it is B, and
  // with no steps at all it is undefined.
  const result = (running.find(({ componentKey }) => componentKey === "native.output") ?? running.at(-1))?.id;
  /** Later, it stays as the user leaves it. */
  const [hasMore] = useState(mocks.length > 0 || otherInputs !== "");
  // The single way an edit leaves this form. The part replaces whole properties, so lists such as
  // checks and mocks have to be passed complete.
  const change = (part: Partial<CaseDraft>) => onChange({ ...draft, ...part });
  // Gives undefined for text that passes, which leaves the field without an error. The mocks use
  // the same isRecordText test but only mark their text area as invalid.
  const jsonError = (text: string) => (isRecordText(text) ? undefined : t("orchestration.value.jsonInvalid"));
  // Steps without a mock yet; with no mocks at all, that is all of them. Take an entry, a step A
  // and an output: the first mock proposed is for A, then the entry, then the output. After that
  // next is undefined and the button for adding a mock is disabled.
  const unused = running.filter(({ id }) => mocks.every(({ nodeId }) => nodeId !== id));
  // Entries take what the test gives, and the result is what it looks at.
  const next = unused.find((node) => !isEntry(node) && node.id !== result) ?? unused[0];
  // The last check cannot be removed, so a draft that has a check keeps at least one. List edits
  // use with and toSpliced, which return new arrays and leave the draft's own alone. hasMore is
  // fixed when the form mounts, so the open prop of the details element stays the same between
  // renders and React does not fold or unfold it again after the user has.
  return (
    <div>
      <Field
        label={t("common.name")}
        {...(isChecked && !name.trim() && { error: t("orchestration.run.required") })}
      >
        <Input maxLength={120} value={name} onValueChange={(text) => change({ name: text })} />
      </Field>
      <EntryInputFields
        entry={entry}
        value={value}
        onChange={(given) => change({ entry: given })}
        // A case may well try what happens without them.
        isChecked={false}
      />
      <section aria-label={t("orchestration.suite.checks")}>
        <h4 className="mb-1.5 font-medium">{t("orchestration.suite.checks")}</h4>
        <ul className="grid gap-2">
          {checks.map((check, index) => (
            <li key={check.id} className="flex items-start gap-1">
              <CheckFields
                check={check}
                steps={steps}
                result={result}
                onChange={(changed) => change({ checks: checks.with(index, changed) })}
              />
              <IconButton
                icon={X}
                label={t("common.remove")}
                disabled={checks.length === 1}
                onClick={() => change({ checks: checks.toSpliced(index, 1) })}
              />
            </li>
          ))}
        </ul>
        <Button
          size="compact"
          icon={Plus}
          className="mt-2"
          onClick={() => change({ checks: [...checks, newCheck("EQUALS", result)] })}
        >
          {t("orchestration.run.addCheck")}
        </Button>
      </section>
      <details open={hasMore || undefined} className="mt-4">
        <summary className="cursor-pointer text-sm text-muted">{t("orchestration.suite.more")}</summary>
        <div className="grid gap-4 pt-3">
          <Checkbox
            checked={allowSideEffects}
            onCheckedChange={(isAllowed) => change({ allowSideEffects: isAllowed })}
          >
            {t("orchestration.run.allowSideEffects")}
          </Checkbox>
          <section aria-label={t("orchestration.suite.mocks")}>
            <h4 className="font-medium">{t("orchestration.suite.mocks")}</h4>
            <p className="mb-1.5 text-sm text-muted">{t("orchestration.suite.mocksHint")}</p>
            <ul className="grid gap-3">
              {mocks.map(({ id: key, nodeId, outputs }, index) => (
                <li key={key} className="flex items-start gap-1">
                  <div className="grid min-w-0 grow gap-1.5">
                    <Select
                      aria-label={t("orchestration.suite.step")}
                      value={nodeId}
                      choices={steps}
                      onValueChange={(id) => {
                        // Looks the node up because the select only hands over an id, while
                        // newMock needs the node itself. The mock is replaced as a whole, so
                        // outputs typed for the previous step are not taken along to the new one.
                        const node = running.find((each) => each.id === id);
                        if (node) change({ mocks: mocks.with(index, newMock(node)) });
                      }}
                    />
                    <Textarea
                      autoGrow
                      spellCheck={false}
                      aria-label={t("orchestration.run.view.mock")}
                      aria-invalid={!isRecordText(outputs)}
                      placeholder={'{ "out": "…" }'}
                      className="font-mono text-sm"
                      value={outputs}
                      onValueChange={(text) =>
                        change({ mocks: mocks.with(index, { id: key, nodeId, outputs: text }) })
                      }
                    />
                  </div>
                  <IconButton
                    icon={X}
                    label={t("common.remove")}
                    onClick={() => change({ mocks: mocks.toSpliced(index, 1) })}
                  />
                </li>
              ))}
            </ul>
            <Button
              size="compact"
              icon={Plus}
              className="mt-2"
              disabled={!next}
              onClick={() => next && change({ mocks: [...mocks, newMock(next)] })}
            >
              {t("orchestration.suite.addMock")}
            </Button>
          </section>
          <Field label={t("orchestration.suite.otherInputs")} error={jsonError(otherInputs)}>
            <Textarea
              autoGrow
              spellCheck={false}
              className="font-mono text-sm"
              placeholder={'{ "payload": { } }'}
              value={otherInputs}
              onValueChange={(text) => change({ otherInputs: text })}
            />
          </Field>
        </div>
      </details>
    </div>
  );
}
