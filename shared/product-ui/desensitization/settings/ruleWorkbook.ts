import type { ImportedRule } from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import {
  desensitizationStrategies,
  desensitizationTypes,
} from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import type { TextSheet } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import type { RuleImportRow } from "@corvane/client-sdk/memberships/imports.ts";
import type { Translate } from "@corvane/localization";

export const ruleTypes = [...desensitizationTypes, "custom"] as const;
export const ruleStrategies = ["inherit", ...desensitizationStrategies] as const;

export const typeLabel = (type: DesensitizationRule["type"], t: Translate): string =>
  type === "custom" ? t("desensitization.rule.type.custom") : t(`desensitization.type.${type}`);

export const handlingLabel = (
  { strategy, replacement }: Pick<DesensitizationRule, "strategy" | "replacement">,
  t: Translate,
): string =>
  strategy === "replace" && replacement ? replacement : t(`desensitization.strategy.${strategy}`);

/** A value by the name that the workbook shows for it, or as it stands: the service says what it can't take. */
function valueOf<Value extends string>(
  text: string | undefined,
  values: readonly Value[],
  label: (value: Value) => string,
): string | undefined {
  const given = text?.trim().toLowerCase();
  const known = values.find((value) => value.toLowerCase() === given || label(value).toLowerCase() === given);
  return known ?? text;
}

export function toImportedRules(rows: readonly RuleImportRow[], t: Translate): ImportedRule[] {
  const isNo = (text = "") => [t("desensitization.rule.no"), "no", "false", "0"].includes(text.toLowerCase());
  return rows.map(({ rowNumber: row, enabled, ...given }) => ({
    row,
    pattern: given.pattern,
    name: given.name,
    kind: valueOf(given.kind, ["keyword", "regex"], (kind) => t(`desensitization.rule.kind.${kind}`)),
    type: valueOf(given.type, ruleTypes, (type) => typeLabel(type, t)),
    strategy: valueOf(given.strategy, ruleStrategies, (value) => t(`desensitization.strategy.${value}`)),
    replacement: given.replacement,
    enabled: !isNo(enabled),
  }));
}

/** It can be edited and imported again. */
export function ruleSheet(rules: readonly DesensitizationRule[], t: Translate): TextSheet {
  return {
    name: t("desensitization.rules.export"),
    columns: [
      { header: t("desensitization.rule.pattern"), width: 40 },
      { header: t("desensitization.rule.name"), width: 24 },
      { header: t("desensitization.rule.kind"), width: 14 },
      { header: t("desensitization.rule.type"), width: 14 },
      { header: t("desensitization.rule.strategy"), width: 18 },
      { header: t("desensitization.rule.replacement"), width: 20 },
      { header: t("desensitization.rule.enabled"), width: 8 },
    ],
    rows: rules.map(({ pattern, name, kind, type, strategy, replacement = "", enabled }) => [
      pattern,
      name,
      t(`desensitization.rule.kind.${kind}`),
      typeLabel(type, t),
      t(`desensitization.strategy.${strategy}`),
      replacement,
      t(`desensitization.rule.${enabled ? "yes" : "no"}`),
    ]),
  };
}
