/*
 * Shows the controls of a running recording in a window of their own and sends their commands back
 * over the bridge. State comes in two ways, one snapshot and the change events, and the mount
 * effect subscribes before it asks for the snapshot so that no change falls between the two. The
 * timer only moves the shown time on; it doesn't ask for the state again.
 */
import { RecordingControls } from "@corvane/product-ui/workflowRecorder/RecordingControls.tsx";
import { WORKFLOW_RECORDER_WINDOW_TITLE } from "@corvane/client-sdk/workflowRecorder/events.ts";
import { useEffect, useState } from "react";
import type { WorkflowRecorderControlState } from "../../shared/workflowRecorder/control.ts";
import { useBridge } from "../data/pageContext.ts";

const SURFACE = "workflow-recorder-control";
const REFRESH_MS = 250;

const ignore = () => undefined;

/** The page of the small window that floats above all others while a recording is under way. */
export function WorkflowRecorderControlSurface() {
  const { workflowRecorderControl: control } = useBridge();
  const [state, setState] = useState<WorkflowRecorderControlState | null>(null);
  const [now, setNow] = useState(Date.now);

  useEffect(() => {
    document.body.dataset["surface"] = SURFACE;
    // By which what is done in this window is told from the workflow.
    document.title = WORKFLOW_RECORDER_WINDOW_TITLE;
    let isCurrent = true;
    // A change that arrives first clears `isCurrent`, so a snapshot that answers later can't
    // overwrite it.
    const stop = control.onChanged((changed) => {
      isCurrent = false;
      setState(changed);
    });
    control.snapshot().then((read) => isCurrent && setState(read), ignore);
    const timer = setInterval(() => setNow(Date.now()), REFRESH_MS);
    return () => {
      isCurrent = false;
      stop();
      clearInterval(timer);
      delete document.body.dataset["surface"];
    };
  }, [control]);

  if (!state) return null;
  const { sessionId, phase, elapsedMs, updatedAt, externalInputAvailable } = state;
  // With 4000 ms stored and `now` 750 ms after `updatedAt`, 4750 is shown. `now` can be a tick old
  // and lie before a fresh update, which without the lower bound would turn the time back.
  const sinceUpdate = phase === "recording" ? Math.max(0, now - updatedAt) : 0;
  return (
    <RecordingControls
      phase={phase}
      elapsedMs={elapsedMs + sinceUpdate}
      externalInputAvailable={externalInputAvailable}
      onCommand={(command) => void control.command(sessionId, command).catch(ignore)}
    />
  );
}
