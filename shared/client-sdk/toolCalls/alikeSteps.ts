import { isRecord, isString, recordsIn, type ValueRecord } from "../validation/values.ts";

/** Under this key a question about several like calls has what each of them does. No tool's own field is called so. */
const ALIKE_STEPS = "corvane/alike";

export interface AlikeStep {
  readonly id: string;
  readonly title: string;
  readonly input: unknown;
}

export const withAlikeSteps = (steps: readonly AlikeStep[]): object => ({ [ALIKE_STEPS]: steps });

/** Those that are asked about together; none where a call stands alone. */
export function readAlikeSteps(input: unknown): AlikeStep[] {
  // Beside fields of its own, it would hide what a call does.
  if (!isRecord(input) || Object.keys(input).length !== 1) return [];
  const isStep = (value: ValueRecord) => isString(value["id"]) && isString(value["title"]);
  const steps = recordsIn(input[ALIKE_STEPS]);
  return steps.every(isStep) ? (steps as unknown as AlikeStep[]) : [];
}
