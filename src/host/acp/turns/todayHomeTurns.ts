import type { PromptCall } from "./promptMessages.ts";
import type { AcpSession } from "../state.ts";

/** Lets the turn use the tools of the home page, and go on where one that asked the user stopped. */
export async function beginTodayHomeTurn(
  session: AcpSession,
  { text, turnContext, requesterContext }: PromptCall,
): Promise<void> {
  const prompt = turnContext.displayPrompt ?? text;
  const locale = requesterContext?.locale;
  const { agentExecutionHost: host, todayHomeTurnToken: token } = session;
  const tool = host?.todayHomeTool;
  if (!host?.owner || !tool?.setWorkbenchTurn) return;
  const { workspaceId, cwd, owner } = host;
  if (token === undefined) {
    session.todayHomeTurnToken = await tool.setWorkbenchTurn(workspaceId, prompt, cwd, owner.actorId, locale);
    session.ownsTodayHomeTurn = true;
  } else if (session.ownsTodayHomeTurn && tool.hasTurn(workspaceId, cwd, token)) {
    await tool.continueTurn(workspaceId, cwd, token, prompt, []);
  }
}

/** Gives back a turn that the session made for itself. */
export function endTodayHomeTurn(session: AcpSession): void {
  const { agentExecutionHost: host, todayHomeTurnToken: token } = session;
  if (!session.ownsTodayHomeTurn || token === undefined) return;
  host?.todayHomeTool?.clearTurn(host.workspaceId, token);
  session.todayHomeTurnToken = undefined;
  session.ownsTodayHomeTurn = false;
}

export function setTodayHomeTurnToken(session: AcpSession, token: string | undefined): boolean {
  const { agentExecutionHost: host } = session;
  if (token !== undefined && !host?.todayHomeTool?.hasTurn(host.workspaceId, host.cwd, token)) return false;
  if (token !== session.todayHomeTurnToken) endTodayHomeTurn(session);
  session.todayHomeTurnToken = token;
  session.ownsTodayHomeTurn = false;
  return true;
}
