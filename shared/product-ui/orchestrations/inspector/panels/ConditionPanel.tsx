/*
 * Edits the conditions of a step, either as one rule or as a list of branches with a rule apiece.
 * A rule is a record that can hold both a form of nested conditions and an expression text, with
 * conditionMode naming the one in use. Changes travel upwards as partial records: a row reports
 * its changed fields, the group around it merges them into its list, and so on up to the branch or
 * the step, where the inspector writes them. Removing a branch takes another way, since the edges
 * that leave through it have to go too.
 */
import {
  CONDITION_OPERATORS,
  type ConditionOperator,
} from "@corvane/client-sdk/orchestrations/components/flow/condition.ts";
import { checkOrchestrationExpressionSyntax } from "@corvane/client-sdk/orchestrations/expressions/syntax.ts";
import { edgeOutcome, nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isOneOf, isString, recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Formatter } from "@corvane/localization";
import type { Translate } from "@corvane/localization/translator.ts";
import { useState } from "react";
import { FieldContext, FieldMessage } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useFormat, useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "../fields/rows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { VariableText } from "../text/VariableText.tsx";
import { ConditionModeButton } from "./ConditionModeButton.tsx";

/**
 * The configuration is untyped, so a value that is no string shows as empty text instead of
 * reaching an input.
 */
const textIn = (value: unknown) => (isString(value) ? value : "");
/**
 * A function rather than a constant, so that new rows don't share one record.
 */
const emptyCondition = (): ValueRecord => ({ field: "", operator: "eq", value: "" });

const numberedName = (number: number, t: Translate, format: Formatter) =>
  t("orchestration.branches.numbered", { number: format.number(number) });

/** The configuration with one more branch, under the next free number. */
export function addNumberedConditionBranch(configuration: ValueRecord, t: Translate, format: Formatter) {
  const branches = Array.isArray(configuration["branches"]) ? (configuration["branches"] as unknown[]) : [];
  const names = new Set(recordsIn(branches).map(({ name }) => name));
  // Counting starts after the present branches and skips names in use. If the branches numbered 1
  // and 3 are left, it starts at 3, finds that taken and ends at 4.
  let number = branches.length + 1;
  while (names.has(numberedName(number, t, format))) number += 1;
  const branch = {
    id: `branch_${crypto.randomUUID()}`,
    name: numberedName(number, t, format),
    conditionMode: "structured",
    groupLogic: "and",
    conditions: [emptyCondition()],
  };
  // The new id is returned as well, so that the caller can open the branch. The configuration
  // passed in isn't changed.
  return { branchId: branch.id, config: { ...configuration, branches: [...branches, branch] } };
}

/**
 * Shared by rows, groups and whole rules. onChange takes just the fields that changed; whoever
 * passes it merges them into the rule.
 */
interface RuleProps {
  readonly rule: ValueRecord;
  readonly onChange: (fields: ValueRecord) => void;
}

/**
 * One comparison of a field with a value. Without onRemove an empty cell takes the button's place,
 * which keeps the two columns of the grid.
 */
function ConditionRow({
  rule,
  onChange,
  onRemove,
}: RuleProps & { readonly onRemove: (() => void) | undefined }) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const { optionLabel } = useSettingLabels();
  // An unknown or missing operator shows as eq; the stored one stays until another is chosen.
  const operator: ConditionOperator = isOneOf(rule["operator"], CONDITION_OPERATORS)
    ? rule["operator"]
    : "eq";
  // These two operators look at the field alone. Their value input is hidden, but a value entered
  // before stays in the rule, because choosing an operator reports nothing else.
  const hasValue = operator !== "is_empty" && operator !== "is_not_empty";
  return (
    <div className="grid grid-cols-[1fr_auto] gap-1 rounded-md bg-canvas p-1.5">
      <VariableText
        replaces
        aria-label={t("orchestration.branches.field")}
        placeholder={t("orchestration.variables.choose")}
        disabled={disabled}
        value={valueText(rule["field"])}
        onValueChange={(field) => onChange({ field })}
      />
      {onRemove ? <RemoveRowButton onClick={onRemove} /> : <span />}
      <div className="col-span-2 grid grid-cols-[2fr_3fr] gap-1">
        <Select
          aria-label={t("orchestration.branches.operator")}
          disabled={disabled}
          value={operator}
          choices={CONDITION_OPERATORS.map((value) => ({ value, label: optionLabel("operator", value) }))}
          onValueChange={(chosen) => onChange({ operator: chosen })}
        />
        {hasValue && (
          <VariableText
            aria-label={t("orchestration.value.placeholder")}
            placeholder={t("orchestration.value.placeholder")}
            disabled={disabled}
            value={valueText(rule["value"])}
            onValueChange={(value) => onChange({ value })}
          />
        )}
      </div>
    </div>
  );
}

