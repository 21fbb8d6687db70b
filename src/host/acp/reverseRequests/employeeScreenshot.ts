/*
 * Gives a digital employee a screenshot, provided that the host has an owner and no cloud sandbox,
 * that the params hold no other keys, and that the employee is accepted.
 */
import { hasOnlyKeys } from "@corvane/client-sdk/validation/values.ts";
import { captureEmployeeScreenshot } from "../../digitalCompanion/employeeScreenshot.ts";
import { requireEmployee } from "../delegation/employeeTools.ts";
import { refuse } from "../readers.ts";
import { failsWithCode } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

/**
 * One code for all refusals, so the agent can't tell which check failed.
 */
const DENIED = "EMPLOYEE_SCREEN_ACCESS_DENIED";

/** A digital employee of the turn looks at the screen of the user that it works for. */
export const receiveEmployeeScreenshotRequest: ReverseRequest = {
  method: "corvane/session/employee_screenshot",
  usersOwn: { tells: "personal", changes: false },
  refusals: { invalid: DENIED, foreign: DENIED, late: DENIED },
  async serve(call) {
    const { owner, cloudSandbox } = call.session.agentExecutionHost ?? {};
    if (!owner || cloudSandbox || !hasOnlyKeys(call.params, ["sessionId", "employeeId"]))
      return refuse(DENIED);
    // The result is unused, so this can stop the call only by throwing, and it has to stay ahead
    // of the capture.
    requireEmployee(call, DENIED, DENIED);
    return captureEmployeeScreenshot();
  },
  failure: failsWithCode(["EMPLOYEE_SCREEN_"], "EMPLOYEE_SCREEN_UNAVAILABLE"),
};
