/*
 * Edits a tree of rule conditions in which a group joins leaves and further groups.
 * `ConditionGroup` calls itself for nested groups and renders a `Condition` for each leaf. Neither
 * keeps the tree in state: an edit builds a new leaf or group and hands it to `onChange`, and each
 * enclosing group wraps it in a copy of itself until the owner at the top receives a whole new
 * tree. Removal works the same way, with `onRemove` telling a part whether it may go.
 */
import type { RuleField } from "@corvane/client-sdk/externalTodos/ruleText.ts";
import {
  isRuleGroup,
  needsNoValue,
  ruleOperators,
  type RuleGroup,
  type RuleLeaf,
} from "@corvane/client-sdk/externalTodos/ruleTrees.ts";
import ArrowLeftRight from "lucide-react/icons/arrow-left-right";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** A group's joint and whether it is negated, as one choice. */
const JOINTS = {
  all: { combinator: "and", not: false },
  any: { combinator: "or", not: false },
  none: { combinator: "or", not: true },
  notAll: { combinator: "and", not: true },
} as const;
type Joint = keyof typeof JOINTS;
/**
 * The cast is needed because `Object.keys` is typed as returning plain strings. The order of the
 * keys is also the order of the choices.
 */
const joints = Object.keys(JOINTS) as Joint[];

/**
 * Turns the two stored properties back into one choice. A missing `not` counts as false, so "or"
 * alone gives `any` and "or" with `not: true` gives `none`. A combinator that matches no entry is
 * shown as `all`.
 */
const jointOf = ({ combinator, not = false }: RuleGroup): Joint =>
  joints.find((each) => JOINTS[each].combinator === combinator && JOINTS[each].not === not) ?? "all";

/**
 * Starts a group with a single condition on the first field, so that a new group is never without
 * a row to edit. An empty list of fields is tolerated.
 */
export const newConditions = ([first]: readonly RuleField[]): RuleGroup => ({
  combinator: "and",
  rules: [{ field: first?.key ?? "", operator: "=", value: "" }],
});

interface ConditionProps {
  readonly leaf: RuleLeaf;
  readonly fields: readonly RuleField[];
  readonly onChange: (leaf: RuleLeaf) => void;
  /**
   * Undefined disables the delete button. The property itself is required, so a caller has to
   * decide on it.
   */
  readonly onRemove: (() => void) | undefined;
}

function Condition({ leaf, fields, onChange, onRemove }: ConditionProps) {
  const t = useTranslate();
  // Serves both sides of a comparison: the field being tested and, when fields are compared, the
  // one it is tested against.
  const choices = fields.map(({ key, label }) => ({ value: key, label }));
  // A leaf without a `valueSource` counts as comparing with a typed value. The button that
  // switches the source also clears the value, because a typed text is not a field's key, nor the
  // other way round.
  const comparesFields = leaf.valueSource === "field";
  return (
    <div className="flex items-center gap-1.5">
      <Combobox
        aria-label={t("autoApproval.field")}
        placeholder={t("autoApproval.field")}
        className="w-2/5 shrink-0"
        choices={choices}
        value={leaf.field}
        onValueChange={(field) => onChange({ ...leaf, field })}
      />
      <Select
        aria-label={t("autoApproval.operator")}
        className="w-30 shrink-0"
        value={leaf.operator}
        onValueChange={(operator) => onChange({ ...leaf, operator })}
        choices={ruleOperators.map((value) => ({ value, label: t(`autoApproval.operator.${value}`) }))}
      />
      {needsNoValue(leaf) ? (
        <span className="grow" />
      ) : (
        <>
          {comparesFields ? (
            <Combobox
              aria-label={t("autoApproval.value")}
              choices={choices}
              value={leaf.value}
              onValueChange={(value) => onChange({ ...leaf, value })}
            />
          ) : (
            <Input
              aria-label={t("autoApproval.value")}
              placeholder={t("autoApproval.value")}
              maxLength={2000}
              value={leaf.value}
              onValueChange={(value) => onChange({ ...leaf, value })}
            />
          )}
          <IconButton
            icon={ArrowLeftRight}
            label={t(comparesFields ? "autoApproval.compareValue" : "autoApproval.compareField")}
            onClick={() => onChange({ ...leaf, value: "", valueSource: comparesFields ? "value" : "field" })}
          />
        </>
      )}
      <IconButton icon={Trash2} label={t("common.delete")} disabled={!onRemove} onClick={onRemove} />
    </div>
  );
}

