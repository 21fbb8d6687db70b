import type { DesensitizationPreference } from "./governance.ts";

/** What the engine recognises by itself, without a rule. */
export const desensitizationTypes = [
  "person",
  "phone",
  "idCard",
  "bankCard",
  "amount",
  "email",
  "address",
  "ip",
  "organization",
] as const;
export type DesensitizationType = (typeof desensitizationTypes)[number];

export const desensitizationStrategies = [
  "mask",
  "replace",
  "consistent",
  "hash",
  "fake",
  "range",
  "shuffle",
] as const;
export type DesensitizationStrategy = (typeof desensitizationStrategies)[number];

/** A type's own method; "inherit", like an absent setting, follows the preference's. */
export type DesensitizationTypeSetting = DesensitizationStrategy | "inherit" | "off";

/** What the engine is told. Equal preferences give deeply equal policies. */
export interface DesensitizationEnginePolicy {
  readonly enabled: boolean;
  readonly strategy: DesensitizationStrategy;
  /** Complete: one entry for each type. */
  readonly types: Readonly<Record<DesensitizationType, DesensitizationStrategy | "off">>;
  /** Whether text in pictures is read. */
  readonly ocrEnabled: boolean;
  readonly version: number;
}

export function desensitizationEnginePolicy({
  enabled,
  strategy,
  types,
  rulesOnly,
  ocrEnabled,
  version,
}: DesensitizationPreference): DesensitizationEnginePolicy {
  const settingOf = (type: DesensitizationType) => {
    const setting = rulesOnly ? "off" : types[type];
    return setting === undefined || setting === "inherit" ? strategy : setting;
  };
  return {
    enabled,
    strategy,
    types: Object.fromEntries(
      desensitizationTypes.map((type) => [type, settingOf(type)]),
    ) as DesensitizationEnginePolicy["types"],
    ocrEnabled: ocrEnabled !== false,
    version,
  };
}
