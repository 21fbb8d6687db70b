import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { MAX_RULE_PATTERN_LENGTH } from "@corvane/client-sdk/desensitization/rules.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import type { RuleScope } from "./ruleJob.ts";
import { ruleStrategies, ruleTypes, typeLabel } from "./ruleWorkbook.ts";

const newRule: DesensitizationRule = {
  id: "new",
  name: "",
  kind: "keyword",
  pattern: "",
  type: "custom",
  strategy: "inherit",
  enabled: true,
};

export function RuleDialog({
  api,
  scope,
  expectedVersion,
  rule: stored,
  onClose,
}: {
  readonly api: DesensitizationApi;
  readonly scope: RuleScope;
  readonly expectedVersion: number;
  /** Nothing for a new one. */
  readonly rule: DesensitizationRule | undefined;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [rule, setRule] = useState(stored ?? newRule);
  const change = (fields: Partial<DesensitizationRule>) => setRule((known) => ({ ...known, ...fields }));
  const { replacement = "", ...rest } = rule;
  const form = useWriteForm(
    () =>
      api.mutateRule({
        scope,
        action: stored ? "update" : "create",
        expectedVersion,
        rule: {
          ...rest,
          name: rule.name.trim() || rule.pattern.slice(0, 100).toWellFormed(),
          ...(rule.strategy === "replace" && replacement !== "" && { replacement }),
        },
      }),
    { invalidates: [["desensitization"]], errors: redactionErrors, onClose },
  );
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