/** Nobody reads deeper ones. */
const MAX_DEPTH = 2;

interface ConditionGroupProps {
  readonly "aria-label": string;
  readonly group: RuleGroup;
  readonly fields: readonly RuleField[];
  /**
   * Receives a complete replacement for the group, not a partial change.
   */
  readonly onChange: (group: RuleGroup) => void;
  /** Without it the group keeps at least one condition. */
  readonly onRemove?: (() => void) | undefined;
  /**
   * Left out at the top, where it is 0. The button for adding a group appears at depths 0 and 1,
   * so groups made here reach depth 2 at most. Deeper ones that already exist are still rendered
   * and can be edited.
   */
  readonly depth?: number;
}

/** Conditions on a form's fields, joined to one; groups can stand in groups. */
export function ConditionGroup({
  group,
  fields,
  onChange,
  onRemove,
  depth = 0,
  ...rest
}: ConditionGroupProps) {
  const t = useTranslate();
  const { rules } = group;
  // `with` copies the array, so the group received as a prop stays unchanged. An edit two levels
  // down passes through this function once in each enclosing group.
  const put = (index: number, rule: RuleGroup | RuleLeaf) =>
    onChange({ ...group, rules: rules.with(index, rule) });
  // Returns the handler for a row, or undefined if it must stay. Among several rules it drops just
  // that one. For the last rule it hands on the group's own `onRemove`: deleting the only
  // condition of a nested group therefore removes the whole group, while at the top without
  // `onRemove` the button is disabled.
  const remove = (index: number) =>
    rules.length > 1 ? () => onChange({ ...group, rules: rules.toSpliced(index, 1) }) : onRemove;
  // Takes either kind of rule. The button for a condition spreads the rules of a fresh group to
  // add its bare leaf, while the button for a group adds that fresh group as a single nested rule.
  const add = (...added: readonly (RuleGroup | RuleLeaf)[]) =>
    onChange({ ...group, rules: [...rules, ...added] });
  return (
    <fieldset className="grid min-w-0 grow gap-1.5 rounded-md border border-line p-2.5" {...rest}>
      {rules.length > 1 && (
        <Select
          aria-label={t("autoApproval.joint")}
          size="compact"
          className="w-36"
          value={jointOf(group)}
          onValueChange={(joint) => onChange({ ...group, ...JOINTS[joint] })}
          choices={joints.map((value) => ({ value, label: t(`autoApproval.joint.${value}`) }))}
        />
      )}
      {rules.map((rule, index) =>
        isRuleGroup(rule) ? (
          <ConditionGroup
            // oxlint-disable-next-line react/no-array-index-key -- conditions have no identity of their own
            key={index}
            aria-label={t("autoApproval.group")}
            group={rule}
            fields={fields}
            onChange={(next) => put(index, next)}
            onRemove={remove(index)}
            depth={depth + 1}
          />
        ) : (
          <Condition
            // oxlint-disable-next-line react/no-array-index-key -- conditions have no identity of their own
            key={index}
            leaf={rule}
            fields={fields}
            onChange={(next) => put(index, next)}
            onRemove={remove(index)}
          />
        ),
      )}
      <div className="flex gap-1">
        <Button tone="ghost" size="compact" icon={Plus} onClick={() => add(...newConditions(fields).rules)}>
          {t("autoApproval.addCondition")}
        </Button>
        {depth < MAX_DEPTH && (
          <Button tone="ghost" size="compact" icon={Plus} onClick={() => add(newConditions(fields))}>
            {t("autoApproval.addGroup")}
          </Button>
        )}
      </div>
    </fieldset>
  );
}
