import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import type { WorkbenchGoalControl } from "../../../shared/workbench/inputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { isTurnOpen, sessionNotRunning, type WorkbenchEngine } from "../engine/state.ts";
import { waitForPromptUpdates } from "./eventPump.ts";

const CONTROL_PROMPT = "目标控制";

export async function controlGoal(
  engine: WorkbenchEngine,
  sessionId: string,
  control: WorkbenchGoalControl,
): Promise<StoredWorkbenchSession> {
  const { head } = await engine.records.require(sessionId);
  if (head.mode !== "GOAL") throw new Error("WORKBENCH_GOAL_CONTROL_MODE_INVALID");
  const resident = engine.active.get(sessionId);
  // After a restart the runtime doesn't know a paused goal yet: the turn that resumes it brings the objective.
  const isEditable = head.state === "paused" || head.state === "waiting_input";
  if (!resident && !(isEditable && control.action === "edit")) throw sessionNotRunning();
  const send = async (goalControl: WorkbenchGoalControl) => {
    if (!resident) return;
    resident.userMessageEchoes.remember(CONTROL_PROMPT);
    const { updatesThrough } = await resident.handle.prompt(CONTROL_PROMPT, {
      mode: "GOAL",
      approval: head.approvalPolicy,
      goalControl,
      turnContext: { userText: goalControl.action === "edit" ? goalControl.userText : "" },
    });
    await waitForPromptUpdates(resident, updatesThrough);
  };

  if (control.action === "edit") {
    const objective = trimText(control.objective);
    if (objective === "" || objective.includes("\0")) throw new Error("WORKBENCH_GOAL_OBJECTIVE_INVALID");
    await send({ ...control, objective });
    const edited = await engine.records.mutate(head, () => ({
      fields: { prompt: objective, goalObjective: objective, updatedAt: engine.now() },
    }));
    return edited.snapshot();
  }

  if (!resident || !isTurnOpen(resident)) throw sessionNotRunning();
  resident.pauseRequested = true;
  try {
    await send(control);
  } catch (error) {
    resident.pauseRequested = false;
    throw error;
  }
  await waitForSettlement(resident.execution, engine.stopTimeouts.cancelGraceMs);
  return (await engine.records.require(sessionId)).snapshot();
}
