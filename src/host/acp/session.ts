import type {
  AgentSessionHandle,
  PromptOptions,
  PromptTurnResult,
} from "../../main/agentRuntime/agentSession.ts";
import type { AgentExecutionHost } from "../../main/agentRuntime/executionHost.ts";
import type { SessionUpdate } from "../../main/agentRuntime/sessionUpdate.ts";
import type { AvailableCommand, RuntimeCapabilities } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchApprovalPolicy } from "@corvane/client-sdk/workbench/sessions.ts";
import { setApprovalPolicy } from "./reverseRequests/approvalPolicy.ts";
import { connect } from "./connection/connect.ts";
import { initializeAgent, keptCommands, listCommands, openSession } from "./connection/handshake.ts";
import { resolvePermission } from "./reverseRequests/permissions.ts";
import {
  boundSessionId,
  createAcpSession,
  prepareTurn,
  type AcpSession,
  type AcpSessionOptions,
} from "./state.ts";
import { abort, close, fail } from "./connection/termination.ts";
import type { AcpTransport } from "./connection/transport.ts";
import { cancel } from "./turns/cancel.ts";
import { prompt } from "./turns/prompt.ts";
import { setTodayHomeTurnToken } from "./turns/todayHomeTurns.ts";

/**
 * The client's end of one session of the agent runtime: from the first word over its turns to the end of
 * its connection. It works for the owner in whose context it was made.
 */
export class AcpStdioSession implements AgentSessionHandle {
  readonly #session: AcpSession;

  constructor(
    child: AcpTransport,
    onEnded: () => unknown,
    agentExecutionHost: AgentExecutionHost | undefined,
    options: AcpSessionOptions,
  ) {
    const session = createAcpSession({
      child,
      onEnded,
      agentExecutionHost,
      options,
      fail: (failure) => fail(session, failure),
    });
    this.#session = session;
    connect(session);
  }

  get sessionId(): string {
    return boundSessionId(this.#session);
  }

  get events(): AsyncIterable<SessionUpdate> {
    return this.#session.updates;
  }

  get availableCommands(): readonly AvailableCommand[] {
    return this.#session.commands;
  }

  get runtimeCapabilities(): RuntimeCapabilities {
    return this.#session.capabilities;
  }

  get supportsAssistantConversation(): boolean {
    return this.#session.supportsAssistantConversation;
  }

  get holdsPausedRuns(): boolean {
    return this.#session.agentRunContinuations.size > 0;
  }

  /** Opens a session in this directory, or goes on with the one that is named. */
  initialize(
    cwd: string,
    loadSessionId?: string,
    mcpServers: readonly object[] = [],
    runtimeEnvironment?: Readonly<Record<string, string>>,
  ): Promise<void> {
    return openSession(this.#session, { cwd, loadSessionId, mcpServers, runtimeEnvironment });
  }

  /** Only queries the agent's capabilities. */
  async initializeCapabilities(): Promise<void> {
    await initializeAgent(this.#session);
  }

  listCommands(cwd: string): Promise<readonly AvailableCommand[]> {
    return listCommands(this.#session, cwd);
  }

  keptCommands(sessionId: string, stop?: string): Promise<readonly string[]> {
    return keptCommands(this.#session, sessionId, stop);
  }

  async isAsSet(): Promise<boolean> {
    return (await this.#session.options.isAsSet?.()) ?? true;
  }

  prepareTurn(): Promise<void> {
    return prepareTurn(this.#session);
  }

  prompt(text: string, options: PromptOptions): Promise<PromptTurnResult> {
    return prompt(this.#session, { ...options, text });
  }

  async cancel(reason?: DOMException): Promise<void> {
    cancel(this.#session, reason);
  }

  resolvePermission(requestId: string, optionId: string): Promise<void> {
    return resolvePermission(this.#session, requestId, optionId);
  }

  setApprovalPolicy(policy: WorkbenchApprovalPolicy): Promise<void> {
    return setApprovalPolicy(this.#session, policy);
  }

  setTodayHomeTurnToken(token: string | undefined): boolean {
    return setTodayHomeTurnToken(this.#session, token);
  }

  close(): Promise<void> {
    return close(this.#session);
  }

  /** Ends the connection by force; over the shared runtime everybody else's too. */
  abort(): Promise<void> {
    return abort(this.#session);
  }
}
