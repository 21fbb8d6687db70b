import { absentOr, hasMembers, isBoolean, isOneOf, type ValueTest } from "../validation/values.ts";

/** Whether a step was seen in the recording or only follows from it. */
export const WORKFLOW_RECORDER_STEP_ORIGINS = ["recorded", "inferred"] as const;
/** What a step types or chooses: nothing, always the value in its instruction, or one that the user gives. */
export const WORKFLOW_RECORDER_INPUT_POLICIES = ["none", "fixed", "ask"] as const;

/** Every recorded action may become a step. */
export const MAX_RECORDER_ANALYSIS_STEPS = 2000;

export interface WorkflowRecorderAnalysisStep {
  /** 1 to 200 characters. */
  readonly title: string;
  /** What to do, 1 to 4000 characters. */
  readonly instruction: string;
  /** How to see that it worked; may be empty. */
  readonly expectedResult: string;
  /** What in the recording shows the step, such as "event-12" or "frame-3". At most 50. */
  readonly evidenceRefs: readonly string[];
  /** What the recording leaves open and the step takes for granted. At most 50. */
  readonly assumptions: readonly string[];
  readonly origin: (typeof WORKFLOW_RECORDER_STEP_ORIGINS)[number];
  /** 0 to 1. */
  readonly confidence: number;
  readonly inputPolicy: (typeof WORKFLOW_RECORDER_INPUT_POLICIES)[number];
  /** What to ask the user for when the policy is "ask". */
  readonly runtimeQuestion?: string | null;
  /** Whether the user has to agree before the step is done, as before something is sent or deleted. */
  readonly requiresConfirmation: boolean;
}

/** The skill that an agent proposes after studying a recording, until the user publishes it. */
export interface WorkflowRecorderAnalysis {
  /** The skill's name, 1 to 200 characters. */
  readonly title: string;
  /** What the skill does and when to use it, 1 to 4000 characters. */
  readonly description: string;
  /** What must be so before the first step. At most 50. */
  readonly prerequisites: readonly string[];
  readonly steps: readonly WorkflowRecorderAnalysisStep[];
  /** How to see that the whole task is done. At most 50. */
  readonly successCriteria: readonly string[];
}

const text =
  (max: number, min = 0): ValueTest =>
  (value) =>
    typeof value === "string" && value.length <= max && value.trim().length >= min;
const texts: ValueTest = (value) => Array.isArray(value) && value.length <= 50 && value.every(text(4000));

const stepFields: Readonly<Record<keyof WorkflowRecorderAnalysisStep, ValueTest>> = {
  title: text(200, 1),
  instruction: text(4000, 1),
  expectedResult: text(4000),
  evidenceRefs: texts,
  assumptions: texts,
  origin: (value) => isOneOf(value, WORKFLOW_RECORDER_STEP_ORIGINS),
  confidence: (value) => typeof value === "number" && value >= 0 && value <= 1,
  inputPolicy: (value) => isOneOf(value, WORKFLOW_RECORDER_INPUT_POLICIES),
  runtimeQuestion: absentOr((value) => value === null || text(4000)(value)),
  requiresConfirmation: isBoolean,
};

const fields: Readonly<Record<keyof WorkflowRecorderAnalysis, ValueTest>> = {
  title: text(200, 1),
  description: text(4000, 1),
  prerequisites: texts,
  steps: (value) =>
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= MAX_RECORDER_ANALYSIS_STEPS &&
    value.every((step) => hasMembers(step, stepFields)),
  successCriteria: texts,
};

/** Models add members of their own; these are ignored. */
export const isWorkflowRecorderAnalysis = (value: unknown): value is WorkflowRecorderAnalysis =>
  hasMembers(value, fields);