/** Conditions that hold together, or of which one has to. They can hold further groups. */
function ConditionGroupFields({ rule, onChange }: RuleProps) {
  // An entry with a conditions array is a group and is drawn by this same component; the others
  // are rows. Groups have no remove button, and neither has a sole row, so the list can't be
  // emptied here. The choice between "and" and "or" appears from two entries on.
  const t = useTranslate();
  const { disabled } = useInspector();
  const { optionLabel } = useSettingLabels();
  const conditions = recordsIn(rule["conditions"]);
  // Merges the fields into one condition and reports the full list. With two conditions, a new
  // value at index 1 leaves index 0 and the other fields of index 1 as they were. A nested group
  // hands its changes to this function of its parent, one level at a time.
  const change = (index: number, fields: ValueRecord) =>
    onChange({ conditions: replaceAt(conditions, index, { ...conditions[index], ...fields }) });
  return (
    <div className="grid gap-1.5">
      {conditions.length > 1 && (
        <SegmentedControl
          aria-label={t("orchestration.setting.conditions")}
          disabled={disabled}
          value={rule["groupLogic"] === "or" ? "or" : "and"}
          choices={(["and", "or"] as const).map((value) => ({
            value,
            label: optionLabel("groupLogic", value),
          }))}
          onValueChange={(groupLogic) => onChange({ groupLogic })}
        />
      )}
      {conditions.map((condition, index) =>
        Array.isArray(condition["conditions"]) ? (
          <div key={index} className="border-l-2 border-line pl-2">
            <ConditionGroupFields rule={condition} onChange={(fields) => change(index, fields)} />
          </div>
        ) : (
          <ConditionRow
            key={index}
            rule={condition}
            onChange={(fields) => change(index, fields)}
            onRemove={
              conditions.length > 1 ? () => onChange({ conditions: removeAt(conditions, index) }) : undefined
            }
          />
        ),
      )}
      <div>
        <AddRowButton onClick={() => onChange({ conditions: [...conditions, emptyCondition()] })}>
          {t("orchestration.branches.addCondition")}
        </AddRowButton>
      </div>
    </div>
  );
}

/**
 * Switching the mode reports conditionMode alone, so a branch keeps its form while the text is
 * edited, and its text while the form is. The field context is reset because the controls in here
 * carry labels of their own.
 */
function RuleFields({ rule, onChange }: RuleProps) {
  const t = useTranslate();
  const { disabled } = useInspector();
  // What isn't "expression" counts as the form, a missing mode included.
  const mode = rule["conditionMode"] === "expression" ? "expression" : "structured";
  // Blank text isn't marked as invalid, so a rule just switched to this mode doesn't open with an
  // error.
  const expression = textIn(rule["expression"]);
  return (
    <FieldContext value={undefined}>
      {mode === "structured" ? (
        <ConditionGroupFields rule={rule} onChange={onChange} />
      ) : (
        <>
          <VariableText
            multiline
            aria-label={t("orchestration.setting.expression")}
            className="min-h-16 font-mono text-sm"
            disabled={disabled}
            value={expression}
            onValueChange={(next) => onChange({ expression: next })}
          />
          {expression.trim() !== "" && !checkOrchestrationExpressionSyntax(expression) && (
            <FieldMessage invalid>{t("orchestration.condition.invalid")}</FieldMessage>
          )}
        </>
      )}
      <ConditionModeButton mode={mode} onModeChange={(conditionMode) => onChange({ conditionMode })} />
    </FieldContext>
  );
}

