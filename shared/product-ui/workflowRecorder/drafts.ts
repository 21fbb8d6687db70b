import {
  WORKFLOW_RECORDER_INPUT_POLICIES,
  WORKFLOW_RECORDER_STEP_ORIGINS,
  type WorkflowRecorderAnalysis,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import * as z from "zod/mini";
import { moveDrafts, writeDraft, type DraftSchema } from "../data/drafts.ts";

export interface RecordingDetails {
  readonly title: string;
  readonly objective: string;
  readonly notes: string;
  readonly transcript: string;
}

/** The keys of what was typed for a recording and not saved yet. */
export interface RecordingDrafts {
  readonly details: string;
  readonly review: string;
}

/** The scope names the account and the workspace. */
export function recordingDrafts(scope: string, id: string): RecordingDrafts {
  const key = `recording:${scope}:${id}:`;
  moveDrafts(`${id}:recording.`, key);
  return { details: `${key}details`, review: `${key}review` };
}

export const detailsSchema: DraftSchema<RecordingDetails> = z.lazy(() =>
  z.object({ title: z.string(), objective: z.string(), notes: z.string(), transcript: z.string() }),
);

/** Looser than a proposal has to be, as texts may be empty for a moment. */
export const reviewSchema = z.lazy(() => {
  const texts = z.array(z.string());
  const step = z.object({
    title: z.string(),
    instruction: z.string(),
    expectedResult: z.string(),
    evidenceRefs: texts,
    assumptions: texts,
    origin: z.enum(WORKFLOW_RECORDER_STEP_ORIGINS),
    confidence: z.number(),
    inputPolicy: z.enum(WORKFLOW_RECORDER_INPUT_POLICIES),
    runtimeQuestion: z.nullish(z.string()),
    requiresConfirmation: z.boolean(),
  });
  return z.object({
    title: z.string(),
    description: z.string(),
    prerequisites: texts,
    steps: z.array(step),
    successCriteria: texts,
  });
}) as unknown as DraftSchema<WorkflowRecorderAnalysis>;

export function dropDrafts({ details, review }: RecordingDrafts): void {
  writeDraft(details, undefined);
  writeDraft(review, undefined);
}
