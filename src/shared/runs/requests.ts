/*
 * Declares the `runs` requests, which read runs and executions or act on them within one
 * workspace.
 */
import {
  RUN_COMMANDS,
  type EarlierRuns,
  type ExecutionDetail,
  type RunsView,
} from "@corvane/client-sdk/runs/runs.ts";
import { oneOf, request, requestGroup, text } from "../ipc/contract.ts";

/**
 * Leads every request below, so a change of its key changes all of their payloads.
 */
const workspace = text("workspaceId");

/**
 * `changeRunState` takes its command from `RUN_COMMANDS` alone.
 */
export const runsRequests = requestGroup("runs", {
  load: request(workspace).returns<RunsView>(),
  loadEarlier: request(workspace, text("cursor")).returns<EarlierRuns>(),
  detail: request(workspace, text("attemptId")).returns<ExecutionDetail>(),
  changeRunState: request(workspace, oneOf("command", RUN_COMMANDS), text("runId")).as("change-state"),
  cancelExecution: request(workspace, text("attemptId"), text("reason")),
});
