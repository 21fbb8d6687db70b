import type { PromptTurnResult } from "../../../main/agentRuntime/agentSession.ts";
import { prepareTurn, type AcpSession } from "../state.ts";
import { rememberSessionAuthorizedAttachments } from "./attachments.ts";
import { alignPromptParticipants } from "./coordinationDelegates.ts";
import type { PromptCall } from "./promptMessages.ts";
import { controlGoal, steer } from "./runningTurn.ts";
import { runTurn } from "./turn.ts";

/** Begins a turn, or puts the message into the one that runs: it steers the agent or controls its goal. */
export async function prompt(session: AcpSession, given: PromptCall): Promise<PromptTurnResult> {
  const { delegates = [], participants = [], attachments = [], approval = "on-request", delivery } = given;
  const { cancellations } = session;
  const call = { ...given, participants: alignPromptParticipants(delegates, participants) };
  if (!session.turn && delivery !== "steer") session.approvalPolicy = approval;
  await prepareTurn(session);
  const authorized = rememberSessionAuthorizedAttachments(session, attachments);
  if (delivery === "steer") return steer(session, call, authorized);
  if (session.turn) return controlGoal(session, session.turn, call, authorized);
  return runTurn(session, call, authorized, () => session.cancellations > cancellations);
}
