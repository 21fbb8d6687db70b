/*
 * Shows the state of a recording as a coloured, translated badge.
 */
import type {
  WorkflowRecorderSession,
  WorkflowRecorderState,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * The Record type demands a tone for every state, so a state added to the union fails to compile
 * until it has one here.
 */
const TONES: Readonly<Record<WorkflowRecorderState, BadgeTone>> = {
  recording: "danger",
  paused: "warning",
  processing: "neutral",
  ready: "neutral",
  analyzing: "accent",
  review: "accent",
  published: "success",
  failed: "warning",
};

/**
 * The message key is built from the state, so each state needs its own text.
 */
export function StateBadge({ recording: { state } }: { readonly recording: WorkflowRecorderSession }) {
  const t = useTranslate();
  return (
    <Badge dot={state === "recording"} tone={TONES[state]}>
      {t(`workflowRecorder.state.${state}`)}
    </Badge>
  );
}
