/*
 * Turns a failure of the recorder into the key of the message to show. Refused permissions are
 * looked for first, by error name along the whole chain of causes; after that the ordered rules
 * are matched against the failure's own message.
 */
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey } from "@corvane/localization";

/** The first rule of which a word is in the failure's message gives the text. */
const RULES = [
  ["workflowRecorder.error.analysisRunning", "WORKBENCH_SESSION_RUNNING"],
  [
    "workflowRecorder.error.modelRequired",
    "WORKFLOW_RECORDER_MODEL_CONFIGURATION_REQUIRED",
    "WORKBENCH_MODEL_CONFIGURATION_REQUIRED",
    "MODEL_PROVIDER_NOT_CONFIGURED",
  ],
  ["models.purpose.visionInvalid", "MODEL_PURPOSE_VISION_NOT_AVAILABLE"],
  ["workflowRecorder.error.modelRequired", "MODEL_PURPOSE_NOT_AVAILABLE"],
  [
    "workflowRecorder.error.visionModelRequired",
    "WORKFLOW_RECORDER_VISION_MODEL_REQUIRED",
    "MODEL_PURPOSE_VISION_REQUIRED",
  ],
  [
    "workflowRecorder.error.storage",
    "TOO_LARGE",
    "LIMIT",
    "QUOTA",
    "NO_SPACE",
    "ENOSPC",
    "EDQUOT",
    "STORAGE_INSUFFICIENT",
  ],
  ["workflowRecorder.error.timeout", "TIMEOUT"],
  [
    "workflowRecorder.error.analysis",
    "ANALYSIS",
    "EVIDENCE",
    "DIRECTORY_SELECTION",
    "WORKBENCH_LAUNCH_FAILED",
    "WORKBENCH_MODEL_GATEWAY_UNAVAILABLE",
  ],
  ["workflowRecorder.error.publish", "SKILL", "PUBLISH", "IMPORT"],
  [
    "workflowRecorder.error.capture",
    "WORKFLOW_RECORDER_MEDIA",
    "WORKFLOW_RECORDER_CAPTURE",
    "WORKFLOW_RECORDER_SCREEN_CAPTURE",
    "WORKFLOW_RECORDER_MICROPHONE",
    "NOTREADABLEERROR",
    "ABORTERROR",
  ],
  [
    "workflowRecorder.error.unavailable",
    "WORKFLOW_RECORDER_UNAVAILABLE",
    "IPC_UNAVAILABLE",
    "IPC_CAPABILITY_UNAVAILABLE",
  ],
] as const satisfies readonly (readonly [MessageKey, ...string[]])[];

export function workflowRecorderErrorKey(failure: unknown) {
  // The browser's refusal is the cause of the recorder's own failure.
  const names = failureChain(failure).map((each) => failureField(each, "name"));
  if (names.includes("NotAllowedError") || names.includes("SecurityError")) {
    return "workflowRecorder.error.permission";
  }
  // Upper case lets a word such as NOTREADABLEERROR match however the message spells it. A failure
  // that is not an Error gives "", which matches no rule and ends in the generic text.
  const message = failure instanceof Error ? failure.message.toUpperCase() : "";
  // Order decides, as broad words stand beside narrow ones. "WORKFLOW_RECORDER_MEDIA_TOO_LARGE"
  // meets TOO_LARGE in the storage rule before WORKFLOW_RECORDER_MEDIA in the capture rule, so it
  // is reported as a storage problem.
  const rule = RULES.find(([, ...words]) => words.some((word) => message.includes(word)));
  return rule?.[0] ?? "workflowRecorder.error.generic";
}
