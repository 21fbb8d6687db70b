/*
 * Passes an operation on to the host's media tool, within the session's workspace. Whether the
 * session may do this at all is settled first, and only then is the shape of the operation read,
 * with a code of its own. Failures are reduced to a code from one of three families.
 */
import { hasOnlyKeys, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { refuse, requireRecord } from "../readers.ts";
import { failsWithCode } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const INVALID = "MEDIA_GENERATION_INPUT_INVALID";
const DENIED = "MEDIA_GENERATION_ACCESS_DENIED";

/** Starts a generation job, reads its state or fetches its content, as the session's owner. */
export const receiveMediaGenerationRequest: ReverseRequest = {
  method: "corvane/session/generate_media",
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  refusals: { invalid: INVALID, foreign: DENIED, late: DENIED },
  serve({ session, turn, params, signal }) {
    const host = session.agentExecutionHost;
    // Planning turns are refused before the action is read, so they can't fetch the state of a job
    // either.
    if (
      !host?.owner ||
      !host.mediaGenerationTool ||
      turn.mode === "PLAN" ||
      !hasOnlyKeys(params, ["sessionId", "operation"])
    ) {
      return refuse(DENIED);
    }
    const operation = requireRecord(params["operation"], INVALID);
    const { action } = operation;
    // The second key depends on the action: a start with a jobId is refused, and so is a read with
    // a request.
    if (
      !isOneOf(action, ["start", "read", "content"]) ||
      !hasOnlyKeys(operation, ["action", action === "start" ? "request" : "jobId"])
    ) {
      return refuse(INVALID);
    }
    // The action is set again after the spread because the check has narrowed the constant, not
    // the record's field.
    return host.mediaGenerationTool.invoke(
      host.workspaceId,
      host.owner.actorId,
      { ...operation, action },
      signal,
    );
  },
  failure: failsWithCode(["MEDIA_GENERATION_", "MODEL_USAGE_", "MODEL_PROVIDER_"], "MEDIA_GENERATION_FAILED"),
};
