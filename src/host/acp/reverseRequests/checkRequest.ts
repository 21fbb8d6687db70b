/*
 * Lets the agent find out beforehand whether another request would be refused. The request asked
 * about is looked up by its method; its own usersOwn and its optional check decide, and its serve
 * isn't run.
 */
import { CHECK_REQUEST_METHOD } from "@corvane/client-sdk/toolCalls/checkRequest.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { refuse, requireRecord } from "../readers.ts";
import { failsWith } from "./failures.ts";
import { usersOwnOf, type ReverseRequest } from "./request.ts";

const INVALID = "WORKBENCH_REQUEST_CHECK_INVALID";

/** Nobody is asked to allow what would be refused afterwards. */
export function requestCheck(requests: readonly ReverseRequest[]): ReverseRequest {
  const askedAbout = ({ method, params }: ValueRecord) => ({
    request: requests.find((each) => each.method === method) ?? refuse(INVALID),
    params: requireRecord(params, INVALID),
  });
  return {
    method: CHECK_REQUEST_METHOD,
    // Answers for the request asked about, so the check falls under the same rules as that
    // request.
    usersOwn(given) {
      const { request, params } = askedAbout(given);
      return usersOwnOf(request, params);
    },
    refusals: { invalid: INVALID, foreign: INVALID, late: INVALID },
    async serve(call) {
      const { request, params } = askedAbout(call.params);
      // The inner params take the place of the outer ones. A request without a check gets the
      // empty answer.
      await request.check?.({ ...call, params });
      return {};
    },
    failure: failsWith("WORKBENCH_REQUEST_REFUSED"),
  };
}
