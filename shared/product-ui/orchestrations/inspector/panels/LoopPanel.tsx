/*
 * Edits a loop: its mode, collection, exit condition, state variables, result and parallelism.
 * Each part offers only the variables of its phase: ENTRY for the collection, AFTER for the exit
 * condition and the state updates, RESULT for the result mapping. The comparison fields and the
 * state table keep unfinished input in local state, and store it once the comparison compiles or
 * all the names are valid. A loop of the old form also gets an alert, whose button stores the
 * migrated configuration.
 */
import {
  EXPRESSION_OPERATORS,
  compileOrchestrationConditionExpression,
  readConditionExpression,
  type ConditionRule,
} from "@corvane/client-sdk/orchestrations/expressions/conditions.ts";
import { checkOrchestrationExpressionSyntax } from "@corvane/client-sdk/orchestrations/expressions/syntax.ts";
import {
  currentLoopConfiguration,
  filterLoopVariableOptions,
  isOldLoop,
  isStateNameValid,
  loopSequentialFeature,
  loopStateFields,
  loopStateRows,
  migrateLoopConfiguration,
  type LoopPhase,
  type LoopStateRow,
} from "@corvane/client-sdk/orchestrations/flow/loops.ts";
import { parseValueInputText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import type { VariableOption } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { useCallback, useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { Alert } from "../../../components/feedback/Alert.tsx";
import { FieldContext, FieldMessage } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { Switch } from "../../../components/forms/Switch.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { RecordRows } from "../fields/RecordRows.tsx";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "../fields/rows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { TypedText } from "../fields/TypedText.tsx";
import { useDraft } from "../fields/useDraft.ts";
import { VariableText } from "../text/VariableText.tsx";
import { ConditionModeButton } from "./ConditionModeButton.tsx";

/**
 * The returned filter keeps its identity until the node, the graph's nodes or the phase changes,
 * so whatever depends on it doesn't see a new function on every render.
 */
function usePhase(phase: LoopPhase) {
  const { graph, node } = useInspector();
  return useCallback(
    (options: readonly VariableOption[]) => filterLoopVariableOptions(node, graph.nodes, options, phase),
    [graph.nodes, node, phase],
  );
}

/** One comparison, or an expression where that isn't enough. */
function ExitCondition() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { optionLabel, fieldLabel } = useSettingLabels();
  const filter = usePhase("AFTER");
  // Anything but a string counts as an empty expression.
  const text = isString(values["exit_expression"]) ? values["exit_expression"] : "";
  const read = readConditionExpression(text);
  // A result with "conditions" is a group, which the three fields below can't show. It is treated
  // like text that can't be read at all: both leave known undefined.
  const known: ConditionRule | undefined = read && !("conditions" in read) ? read : undefined;
  // Worked out once, on mount: text that isn't a single comparison opens as an expression, while
  // an empty one opens with the fields. Later the user switches by the button, which is disabled
  // in text mode as long as the text is one that the fields can't show.
  const [isTextMode, setTextMode] = useState(text !== "" && !known);
  // Holds the comparison while it can't be compiled, as there is nothing in the settings to read
  // it back from.
  const [draft, setDraft] = useState<ConditionRule>(known ?? { source: "", operator: "==", value: "" });
  // The stored comparison goes before the draft, so a change made elsewhere shows at once. The
  // draft comes through only when no single comparison can be read from the settings.
  const rule = known ?? draft;

  function change(fields: Partial<ConditionRule>) {
    const next = { ...rule, ...fields };
    // The draft has to be set even when compiling fails. The catch below then clears the stored
    // text, which makes known undefined on the next render and lets this draft show. If the old
    // text stayed, the fields would jump back to it and the edit would be lost.
    setDraft(next);
    try {
      set("exit_expression", compileOrchestrationConditionExpression(next));
    } catch {
      // Not complete yet; what has been chosen stays in the fields.
      if (text !== "") set("exit_expression", "");
    }
  }
  return (
    <SettingRow field="exit_expression">
      <FieldContext value={undefined}>
        {isTextMode ? (
          <>
            <VariableText
              multiline
              aria-label={fieldLabel("exit_expression")}
              className="min-h-16 font-mono text-sm"
              disabled={disabled}
              filter={filter}
              value={text}
              onValueChange={(next) => set("exit_expression", next)}
            />
            {text.trim() !== "" && !checkOrchestrationExpressionSyntax(text) && (
              <FieldMessage invalid>{t("orchestration.condition.invalid")}</FieldMessage>
            )}
          </>
        ) : (
          <div className="grid gap-1">
            <VariableText
              replaces
              aria-label={t("orchestration.branches.field")}
              placeholder={t("orchestration.variables.choose")}
              disabled={disabled}
              filter={filter}
              value={rule.source}
              onValueChange={(source) => change({ source })}
            />
            <div className="grid grid-cols-[2fr_3fr] gap-1">
              <Select
                aria-label={t("orchestration.branches.operator")}
                disabled={disabled}
                value={rule.operator}
                choices={EXPRESSION_OPERATORS.map((value, index) => ({
                  value,
                  label: optionLabel("operator", ["eq", "ne", "gt", "gte", "lt", "lte"][index] ?? value),
                }))}
                onValueChange={(operator) => change({ operator })}
              />
              <TypedText
                aria-label={t("orchestration.value.placeholder")}
                placeholder={t("orchestration.value.placeholder")}
                disabled={disabled}
                filter={filter}
                type="any"
                value={rule.reference || rule.value}
                parse={literal}
                onValueChange={(value) => {
                  // Text that opens with "{{" is a variable, anything else a literal: "{{x}}" goes
                  // to reference, 3 goes to value.
                  const isReference = isString(value) && value.startsWith("{{");
                  const { reference: _reference, value: _value, ...rest } = rule;
                  setDraft(rest);
                  // A literal has to empty the reference as well. The field shows rule.reference
                  // || rule.value, so a reference left behind would go on hiding the new value.
                  change(
                    isReference
                      ? { reference: value }
                      : { reference: "", value: value as NonNullable<ConditionRule["value"]> },
                  );
                }}
              />
            </div>
          </div>
        )}
        <ConditionModeButton
          mode={isTextMode ? "expression" : "structured"}
          disabled={isTextMode && text !== "" && !known}
          onModeChange={(mode) => setTextMode(mode === "expression")}
        />
      </FieldContext>
    </SettingRow>
  );
}

/** "3" and "true" compare as what they spell, everything else as text. */
function literal(text: string): unknown {
  // The number is tried first, and checked by its type so that a parsed 0 isn't taken for a
  // failure. For the same reason the boolean uses ??, which keeps a parsed false where || would
  // turn it into an empty text.
  const number = parseValueInputText(text, "number");
  return typeof number === "number" ? number : (parseValueInputText(text, "boolean") ?? "");
}

/** Variables that every round can read, and that change after it. */
function LoopState() {
  const t = useTranslate();
  const { values, patch, disabled } = useInspector();
  const filter = usePhase("AFTER");
  // Both settings go in as one source, because a row shows a variable's start value together with
  // its update. The rows are a draft since they can hold what isn't fit to be stored yet: the add
  // button puts in a row without a name and saves nothing.
  const [rows, setRows] = useDraft<ValueRecord, readonly LoopStateRow[]>(
    { initial_state: values["initial_state"], state_mapping: values["state_mapping"] },
    loopStateRows,
    () => undefined,
  );
  // A name is judged against all the names in the table, not on its own.
  const names = rows.map(({ name }) => name);
  /** Only whole tables are stored: a half-typed name would lose what another row says. */
  function saveLoopStateMapping(next: readonly LoopStateRow[]) {
    const nextNames = next.map(({ name }) => name);
    // One invalid name holds back the whole table. A new start value in the first row stays in the
    // draft until the name in the second row is valid or that row is removed. The draft is then
    // paired with the settings as they are stored now, since those haven't changed.
    if (!nextNames.every((name) => isStateNameValid(name, nextNames)))
      return setRows(next, {
        initial_state: values["initial_state"],
        state_mapping: values["state_mapping"],
      });
    const fields = loopStateFields(next);
    // The draft gets the same fields that patch stores, so the rows on screen and the settings
    // they belong to move on together.
    setRows(next, fields);
    patch(fields);
  }
  return (
    <SettingRow field="state_mapping">
      <FieldContext value={undefined}>
        <div className="grid gap-2">
          {rows.map((row, index) => {
            // Every edit of a row passes through the check of the whole table. The flags don't
            // follow from the values by themselves, so the callers send them along: an emptied
            // start value parses to undefined and gives hasInitial false, and an emptied update
            // gives hasUpdate false.
            const change = (fields: Partial<LoopStateRow>) =>
              saveLoopStateMapping(replaceAt(rows, index, { ...row, ...fields }));
            // The index is the key because the name changes while it is typed. A key made from the
            // name would remount the input at each keystroke and take the focus away.
            return (
              <div key={index} className="grid gap-1 rounded-md bg-canvas p-1.5">
                <div className="grid grid-cols-[1fr_auto] gap-1">
                  <Input
                    aria-label={t("common.name")}
                    placeholder={t("common.name")}
                    disabled={disabled}
                    value={row.name}
                    onValueChange={(name) => change({ name })}
                  />
                  <RemoveRowButton onClick={() => saveLoopStateMapping(removeAt(rows, index))} />
                </div>
                {row.name !== "" && !isStateNameValid(row.name, names) && (
                  <FieldMessage invalid>{t("orchestration.loop.nameInvalid")}</FieldMessage>
                )}
                <div className="grid grid-cols-[auto_1fr] items-center gap-x-2 gap-y-1 text-sm text-muted">
                  {t("orchestration.loop.initial")}
                  <TypedText
                    aria-label={t("orchestration.loop.initial")}
                    placeholder=""
                    disabled={disabled}
                    type="any"
                    value={row.hasInitial ? row.initial : undefined}
                    parse={(text) => (text === "" ? undefined : literal(text))}
                    onValueChange={(initial) => change({ initial, hasInitial: initial !== undefined })}
                  />
                  {t("orchestration.loop.update")}
                  <VariableText
                    aria-label={t("orchestration.loop.update")}
                    placeholder=""
                    disabled={disabled}
                    filter={filter}
                    value={row.value}
                    onValueChange={(value) => change({ value, hasUpdate: value !== "" })}
                  />
                </div>
              </div>
            );
          })}
          <div>
            <AddRowButton
              onClick={() =>
                setRows(
                  [
                    ...rows,
                    {
                      name: "",
                      originalName: "",
                      value: "",
                      hasInitial: true,
                      initial: "",
                      hasUpdate: false,
                    },
                  ],
                  { initial_state: values["initial_state"], state_mapping: values["state_mapping"] },
                )
              }
            >
              {t("orchestration.loop.addVariable")}
            </AddRowButton>
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}

/**
 * Offers a mapping of the loop's result that the user can switch on, with variables of the RESULT
 * phase.
 */
function LoopResult() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const filter = usePhase("RESULT");
  // Anything but a record counts as an empty mapping.
  const mapping = isRecord(values["result_mapping"]) ? values["result_mapping"] : {};
  // The switch needs a state of its own, since an empty mapping can mean either that none is
  // wanted or that no row has been filled in yet. It is taken from the mapping only on mount.
  const [isCustom, setCustom] = useState(Object.keys(mapping).length > 0);
  return (
    <SettingRow
      field="result_mapping"
      aside={
        <label className="flex items-center gap-2 text-sm text-muted">
          {t("orchestration.loop.customResult")}
          <Switch
            size="compact"
            disabled={disabled}
            checked={isCustom}
            onCheckedChange={(checked) => {
              // Switching on stores nothing until a row is edited. Switching off empties the
              // stored mapping, and switching on again doesn't bring the old rows back.
              setCustom(checked);
              if (!checked) set("result_mapping", {});
            }}
          />
        </label>
      }
    >
      {isCustom && (
        <RecordRows value={mapping} filter={filter} onValueChange={(next) => set("result_mapping", next)} />
      )}
    </SettingRow>
  );
}

/**
 * An old loop stays as it is until the button in the alert is pressed, which runs the migration as
 * one UPDATE_NODE command. ExitCondition is mounted only in the CONDITION mode, so leaving that
 * mode drops its draft and its choice between fields and text.
 */
export function LoopPanel() {
  const t = useTranslate();
  const { node, values, run, disabled } = useInspector();
  const filter = usePhase("ENTRY");
  // When a feature comes back, the parallelism setting gives way to a text about that feature. The
  // configuration passes through currentLoopConfiguration first, while the alert below tests
  // node.config as it is stored.
  const feature = loopSequentialFeature(currentLoopConfiguration(node.config));
  return (
    <>
      {isOldLoop(node.config) && (
        <Alert
          tone="info"
          className="mb-4"
          action={
            <Button
              size="compact"
              disabled={disabled}
              onClick={() =>
                run([{ type: "UPDATE_NODE", nodeId: node.id, config: migrateLoopConfiguration(node.config) }])
              }
            >
              {t("orchestration.loop.migrateAction")}
            </Button>
          }
        >
          {t("orchestration.loop.migrate")}
        </Alert>
      )}
      <Setting field="loop_mode" />
      <Setting replaces field="collection" filter={filter} />
      {values["loop_mode"] === "CONDITION" && <ExitCondition />}
      <LoopState />
      <LoopResult />
      <Setting field="result_mode" />
      {feature ? (
        <p className="mb-4 text-sm text-muted">{t(`orchestration.loop.sequential.${feature}`)}</p>
      ) : (
        <Setting field="parallelism" />
      )}
    </>
  );
}
