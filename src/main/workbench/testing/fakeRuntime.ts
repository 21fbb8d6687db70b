/*
 * Plays the agent runtime for tests, which decide when a turn ends and what the agent tells. Every
 * agent that is opened puts its prompts into one shared channel; the test takes them from there
 * and settles each with end() or fail(). Updates go the other way, from emit() through the events
 * channel of the agent. Calls that need no answer from the test are recorded in arrays and sets
 * that it can inspect.
 */
import { EventEmitter, on } from "node:events";
import type { AgenticCliPort, AgenticOpenRequest } from "../../agentRuntime/agenticCli.ts";
import type { AgentSessionHandle, PromptOptions, PromptTurnResult } from "../../agentRuntime/agentSession.ts";
import type { SessionUpdate } from "../../agentRuntime/sessionUpdate.ts";

/** Values in the order of their arrival, for one reader. */
export class Channel<Value> {
  readonly #emitter = new EventEmitter();
  /**
   * Listening starts with the construction, so values pushed before anybody reads are kept for the
   * first next().
   */
  readonly #values = on(this.#emitter, "value", { close: ["close"] });

  push(value: Value): void {
    this.#emitter.emit("value", value);
  }

  close(): void {
    this.#emitter.emit("close");
  }

  /**
   * This waits until a value arrives. Once the channel has ended there is no value to unpack, and
   * the promise rejects.
   */
  async next(): Promise<Value> {
    return ((await this.#values.next()).value as [Value])[0];
  }

  /**
   * Shares its iterator with next(). Leaving the loop early ends that iterator, so the channel
   * can't be read again afterwards.
   */
  async *[Symbol.asyncIterator](): AsyncIterator<Value> {
    for await (const [value] of this.#values) yield value as Value;
  }
}

/** A prompt that the test resolves manually. */
export interface FakePrompt {
  readonly agent: FakeAgentSession;
  readonly text: string;
  readonly options: PromptOptions;
  end(result?: Partial<PromptTurnResult>): void;
  fail(error: Error): void;
}

export class FakeAgentSession implements AgentSessionHandle {
  readonly sessionId: string;
  readonly request: AgenticOpenRequest;
  readonly events = new Channel<SessionUpdate>();
  readonly availableCommands = [];
  readonly runtimeCapabilities = { supportedRunModes: ["DEFAULT", "PLAN", "GOAL"] } as const;
  readonly supportsAssistantConversation = true;
  /** The permission decisions and approval policies that arrived. */
  readonly received: string[] = [];
  /** What a hung runtime does not react to. */
  readonly ignores = new Set<"cancel" | "close">();
  isClosed = false;
  readonly #prompts: Channel<FakePrompt>;
  readonly #open: FakePrompt[] = [];
  /**
   * How many updates were emitted so far, for updatesThrough in the result of a turn.
   */
  #updates = 0;

  constructor(sessionId: string, request: AgenticOpenRequest, prompts: Channel<FakePrompt>) {
    this.sessionId = sessionId;
    this.request = request;
    this.#prompts = prompts;
  }

  emit(...updates: SessionUpdate[]): void {
    this.#updates += updates.length;
    for (const update of updates) this.events.push(update);
  }

  prompt(text: string, options: PromptOptions): Promise<PromptTurnResult> {
    const { promise, resolve, reject: fail } = Promise.withResolvers<PromptTurnResult>();
    // The count is taken when end() is called and not when the prompt arrives: two updates emitted
    // in between give updatesThrough 2 in the first turn. The given result is spread last, so a
    // test can override each member.
    const end: FakePrompt["end"] = (result) =>
      resolve({ stopReason: "end_turn", updatesThrough: this.#updates, ...result });
    const prompt = { agent: this, text, options, end, fail };
    // Kept for cancel(). Prompts that the test has settled stay in the list, which does no harm,
    // as a second resolve has no effect.
    this.#open.push(prompt);
    this.#prompts.push(prompt);
    return promise;
  }

  async cancel(): Promise<void> {
    // The promise never settles, so a caller gets on only with a time limit of its own.
    if (this.ignores.has("cancel")) return new Promise(() => undefined);
    // splice(0) empties the list while handing it over, so a second cancel() finds only newer
    // prompts.
    for (const prompt of this.#open.splice(0)) prompt.end({ stopReason: "cancelled" });
  }

  async close(): Promise<void> {
    // A hung agent leaves isClosed false and its events open. Even a close that works doesn't
    // settle open prompts.
    if (this.ignores.has("close")) return new Promise(() => undefined);
    this.isClosed = true;
    this.events.close();
  }

  /**
   * An answer is recorded as "p1:yes", a policy just by its name, both in the one list, so that
   * their order shows.
   */
  async resolvePermission(requestId: string, optionId: string): Promise<void> {
    this.received.push(`${requestId}:${optionId}`);
  }

  async setApprovalPolicy(policy: string): Promise<void> {
    this.received.push(policy);
  }

  isAsSet = async (): Promise<boolean> => true;
  prepareTurn = async (): Promise<void> => undefined;
  setTodayHomeTurnToken = (): boolean => false;
}

export function createFakeRuntime() {
  const prompts = new Channel<FakePrompt>();
  const agents: FakeAgentSession[] = [];
  const removedContexts: string[] = [];
  const keptCommands = new Set<string>();
  const endedWork: string[] = [];
  const cli: AgenticCliPort = {
    detect: async () => ({ kind: "ready", executable: "/agent", version: "1.0.0", trust: "bundled" }),
    // A resumed session keeps its id. New ones are numbered by all agents opened so far, so the
    // first new one after a resumed one is "agent-2".
    async open(request) {
      const agent = new FakeAgentSession(
        request.loadSessionId ?? `agent-${agents.length + 1}`,
        request,
        prompts,
      );
      agents.push(agent);
      return agent;
    },
    restoreSessionContext: async ({ agenticSessionId = "rebuilt" }) => agenticSessionId,
    removeSessionContext: async ({ id }) => void removedContexts.push(id),
    commands: async () => [],
    // The command is removed before the list is copied, so the answer holds what is left.
    async keptCommands({ stop }) {
      keptCommands.delete(stop ?? "");
      return [...keptCommands];
    },
    endKeptWork: (agenticSessionId) => void endedWork.push(agenticSessionId),
    capabilities: async () => ({ supportedRunModes: ["DEFAULT"] }),
    listPersonalSkillCommands: async () => [],
    openModelSetup: async () => undefined,
  };
  // These are the live collections, not copies: a test sees later calls in them and can fill
  // keptCommands itself.
  return { cli, prompts, agents, removedContexts, keptCommands, endedWork };
}
