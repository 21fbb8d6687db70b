/*
 * Connects three groups of recorder requests to the services that answer them. The port types are
 * derived from the shared request tables, the dependencies hold a lazy service for each port, and
 * the rows pair each table with its service.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import {
  workflowRecorderControlRequests,
  workflowRecorderRequests,
  workflowRecorderSpeechRequests,
} from "../../shared/workflowRecorder/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows, requireService } from "../requestRows.ts";

export type WorkflowRecorderPort = GroupService<typeof workflowRecorderRequests>;
export type WorkflowRecorderSpeechPort = GroupService<typeof workflowRecorderSpeechRequests>;
export type WorkflowRecorderControlPort = GroupService<typeof workflowRecorderControlRequests>;

/**
 * Declaration merging adds these keys to the shared interface, which lets the functions below ask
 * for them by name.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly workflowRecorder?: Lazy<WorkflowRecorderPort>;
    readonly workflowRecorderSpeech?: Lazy<WorkflowRecorderSpeechPort>;
    readonly workflowRecorderControl?: Lazy<WorkflowRecorderControlPort>;
  }
}

/** Start-up need not provide these two; their channels then fail as unavailable. */
const speech = (all: DesktopShellDependencies) => requireService(all, "workflowRecorderSpeech");
const control = (all: DesktopShellDependencies) => requireService(all, "workflowRecorderControl");

/**
 * The recorder itself is given by its key, the other two by functions that look the service up in
 * the dependencies.
 */
export const workflowRecorderRows = [
  ...requestRows(workflowRecorderRequests, "workflowRecorder"),
  ...requestRows(workflowRecorderSpeechRequests, speech),
  ...requestRows(workflowRecorderControlRequests, control),
];
