/*
 * Has the turn's transcribeAudio turn an attachment into text, provided that the session has
 * authorized that attachment. Failures are reduced to codes before the agent reads them.
 */
import { hasOnlyKeys } from "@corvane/client-sdk/validation/values.ts";
import { refuse } from "../readers.ts";
import { errorAnswer, failsWithCode } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const failed = failsWithCode(
  ["SPEECH_FILE_", "WORKBENCH_ATTACHMENT_", "MODEL_PROVIDER_"],
  "SPEECH_FILE_FAILED",
);

const UNAVAILABLE = "WORKBENCH_ATTACHMENT_UNAVAILABLE";
/** What the upload says of a file that is gone. */
const FILE_GONE = "DESKTOP_AGENT_TEST_ATTACHMENT_UNAVAILABLE";

/** Writes down what is said in a recording that the user gave the agent. */
export const receiveSpeechFileRequest: ReverseRequest = {
  method: "corvane/session/transcribe_audio",
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  refusals: { invalid: UNAVAILABLE, foreign: UNAVAILABLE, late: "SPEECH_FILE_CANCELLED" },
  serve({ session, turn, params, signal }) {
    const { attachmentId, retry } = params;
    const { transcribeAudio: transcribe } = turn.context;
    // Kept in a constant so that the check below also narrows attachmentId to a string for the
    // call.
    const isAuthorized =
      typeof attachmentId === "string" && session.sessionAuthorizedAttachments.has(attachmentId);
    const isRequest =
      hasOnlyKeys(params, ["sessionId", "attachmentId", "retry"]) &&
      (retry === undefined || typeof retry === "boolean");
    // One code for all three cases: the agent doesn't learn whether the attachment is unknown or
    // the request malformed.
    if (!transcribe || !isAuthorized || !isRequest) return refuse(UNAVAILABLE);
    return transcribe(attachmentId, signal, retry === true);
  },
  // The upload's code has none of the prefixes listed above, so it is compared whole and
  // translated here.
  failure: (failure) =>
    failure instanceof Error && failure.message === FILE_GONE ? errorAnswer(UNAVAILABLE) : failed(failure),
};
