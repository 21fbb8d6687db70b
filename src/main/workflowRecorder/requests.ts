import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import {
  workflowRecorderControlRequests,
  workflowRecorderRequests,
  workflowRecorderSpeechRequests,
} from "../../shared/workflowRecorder/requests.ts";
import { requestRows, requireService } from "../requestRows.ts";

export type WorkflowRecorderPort = GroupService<typeof workflowRecorderRequests>;
export type WorkflowRecorderSpeechPort = GroupService<typeof workflowRecorderSpeechRequests>;
export type WorkflowRecorderControlPort = GroupService<typeof workflowRecorderControlRequests>;

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly workflowRecorder?: Lazy<WorkflowRecorderPort>;
    readonly workflowRecorderSpeech?: Lazy<WorkflowRecorderSpeechPort>;
    readonly workflowRecorderControl?: Lazy<WorkflowRecorderControlPort>;
  }
}

/** Channels whose service start-up doesn't provide fail as unavailable. */
export const workflowRecorderRows = [
  ...requestRows(workflowRecorderRequests, (all) => requireService(all, "workflowRecorder")),
  ...requestRows(workflowRecorderSpeechRequests, (all) => requireService(all, "workflowRecorderSpeech")),
  ...requestRows(workflowRecorderControlRequests, (all) => requireService(all, "workflowRecorderControl")),
];
