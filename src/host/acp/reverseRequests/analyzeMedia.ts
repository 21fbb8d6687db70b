/*
 * Answers the agent's request to have an attachment analysed, by handing the parsed input to the
 * turn's analyser together with the abort signal.
 */
import { parseMediaAnalysisInput } from "@corvane/client-sdk/media/analysisInput.ts";
import { hasOnlyKeys } from "@corvane/client-sdk/validation/values.ts";
import { refuse } from "../readers.ts";
import { failsWithCode } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const UNAVAILABLE = "WORKBENCH_ATTACHMENT_UNAVAILABLE";

/** Has a model look at an image, a recording or a video that the user gave the agent. */
export const receiveMediaAnalysisRequest: ReverseRequest = {
  method: "corvane/session/analyze_media",
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  refusals: {
    invalid: "MEDIA_ANALYSIS_INPUT_INVALID",
    foreign: UNAVAILABLE,
    late: "MEDIA_ANALYSIS_CANCELLED",
  },
  serve({ session, turn, params, signal }) {
    // Parsed first, because the authorization check needs the attachment id.
    const input = parseMediaAnalysisInput(params["input"]);
    const { analyzeMedia: analyze } = turn.context;
    const isAuthorized = session.sessionAuthorizedAttachments.has(input.attachmentId);
    // A missing analyser, an attachment not authorized for this session and an unexpected
    // parameter all get the same code, so the answer doesn't tell which one it was.
    if (!analyze || !isAuthorized || !hasOnlyKeys(params, ["sessionId", "input"])) return refuse(UNAVAILABLE);
    return analyze(input, signal);
  },
  failure: failsWithCode(
    ["MEDIA_ANALYSIS_", "SPEECH_FILE_", "WORKBENCH_ATTACHMENT_", "MODEL_PROVIDER_", "MODEL_USAGE_"],
    "MEDIA_ANALYSIS_FAILED",
  ),
};
