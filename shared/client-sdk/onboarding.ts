interface OnboardingOption {
  readonly value: string;
}

interface OnboardingDefinition {
  readonly options: readonly OnboardingOption[];
  /** Several options may be chosen. */
  readonly multiple: boolean;
  readonly canSkip: boolean;
}

const options = (...values: readonly string[]): readonly OnboardingOption[] =>
  values.map((value) => ({ value }));

/**
 * The account's way through its first questions, in their order. "COMPLETE" asks nothing and stands here
 * all the same: it is the step at which an account ends the flow.
 */
export const DESKTOP_ONBOARDING_DEFINITIONS = {
  ROLE: {
    options: options("ENGINEERING", "PRODUCT", "OPERATIONS", "SALES", "MANAGEMENT", "OTHER"),
    multiple: false,
    canSkip: true,
  },
  USE_CASES: {
    options: options("DOCUMENTS", "RESEARCH", "DATA", "DEVELOPMENT", "AUTOMATION"),
    multiple: true,
    canSkip: true,
  },
  RUNTIME_BRANCH: {
    options: options("THIS_COMPUTER", "CLOUD_WAITLIST"),
    multiple: false,
    canSkip: true,
  },
  COMPLETE: { options: [], multiple: false, canSkip: false },
} as const satisfies Readonly<Record<string, OnboardingDefinition>>;

export type OnboardingStep = keyof typeof DESKTOP_ONBOARDING_DEFINITIONS;

/** The definition of a step, or nothing when there is no such step. */
export function onboardingStep(value: unknown): OnboardingDefinition | undefined {
  return typeof value === "string" && Object.hasOwn(DESKTOP_ONBOARDING_DEFINITIONS, value)
    ? DESKTOP_ONBOARDING_DEFINITIONS[value as OnboardingStep]
    : undefined;
}

/** Where an account stands in the flow, as the host tells it. */
export interface VisibleOnboarding {
  readonly tenantId: string;
  readonly userId: string;
  readonly version: number;
  readonly step: OnboardingStep;
}

/** Whoever joins the cloud waitlist agrees to this document, for these purposes. */
export const CLOUD_WAITLIST_DOCUMENT = "cloud-waitlist-2026-07-v1";
export const CLOUD_WAITLIST_PURPOSES = ["CLOUD_AVAILABILITY", "PRODUCT_RESEARCH"] as const;
