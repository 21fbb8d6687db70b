/*
 * Describes which sampling parameters a model takes and checks chosen values against that.
 * `isModelSamplingCapabilities` establishes the shape of unknown data on which
 * `modelSamplingParameterIssue` relies; the latter judges one parameter at a time and returns the
 * first issue that it finds.
 */
import { isBoolean, isOneOf, isRecord } from "../validation/values.ts";

export const MODEL_SAMPLING_PARAMETERS = ["temperature", "topP", "topK"] as const;
export type ModelSamplingParameter = (typeof MODEL_SAMPLING_PARAMETERS)[number];

const SUPPORT_STATUSES = ["SUPPORTED", "UNSUPPORTED", "UNKNOWN"] as const;

export interface ModelSamplingDescriptor {
  readonly status: (typeof SUPPORT_STATUSES)[number];
  /**
   * Null leaves this side without a bound.
   */
  readonly minimum: number | null;
  readonly maximum: number | null;
  readonly minimumExclusive: boolean;
  readonly maximumExclusive: boolean;
}

export type ModelSamplingCapabilities = { readonly exclusiveTemperatureAndTopP: boolean } & Readonly<
  Record<ModelSamplingParameter, ModelSamplingDescriptor>
>;

export function modelSamplingParameterIssue(
  name: ModelSamplingParameter,
  values?: Readonly<Partial<Record<ModelSamplingParameter, number | undefined>>>,
  capabilities?: ModelSamplingCapabilities,
): "unavailable" | "invalid" | "exclusive" | undefined {
  const value = values?.[name];
  if (value === undefined) return undefined;
  const descriptor = capabilities?.[name];
  // UNKNOWN and missing capabilities count like UNSUPPORTED, but only once a value is set.
  if (descriptor?.status !== "SUPPORTED") return "unavailable";
  const { minimum, maximum, minimumExclusive, maximumExclusive } = descriptor;
  // `topK` has to be a whole number. An exclusive bound refuses the bound itself: with an
  // exclusive maximum of 1, the value 1 is invalid and 0.99 passes.
  if (
    !(name === "topK" ? Number.isSafeInteger(value) : Number.isFinite(value)) ||
    (minimum !== null && (minimumExclusive ? value <= minimum : value < minimum)) ||
    (maximum !== null && (maximumExclusive ? value >= maximum : value > maximum))
  ) {
    return "invalid";
  }
  // Asked for either of the two, the answer is "exclusive" when both are set; a value out of range
  // has already been reported as "invalid".
  const hasBoth = values?.temperature !== undefined && values.topP !== undefined;
  return name !== "topK" && capabilities?.exclusiveTemperatureAndTopP && hasBoth ? "exclusive" : undefined;
}

/**
 * `Number.isFinite` is false for whatever isn't a number, so a missing bound or a string fails as
 * well.
 */
const isBound = (value: unknown) => value === null || Number.isFinite(value);

const isDescriptor = (value: unknown) =>
  isRecord(value) &&
  isOneOf(value["status"], SUPPORT_STATUSES) &&
  isBound(value["minimum"]) &&
  isBound(value["maximum"]) &&
  isBoolean(value["minimumExclusive"]) &&
  isBoolean(value["maximumExclusive"]);

export const isModelSamplingCapabilities = (value: unknown): value is ModelSamplingCapabilities =>
  isRecord(value) &&
  isBoolean(value["exclusiveTemperatureAndTopP"]) &&
  MODEL_SAMPLING_PARAMETERS.every((name) => isDescriptor(value[name]));
