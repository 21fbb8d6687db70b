/*
 * Builds the plain object that asks the engine to redact a set of files: files, policy and rules
 * pass through unchanged, while labels and messages are translated here, so the engine receives
 * finished text rather than message keys.
 */
import type { Translate } from "@corvane/localization";
import { desensitizationTypes, type DesensitizationEnginePolicy } from "./policy.ts";
import type { DesensitizationRule } from "./rules.ts";

/** Where the engine reads one file and writes its copy. */
export interface EngineFile {
  readonly input: string;
  readonly output: string;
  readonly fileName: string;
}

/** Present when numbering goes on from the batch's last call. */
interface Consistency {
  readonly consistencyKey: string;
  readonly consistencyState: readonly object[];
}

/**
 * Spreading an undefined `consistency` adds nothing, so both of its keys are absent then, not
 * present as undefined. `labels` gets an entry for each type, such as `person`, plus `custom`.
 */
export const engineFileRequest = (
  files: readonly EngineFile[],
  policy: DesensitizationEnginePolicy,
  rules: readonly DesensitizationRule[],
  consistency: Consistency | undefined,
  t: Translate,
) => ({
  files,
  policy,
  rules,
  ...consistency,
  labels: {
    ...Object.fromEntries(desensitizationTypes.map((type) => [type, t(`desensitization.type.${type}`)])),
    custom: t("desensitization.replacement.custom"),
  },
  messages: { formulaUnavailable: t("desensitization.file.formulaUnavailable") },
  noMatchBehavior: "confirm-original",
  resultDetailsVersion: 1,
  allowPdfFallback: true,
  allowReadingCopy: false,
  continueOnFileError: true,
  artifactProtocolVersion: 1,
  outputMode: "preserve",
});
