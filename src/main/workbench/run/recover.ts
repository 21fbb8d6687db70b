import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchRecoveryRequest } from "../../../shared/workbench/inputs.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { typedText } from "@corvane/client-sdk/workbench/history.ts";
import { isRoomConversation, type StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkbenchRequest } from "../ports.ts";
import { authorizeSessionDirectory, detectCli } from "../engine/resolvers.ts";
import { hasTurn, sessionRunning, update, type WorkbenchEngine } from "../engine/state.ts";
import { sameWorkbenchModel } from "../records/changeFeed.ts";
import { latestWorkbenchTurnUserMessage, nonEmpty } from "../records/history.ts";
import { closeResidentSession } from "../turns/residents.ts";
import { resumeScopeDenied } from "./cloud.ts";
import { automationRunOf } from "../../../shared/automations/localConversations.ts";

/** What a service of the host adds to each turn, and no session stores. */
export type TurnEquipment = Pick<
  WorkbenchRequest,
  | "assistantChannel"
  | "attachmentContext"
  | "isOwnChat"
  | "openChatFile"
  | "routedTargets"
  | "todayHomeTurnToken"
  | "trustedContextTask"
  | "writtenAt"
>;

/** Runs the stored turn again. `resolvedModel` is one that a host service has already verified. */
export async function recover(
  engine: WorkbenchEngine,
  request: WorkbenchRecoveryRequest,
  resolvedModel?: WorkbenchModelSelection,
  equipment: TurnEquipment = {},
): Promise<StoredWorkbenchSession> {
  const session = await engine.records.require(request.sessionId);
  const resident = engine.active.get(request.sessionId);
  if (resident) {
    if (session.head.state !== "failed") throw sessionRunning();
    await resident.execution;
    await closeResidentSession(engine, resident);
  }
  const stored = session.snapshot();
  const { workspaceId, prompt, promptAttachments = [] } = stored;
  const directory = await authorizeSessionDirectory(engine, stored, request);
  if (directory !== stored.directory && !stored.remoteRecord) throw resumeScopeDenied();
  if (promptAttachments.length > 0) await engine.ports.attachmentPort?.restore(directory, promptAttachments);

  // Whoever reads "choose another model" does so, and tries again.
  const chosen = resolvedModel ? undefined : request.model;
  const model = resolvedModel ?? chosen ?? stored.model;
  const storedEffort = sameWorkbenchModel(model, stored.model) ? stored.reasoningEffort : undefined;
  const message = latestWorkbenchTurnUserMessage(stored.history, prompt, promptAttachments);
  // Those of older versions have no id, and hold what others in the room have written, too.
  const isMixed = isRoomConversation(stored.id) && message?.messageId === undefined;
  return engine.submit({
    request: present({
      ...equipment,
      experience: stored.experience,
      assistantConversation: request.assistantConversation,
      // Whoever lets it run again hasn't seen what it works on.
      automationRunId: automationRunOf(message?.messageId),
      workspaceId,
      directory,
      directoryBookmark: request.directoryBookmark,
      directoryBinding: stored.directoryBinding,
      prompt,
      userText: message && !isMixed ? typedText(message) : "",
      routedTargets: equipment.routedTargets ?? message?.routedTargets,
      // The stored prompt was admitted once; without this a confirmed one could never be recovered.
      sensitivePromptConfirmed: true,
      executionLocation: stored.executionLocation,
      mode: stored.mode,
      approvalPolicy: stored.approvalPolicy,
      desensitizationEnabled: stored.desensitizationEnabled ?? false,
      model,
      reasoningEffort: chosen ? request.reasoningEffort : storedEffort,
      attachmentIds: nonEmpty(promptAttachments.map(({ id }) => id)),
      resumeSessionId: stored.id,
    }),
    reusedUserMessageSequence: message?.sequence,
  });
}

/** Brings a session to rest after checking that it could be continued. */
export async function restore(engine: WorkbenchEngine, sessionId: string): Promise<StoredWorkbenchSession> {
  const resident = engine.active.get(sessionId);
  if (resident && hasTurn(resident)) throw sessionRunning();
  if (resident) await closeResidentSession(engine, resident);
  const { head } = await engine.records.require(sessionId);
  await authorizeSessionDirectory(engine, head);
  if ((await detectCli(engine)).kind !== "ready") throw new Error("WORKBENCH_RESTORE_CLI_UNAVAILABLE");
  if (engine.opening.has(sessionId) || engine.active.has(sessionId)) throw sessionRunning();
  return (await update(engine, head, { state: "restored", message: "会话状态已安全恢复" })).snapshot();
}
