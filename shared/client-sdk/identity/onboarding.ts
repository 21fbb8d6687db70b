interface OnboardingDefinition<Value extends string = string> {
  readonly options: readonly { readonly value: Value }[];
  /** Several options may be chosen. */
  readonly multiple: boolean;
  readonly canSkip: boolean;
}

const options = <const Value extends string>(...values: readonly Value[]) =>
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
type OnboardingOption = (typeof DESKTOP_ONBOARDING_DEFINITIONS)[OnboardingStep]["options"][number]["value"];

/** The definition of a step, or nothing when there is no such step. */
export function onboardingStep(value: unknown): OnboardingDefinition | undefined {
  return typeof value === "string" && Object.hasOwn(DESKTOP_ONBOARDING_DEFINITIONS, value)
    ? DESKTOP_ONBOARDING_DEFINITIONS[value as OnboardingStep]
    : undefined;
}

/** An account's position in the flow, as reported by the host. */
export interface VisibleOnboarding {
  readonly tenantId: string;
  readonly userId: string;
  readonly version: number;
  readonly step: OnboardingStep;
}

/** The same for a screen: with what the step asks, and how far along it is. */
export interface OnboardingProgress extends VisibleOnboarding, OnboardingDefinition<OnboardingOption> {
  readonly position: number;
  readonly questions: number;
}

const steps = Object.keys(DESKTOP_ONBOARDING_DEFINITIONS);

export const onboardingProgressFromVisible = (visible: VisibleOnboarding): OnboardingProgress => ({
  ...visible,
  ...DESKTOP_ONBOARDING_DEFINITIONS[visible.step],
  position: steps.indexOf(visible.step) + 1,
  questions: steps.length - 1,
});

/** Whoever joins the cloud waitlist agrees to this document, for these purposes. */
export const CLOUD_WAITLIST_DOCUMENT = "cloud-waitlist-2026-07-v1";
export const CLOUD_WAITLIST_PURPOSES = ["CLOUD_AVAILABILITY", "PRODUCT_RESEARCH"] as const;

export type CloudWaitlistPurpose = (typeof CLOUD_WAITLIST_PURPOSES)[number];
