/*
 * Connects the page to the workflow recorder through two extensions: one for speech events, one
 * for control. The control side lets the page ask for the current state with `snapshot` and then
 * follow it through `onChanged`; both accept the same values, null included. Commands and desktop
 * clicks arrive as further pushes, each with a check of its own.
 */
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  DESKTOP_WORKFLOW_RECORDER_CONTROL_CHANGED_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_DESKTOP_CLICK_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_SPEECH_EVENT_CHANNEL,
} from "../../shared/ipc/channels.ts";
import {
  isWorkflowRecorderControlCommand,
  isWorkflowRecorderControlState,
  isWorkflowRecorderDesktopClickEvent,
  isWorkflowRecorderSpeechEvent,
  type WorkflowRecorderControlCommand,
  type WorkflowRecorderControlState,
} from "../../shared/workflowRecorder/control.ts";
import { workflowRecorderControlRequests } from "../../shared/workflowRecorder/requests.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push, type Push } from "../pushes.ts";

export const workflowRecorderSpeechBridge = bridgeExtension("workflowRecorderSpeech", ({ subscribe }) =>
  listeners(subscribe, {
    onEvent: push(DESKTOP_WORKFLOW_RECORDER_SPEECH_EVENT_CHANNEL, isWorkflowRecorderSpeechEvent),
  }),
);

/** Null while no recording is controlled. */
const isStateOrNull = (value: unknown): value is WorkflowRecorderControlState | null =>
  value === null || isWorkflowRecorderControlState(value);

/**
 * Written out by hand because its listener takes two arguments, the session id and the command,
 * whereas `push` is given a guard for a single payload.
 */
const commands: Push<[sessionId: string, command: WorkflowRecorderControlCommand]> = {
  channel: DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL,
  // Both parts must be valid to give the argument list; otherwise the result is undefined, so a
  // listener can't get a command without its session.
  read: (payload) =>
    isRecord(payload) && isString(payload.sessionId) && isWorkflowRecorderControlCommand(payload.command)
      ? [payload.sessionId, payload.command]
      : undefined,
};

export const workflowRecorderControlBridge = bridgeExtension(
  "workflowRecorderControl",
  ({ frame, subscribe }) => {
    const stateChannel = workflowRecorderControlRequests.channel("snapshot");
    return {
      async snapshot() {
        const state = await frame.invoke(stateChannel);
        // Null is a valid answer here. Anything else that isn't a control state rejects the call,
        // so the page doesn't take a malformed reply for "no recording".
        if (!isStateOrNull(state)) throw new Error("IPC_RESPONSE_INVALID");
        return state;
      },
      ...listeners(subscribe, {
        onCommand: commands,
        onChanged: push(DESKTOP_WORKFLOW_RECORDER_CONTROL_CHANGED_CHANNEL, isStateOrNull),
        onDesktopClick: push(
          DESKTOP_WORKFLOW_RECORDER_DESKTOP_CLICK_CHANNEL,
          isWorkflowRecorderDesktopClickEvent,
        ),
      }),
    };
  },
);
