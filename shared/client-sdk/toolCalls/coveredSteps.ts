import type { Translate } from "@corvane/localization";
import { isOneOf, isString, valueAt } from "../validation/values.ts";

const KINDS = ["reading", "newFiles", "sameCommand"] as const;

/** What a yes covers besides the step that is asked about, until its user writes again. */
export interface CoveredSteps {
  readonly kind: (typeof KINDS)[number];
  /** Where. */
  readonly folder?: string;
}

/** As its card says it. */
export function coveredStepsText(covers: unknown, t: Translate): string[] {
  const [kind, folder] = [valueAt(covers, "kind"), valueAt(covers, "folder")];
  if (!isOneOf(kind, KINDS)) return [];
  return [t(`toolPermission.covers.${kind}`, { folder: isString(folder) ? folder : "" })];
}