function Branches() {
  const t = useTranslate();
  const format = useFormat();
  const { graph, node, values, set, run, disabled } = useInspector();
  const branches = recordsIn(values["branches"]);
  // Id of the branch that shows its rule; the others show their names. It starts with the first
  // branch and moves when a name gets the focus.
  const [activeId, setActiveId] = useState(branches[0]?.["id"]);

  function add() {
    const { branchId, config } = addNumberedConditionBranch(node.config, t, format);
    // Opens the new branch at once, which works because its id is made here and not by the write
    // that follows.
    setActiveId(branchId);
    set("branches", config["branches"]);
  }
  function remove(index: number) {
    const left = removeAt(branches, index);
    // Taken from the node as it still is, with the branch in place, so that the edges leaving
    // through it can be matched to its id.
    const ports = nodePorts(node);
    const gone = branches[index]?.["id"];
    const edgeIds = graph.edges
      .filter((edge) => edge.sourceNodeId === node.id && edgeOutcome(ports, edge) === gone)
      .map(({ id }) => id);
    // Both commands go into one run, so the branch and its edges are removed together. If one edge
    // leaves through the branch, the run holds the update and the deletion of that edge; if none
    // does, the update goes alone.
    run([
      { type: "UPDATE_NODE", nodeId: node.id, config: { ...node.config, branches: left } },
      ...(edgeIds.length > 0 ? [{ type: "DELETE_EDGES", edgeIds } as const] : []),
    ]);
  }
  return (
    <SettingRow field="branches">
      <FieldContext value={undefined}>
        <div className="grid gap-2">
          {branches.map((branch, index) => {
            // Keeps the other fields of the branch, among them the id, by which its edges are
            // matched and its rule is shown.
            const change = (fields: ValueRecord) =>
              set("branches", replaceAt(branches, index, { ...branch, ...fields }));
            return (
              <section key={textIn(branch["id"]) || index} className="rounded-lg border border-line p-2">
                <div className="grid grid-cols-[1fr_auto] items-center gap-1">
                  <Input
                    aria-label={t("common.name")}
                    disabled={disabled}
                    className="border-transparent font-medium"
                    value={textIn(branch["name"])}
                    onFocus={() => setActiveId(branch["id"])}
                    onValueChange={(name) => change({ name })}
                  />
                  <RemoveRowButton onClick={() => remove(index)} />
                </div>
                {activeId === branch["id"] && (
                  <div className="mt-2">
                    <RuleFields rule={branch} onChange={change} />
                  </div>
                )}
              </section>
            );
          })}
          <div>
            <AddRowButton onClick={add}>{t("orchestration.branches.add")}</AddRowButton>
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}

export function ConditionPanel() {
  // Without branches the step itself is the rule. Its configuration is then laid over values, so a
  // field present in both is read from the configuration.
  const { values, patch, node } = useInspector();
  // Other values, a missing routingMode included, are edited as one rule.
  const isBranching = values["routingMode"] === "branches";
  // Branches bring names of their own, so trueLabel is dropped and falseLabel alone is left for
  // them.
  const labels = ["trueLabel", "falseLabel"].filter((field) => !isBranching || field === "falseLabel");
  return (
    <>
      <Setting field="routingMode" />
      {isBranching ? (
        <Branches />
      ) : (
        <SettingRow field="conditions">
          <RuleFields rule={{ ...values, ...node.config }} onChange={patch} />
        </SettingRow>
      )}
      {labels.map((field) => (
        <Setting key={field} isPlain field={field} />
      ))}
    </>
  );
}
