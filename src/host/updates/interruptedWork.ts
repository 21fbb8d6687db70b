/*
 * Collects what an update would interrupt: answers being written, running executions, a meeting
 * and a recording. It looks services up without creating them, so asking has no side effects on
 * what is loaded.
 */
import type { InterruptedWork } from "../../shared/updates/types.ts";
import { hostSupervisor } from "../hostProgram/tokens.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { meetingsService } from "../meetings/tokens.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import { workflowRecordings } from "../workflowRecorder/start.ts";

/** Whatever isn't loaded yet has nothing under way. */
export async function readInterruptedWork(host: DesktopHost): Promise<InterruptedWork> {
  const runtime = host.find(workbenchRuntime)?.current;
  const workbenches = runtime ? [runtime.workbench, runtime.messageWorkbench] : [];
  // The first result is the supervisor's count, or 0 without one; the rest are one list for each
  // workbench, joined below.
  const [runs = 0, ...answers] = await Promise.all([
    host.find(hostSupervisor)?.current?.runningExecutions(),
    ...workbenches.map((workbench) => workbench.runningConversations()),
  ]);
  return {
    answers: answers.flat(),
    runs,
    meeting: host.find(meetingsService)?.current?.isCapturing === true,
    recording: host.find(workflowRecordings)?.current?.isCapturing === true,
  };
}
