/*
 * Edits one requirement of a rule and holds no state: every change goes up through onChange as a
 * whole new requirement. In the GORULES mode the condition trees are the source, and text, scope
 * and fields are derived from them again at each change; in the other modes the member types the
 * text. The fields to choose from are the requirement's own merged with those of the form, where
 * the form's label wins for a key that both have.
 */
import type {
  AutoApprovalRequirement,
  RequirementMode,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { requirementText, type RuleField } from "@corvane/client-sdk/externalTodos/ruleText.ts";
import { leafFields, ruleLeaves, type RuleGroup } from "@corvane/client-sdk/externalTodos/ruleTrees.ts";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ConditionGroup, newConditions } from "./ConditionGroup.tsx";

/**
 * Limits the typed text through the input and the derived text through a cut, so both kinds keep
 * to the same length.
 */
const MAX_TEXT = 2000;
/**
 * A requirement may come with a mode that isn't listed here. The select then adds that mode to its
 * choices, so that it shows the real value and the member can still switch away from it.
 */
const OFFERED: readonly RequirementMode[] = ["SEMANTIC", "GORULES", "HUMAN"];

interface RequirementProps {
  readonly requirement: AutoApprovalRequirement;
  /** Of the workflows that the rule covers; undefined while they aren't known. */
  readonly fields: readonly RuleField[] | undefined;
  /**
   * Gets a complete requirement that replaces the old one, not a set of changes to merge.
   */
  readonly onChange: (requirement: AutoApprovalRequirement) => void;
  /**
   * When undefined, the delete button isn't rendered.
   */
  readonly onRemove: (() => void) | undefined;
}

/** What must hold: in words that a model judges, by the form's fields, or by asking the member. */
export function Requirement({ requirement, fields = [], onChange, onRemove }: RequirementProps) {
  const t = useTranslate();
  const { mode, text, requirementTree, conditionTree } = requirement;
  // A field that the form has lost still has its name.
  const known = [...new Map([...requirement.fields, ...fields].map((field) => [field.key, field])).values()];

  // Builds the whole requirement from its trees, so that the sentence, the scope and the field
  // list can't drift from the conditions. One key with the "detail:" prefix is enough for the
  // DETAIL scope: "total" and "detail:price" together give DETAIL, "total" alone gives DOCUMENT.
  function compute(tree: RuleGroup, condition: RuleGroup | undefined): void {
    // The old condition is taken out first. Without this, removing the condition would have no
    // effect, because the spread at the end adds nothing when it is undefined and the old tree
    // would remain in the rest.
    const { conditionTree: _, ...rest } = requirement;
    // Collects the keys that both trees use. Only these fields are stored, so a field that the
    // form has lost stays as long as a condition names it and goes with the last one that does.
    const keys = new Set([tree, ...(condition ? [condition] : [])].flatMap(ruleLeaves).flatMap(leafFields));
    onChange({
      ...rest,
      mode: "GORULES",
      scope: [...keys].some((key) => key.startsWith("detail:")) ? "DETAIL" : "DOCUMENT",
      text: requirementText(
        { text, fields: known, requirementTree: tree, conditionTree: condition },
        t,
      ).slice(0, MAX_TEXT),
      fields: known.filter(({ key }) => keys.has(key)).map(({ key, label }) => ({ key, label })),
      requirementTree: tree,
      ...(condition && { conditionTree: condition }),
    });
  }
  // Leaving GORULES drops both trees and the sentence made from them, since that sentence isn't in
  // the member's words. Between the other modes the text is kept. Coming back to GORULES later
  // therefore starts from new conditions.
  function changeMode(next: RequirementMode): void {
    if (next === "GORULES") return compute(requirementTree ?? newConditions(known), conditionTree);
    const { requirementTree: _tree, conditionTree: _condition, ...rest } = requirement;
    onChange({ ...rest, mode: next, scope: "DOCUMENT", fields: [], text: mode === "GORULES" ? "" : text });
  }

  // A GORULES requirement without a tree has nothing to show as conditions, so it falls back to
  // the text input.
  const isComputed = mode === "GORULES" && requirementTree !== undefined;
  return (
    <li className="grid gap-1.5">
      <div className="flex items-center gap-1.5">
        <Select
          aria-label={t("autoApproval.mode")}
          className="w-32 shrink-0"
          value={mode}
          onValueChange={changeMode}
          choices={[...OFFERED, ...(OFFERED.includes(mode) ? [] : [mode])].map((value) => ({
            value,
            label: t(`autoApproval.mode.${value}`),
            disabled: value === "GORULES" && known.length === 0,
          }))}
        />
        {isComputed ? (
          <span className="min-w-0 grow truncate text-muted" title={text}>
            {text}
          </span>
        ) : (
          <Input
            aria-label={t("autoApproval.requirement")}
            placeholder={t(
              mode === "HUMAN" ? "autoApproval.questionPlaceholder" : "autoApproval.requirementPlaceholder",
            )}
            maxLength={MAX_TEXT}
            value={text}
            onValueChange={(value) => onChange({ ...requirement, text: value })}
          />
        )}
        {onRemove && <IconButton icon={Trash2} label={t("common.delete")} onClick={onRemove} />}
      </div>
      {isComputed && (
        <>
          <ConditionGroup
            aria-label={t("autoApproval.requirement")}
            group={requirementTree}
            fields={known}
            onChange={(tree) => compute(tree, conditionTree)}
          />
          {conditionTree ? (
            <div className="flex items-start gap-1.5">
              <span className="w-16 shrink-0 pt-3 text-muted">{t("autoApproval.onlyWhen")}</span>
              <ConditionGroup
                aria-label={t("autoApproval.onlyWhen")}
                group={conditionTree}
                fields={known}
                onChange={(condition) => compute(requirementTree, condition)}
                onRemove={() => compute(requirementTree, undefined)}
              />
            </div>
          ) : (
            <Button
              tone="ghost"
              size="compact"
              icon={Plus}
              className="justify-self-start"
              onClick={() => compute(requirementTree, newConditions(known))}
            >
              {t("autoApproval.addOnlyWhen")}
            </Button>
          )}
        </>
      )}
    </li>
  );
}
