/*
 * Edits a draft of one redaction rule, new or existing, and saves it without undoing what others
 * changed meanwhile. The draft is reduced to four comparable fields, which useSharedEdit sets
 * against the rule as it was opened and as it is now. The write then combines the resulting fields
 * with the id and enabled state of the newest rule, and goes out as a create or an update under
 * that rule list's version.
 */
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { MAX_RULE_PATTERN_LENGTH } from "@corvane/client-sdk/desensitization/rules.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import type { RuleScope } from "./ruleJob.ts";
import { handlingLabel, ruleStrategies, ruleTypes, typeLabel } from "./ruleWorkbook.ts";

/**
 * Serves both as the first draft of a new rule and as the baseline it is compared with, so the two
 * start out equal. Its id and enabled state are also what a create sends.
 */
const newRule: DesensitizationRule = {
  id: "new",
  name: "",
  kind: "keyword",
  pattern: "",
  type: "custom",
  strategy: "inherit",
  enabled: true,
};

export interface ShownRule {
  /** Nothing for a new one. */
  readonly rule?: DesensitizationRule;
  /** Of all rules together. */
  readonly version: number;
}

/** What only makes sense together is one field. */
const fieldsOf = ({ name, kind, pattern, type, strategy, replacement }: DesensitizationRule) => ({
  name: name.trim() || pattern.slice(0, 100).toWellFormed(),
  match: { kind, pattern },
  type,
  handling: { strategy, ...(strategy === "replace" && replacement && { replacement }) },
});

export function RuleDialog({
  api,
  scope,
  shown,
  onClose,
}: {
  readonly api: DesensitizationApi;
  readonly scope: RuleScope;
  readonly shown: ShownRule;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const stored = shown.rule;
  // The draft is taken from shown when the dialog mounts and isn't reset by a later one. Another
  // rule therefore needs a newly mounted dialog.
  const [rule, setRule] = useState(stored ?? newRule);
  const change = (fields: Partial<DesensitizationRule>) => setRule((known) => ({ ...known, ...fields }));
  // A rule may have no replacement, but the input needs a string to stay controlled.
  const { replacement = "" } = rule;
  // The draft is normalized before it is compared: an empty name with the pattern "Falcon" is
  // saved as "Falcon". Longer patterns are cut at 100 code units, and toWellFormed replaces half a
  // surrogate pair left by the cut. A replacement typed before switching to another strategy stays
  // in the draft but isn't sent.
  const write = useSharedEdit(shown, fieldsOf(rule), {
    fieldsOf: (newest) => fieldsOf(newest.rule ?? newRule),
    // Fetches the whole list, since the version belongs to all rules together, and picks out the
    // one being edited.
    async load() {
      const { version, rules } = await api.mutateRule({ scope, action: "export" });
      const newest = (rules as readonly DesensitizationRule[]).find(({ id }) => id === stored?.id);
      // The rule was deleted while the dialog was open. Reporting a conflict keeps the update from
      // going ahead with newRule as its base.
      if (stored && !newest) throw new Error("DESENSITIZATION_VERSION_CONFLICT");
      // For a new rule the search is for an undefined id and finds nothing, so just the current
      // version is returned.
      return newest ? { version, rule: newest } : { version };
    },
    labels: {
      name: t("desensitization.rule.name"),
      match: [
        t("desensitization.rule.pattern"),
        ({ kind, pattern }) => `${pattern} (${t(`desensitization.rule.kind.${kind}`)})`,
      ],
      type: [t("desensitization.rule.type"), (type) => typeLabel(type, t)],
      handling: [t("desensitization.rule.strategy"), (handling) => handlingLabel(handling, t)],
    },
  });
  const form = useWriteForm(
    () =>
      write(({ name, match, type, handling }, { version: expectedVersion, rule: newest = newRule }) => {
        // The dialog has no control for enabled, so it is taken from the newest rule: one switched
        // off elsewhere stays off after a rename here. For a new rule both values come from
        // newRule.
        const { id, enabled } = newest;
        return api.mutateRule({
          scope,
          action: stored ? "update" : "create",
          expectedVersion,
          rule: { id, enabled, name, type, ...match, ...handling },
        });
      }),
    { invalidates: [["desensitization"]], errors: redactionErrors, onClose },
  );
  // A pattern of nothing but spaces can't be submitted. An empty name can, because the pattern
  // takes its place, and so can an empty replacement, which is then left out of the rule.
  return (
    <FormDialog
      {...form}
      title={t(`desensitization.rules.${stored ? "edit" : "add"}`)}
      submitDisabled={rule.pattern.trim() === ""}
    >
      <Field label={t("desensitization.rule.kind")}>
        <SegmentedControl
          aria-label={t("desensitization.rule.kind")}
          value={rule.kind}
          choices={(["keyword", "regex"] as const).map((value) => ({
            value,
            label: t(`desensitization.rule.kind.${value}`),
          }))}
          onValueChange={(kind) => change({ kind })}
        />
      </Field>
      <Field
        label={t("desensitization.rule.pattern")}
        description={t(`desensitization.rule.patternHint.${rule.kind}`)}
      >
        <Input
          autoFocus
          spellCheck={false}
          className={rule.kind === "regex" ? "font-mono" : ""}
          maxLength={MAX_RULE_PATTERN_LENGTH}
          value={rule.pattern}
          onValueChange={(pattern) => change({ pattern })}
        />
      </Field>
      <Field label={t("desensitization.rule.name")}>
        <Input
          maxLength={100}
          value={rule.name}
          placeholder={rule.pattern.slice(0, 100)}
          onValueChange={(name) => change({ name })}
        />
      </Field>
      <div className="grid grid-cols-2 gap-x-4">
        <Field label={t("desensitization.rule.type")}>
          <Select
            choices={ruleTypes.map((value) => ({ value, label: typeLabel(value, t) }))}
            value={rule.type}
            onValueChange={(type) => change({ type })}
          />
        </Field>
        <Field label={t("desensitization.rule.strategy")}>
          <Select
            choices={ruleStrategies.map((value) => ({
              value,
              label: t(`desensitization.strategy.${value}`),
            }))}
            value={rule.strategy}
            onValueChange={(strategy) => change({ strategy })}
          />
        </Field>
      </div>
      {rule.strategy === "replace" && (
        <Field label={t("desensitization.rule.replacement")}>
          <Input
            maxLength={200}
            value={replacement}
            placeholder={t("desensitization.replacement.custom")}
            onValueChange={(text) => change({ replacement: text })}
          />
        </Field>
      )}
    </FormDialog>
  );
}
