import { setTimeout as delay } from "node:timers/promises";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { Role } from "../delegation/assignment.ts";
import type { KeptServers } from "../mcp/keptServers.ts";
import type { McpServers } from "../mcp/servers.ts";
import type { Connection } from "../protocol/connection.ts";
import { circumstancesOf } from "../texts/circumstances.ts";
import type { WebPage } from "../tools/web/readPage.ts";
import type { PartlyRead, ShownPart } from "../tools/files/readParts.ts";
import type { HostSkill } from "../tools/skills/hostSkills.ts";
import type { RunningCommands } from "../tools/commands/runningCommand.ts";
import { Conversation } from "./conversation.ts";
import { gatherFolders, hasLargeFolder } from "./attachedFolders.ts";
import { outputFolderOf, type FoundPassages, type SessionLog } from "./log.ts";
import { taskOf, type ApprovalPolicy, type GoalControl, type Prompt } from "./prompt.ts";
import type { Settings } from "./settings.ts";
import { Turn, type RunTurn, type TurnEnd, type TurnStopped } from "./turn.ts";

/** The client waits 3 s for the end of a cancelled turn, and 1 s for a session to close. */
const CANCEL_GRACE_MS = 1_500;
const CLOSE_GRACE_MS = 700;

/** A sub-agent has its own skills, not the user's, and doesn't control this application's window. */
const SUBAGENT_CAPABILITIES = [
  "chatFiles",
  "knowledgeTools",
  "mediaTools",
  "digitalEmployeeContext",
  "digitalEmployeeControl",
  "employeeReplyEvaluation",
  "employeeScreenshot",
  "workMessageControl",
];

/** A graph's node works for the user, with their skills, but doesn't control the screen. */
const NODE_CAPABILITIES = [
  "chatFiles",
  "knowledgeTools",
  "mediaTools",
  "personalSkillLibrary",
  "workspaceSkillLibrary",
];

export type SessionChannel = Pick<Connection, "notify" | "request">;
type SessionMemory = Pick<SessionLog, "write" | "flush" | "search" | "close">;

/** What the user has decided holds for a conversation's sub-agents too. */
export interface Consent {
  approval: ApprovalPolicy;
  /** What the user refused without wanting to be asked again. */
  readonly lastingRefusals: Set<string>;
  /** That this answer has generated without a question. */
  unaskedImages: number;
  /** What an order allows besides the steps that were asked about, until its user writes again: see `Reach`. */
  readonly allowed: Set<string>;
}

export interface SessionParts {
  readonly id: string;
  readonly cwd: string;
  readonly settings: Settings;
  readonly mcpServers?: readonly McpServerRuntimeConfig[];
  readonly keptServers: KeptServers;
  readonly commands: RunningCommands;
  /** From before the conversation was closed. */
  readonly consent?: Consent | undefined;
  readonly clientCapabilities: ValueRecord;
  readonly connection: SessionChannel;
  readonly log: SessionMemory;
  readonly role?: Role;
  readonly parent?: Session;
  readonly conversation: Conversation;
  readonly runTurn: RunTurn;
}

/** One conversation about one folder. It works on one prompt at a time. */
export class Session {
  readonly id: string;
  readonly cwd: string;
  readonly settings: Settings;
  readonly mcpServers: readonly McpServerRuntimeConfig[];
  /** The connections to them, from the first turn on. */
  mcp: McpServers | undefined;
  readonly conversation: Conversation;
  /** Where tools put what is too long for the conversation. */
  readonly outputFolder: string;
  /** Of a sub-agent. */
  readonly role: Role | undefined;
  /** Of a sub-agent or a graph's node. */
  readonly parent: Session | undefined;
  /** Files whose content the agent knows, with the version that it knows. */
  readonly knownFiles = new Map<string, string>();
  /** What has been read of the others. */
  readonly partlyReadFiles = new Map<string, PartlyRead>();
  /** The calls by which it knows both. */
  shownParts: ShownPart[] = [];
  /** What is no text, such as a picture, with the version that the agent has looked at: a copy may replace it. */
  readonly seenFiles = new Map<string, string>();
  /** The instructions of the user's automations as the agent knows them, by the automations' ids. */
  readonly knownRunbooks = new Map<string, string>();
  /** Of the user's and the workspace's libraries, as they were last read. */
  readonly skills = new Map<HostSkill["layer"], readonly HostSkill[]>();
  /** Web addresses for which the agent was told to search. */
  readonly doubtedAddresses = new Set<string>();
  /** The web pages that the running answer has asked for, by their addresses, whoever of those at work has. */
  readonly visits: Map<string, Promise<WebPage>>;
  /** The questions about several pages that the running answer has asked, by each of their addresses. */
  readonly pageQuestions: Map<string, Promise<unknown>>;
  /** What the model's refusals have shown, against its settings. */
  readonly modelLimits: { contextTokens?: number; isBlind?: boolean } = {};
  readonly consent: Consent;
  /** Of all conversations. */
  readonly commands: RunningCommands;
  readonly #keptServers: KeptServers;
  readonly #clientCapabilities: ValueRecord;
  readonly #connection: SessionChannel;
  readonly #log: SessionMemory;
  readonly #runTurn: RunTurn;
  #turn: Turn | undefined;
  #settled: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor(parts: SessionParts) {
    this.id = parts.id;
    this.cwd = parts.cwd;
    this.settings = parts.settings;
    this.mcpServers = parts.mcpServers ?? [];
    this.conversation = parts.conversation;
    this.outputFolder = outputFolderOf(parts.settings.home, parts.cwd, parts.id);
    this.#clientCapabilities = parts.clientCapabilities;
    this.#connection = parts.connection;
    this.#log = parts.log;
    this.#runTurn = parts.runTurn;
    this.role = parts.role;
    this.parent = parts.parent;
    this.visits = parts.parent?.visits ?? new Map();
    this.pageQuestions = parts.parent?.pageQuestions ?? new Map();
    this.#keptServers = parts.keptServers;
    this.commands = parts.commands;
    this.consent = parts.parent?.consent ??
      parts.consent ?? {
        approval: "on-request",
        lastingRefusals: new Set(),
        unaskedImages: 0,
        allowed: new Set(),
      };
  }

  /** Another answer may read pages again, and ask for those that were refused. */
  forgetPages(): void {
    if (this.parent) return;
    this.visits.clear();
    this.pageQuestions.clear();
  }

  get approval(): ApprovalPolicy {
    return this.consent.approval;
  }

  /** Another policy is a new decision, which ends the lasting refusals and what the order allows. */
  set approval(policy: ApprovalPolicy) {
    if (policy !== this.consent.approval) {
      this.consent.lastingRefusals.clear();
      this.consent.allowed.clear();
    }
    this.consent.approval = policy;
  }

  get lastingRefusals(): Set<string> {
    return this.consent.lastingRefusals;
  }

  /** A sub-agent in the same folder. It keeps a conversation of its own inside this session's log. */
  spawn(
    role: Role,
    settings: Settings,
    mcpServers: readonly McpServerRuntimeConfig[],
    connection: SessionChannel,
  ): Session {
    const agentId = role.delegate.id;
    return this.#createChild(
      {
        role,
        settings,
        mcpServers: [
          ...this.mcpServers.filter(({ name }) => name === "corvane-cloud-sandbox"),
          ...mcpServers,
        ],
        connection,
        conversation: this.conversation.withDelegate(agentId),
      },
      SUBAGENT_CAPABILITIES,
      (type, data) => this.#log.write("delegate.event", { agentId, type, data }),
    );
  }

  /** This session's agent once more, for one node of a graph. Nothing but its result is remembered. */
  spawnNode(nodeId: string, connection: SessionChannel): Session {
    const { settings, mcpServers } = this;
    return this.#createChild(
      { settings, mcpServers, connection, conversation: new Conversation(this.conversation.addresses) },
      NODE_CAPABILITIES,
      (type, data) => this.#log.write("graph.event", { nodeId, type, data }),
    );
  }

  #createChild(
    parts: Pick<SessionParts, "role" | "settings" | "mcpServers" | "connection" | "conversation">,
    capabilities: readonly string[],
    write: SessionMemory["write"],
  ): Session {
    for (const [uri, file] of this.conversation.attachments) parts.conversation.attachments.set(uri, file);
    const inherited = capabilities.map((name) => [name, this.#clientCapabilities[name]]);
    return new Session({
      ...parts,
      id: this.id,
      cwd: this.cwd,
      keptServers: this.#keptServers,
      commands: this.commands,
      parent: this,
      clientCapabilities: { ...Object.fromEntries(inherited), modelCallUsage: { version: 1 } },
      runTurn: this.#runTurn,
      log: {
        write,
        flush: () => this.#log.flush(),
        search: () => Promise.reject(new Error("A sub-agent may not read its parent's log.")),
        close: () => this.#log.flush(),
      },
    });
  }

  /** The conversation with the user. */
  get root(): Session {
    return this.parent?.root ?? this;
  }

  /** Charges a model call to the conversation's open goal. */
  countTokens(tokens: number): void {
    if (this.parent) this.parent.countTokens(tokens);
    else if (this.conversation.goal) this.record("goal.spent", { tokens });
  }

  /** Whether the host announced this capability for the session, in at least this version. */
  hasCapability(name: string, version = 1): boolean {
    const capability = this.#clientCapabilities[name];
    return isRecord(capability) && typeof capability.version === "number" && capability.version >= version;
  }

  /** Remembers what happened, now and for the day when this conversation is loaded again. */
  record(type: string, data: object): void {
    this.#log.write(type, data);
    this.#apply(type, data);
  }

  /** Remembers what a model was told besides the messages. Nobody loads the conversation of a graph's node again. */
  recordContext(type: string, data: object): void {
    if (this.parent && !this.role) this.#apply(type, data);
    else this.record(type, data);
  }

  #apply(type: string, data: object): void {
    this.conversation.apply({ type, data: data as ValueRecord, at: new Date().toISOString() });
  }

  /** Await this before any side effect, so that a crash cannot hide what was started. */
  remembered(): Promise<void> {
    return this.#log.flush();
  }

  searchLog(query: string, limit: number, signal: AbortSignal): Promise<FoundPassages> {
    return this.#log.search(query, { limit, signal, forgotten: this.conversation.forgotten });
  }

  update(update: object): void {
    if (!this.#closed) this.#connection.notify("session/update", { sessionId: this.id, update });
  }

  request(method: string, params: ValueRecord, signal: AbortSignal): Promise<unknown> {
    return this.#connection.request(method, { sessionId: this.id, ...params }, signal);
  }

  async prompt(prompt: Prompt): Promise<TurnEnd | { steeringDeferred: true; stopReason: "end_turn" }> {
    if (prompt.steers) return this.steer(await gatherFolders(prompt, this), undefined);
    if (prompt.control) return this.#control(prompt, prompt.control);
    if (this.#turn) throw new Error("AGENTIC_SESSION_BUSY");
    this.approval = prompt.approval ?? this.approval;
    if (!this.parent) {
      this.consent.unaskedImages = 0;
      this.consent.allowed.clear();
    }
    const turn = new Turn(this, prompt);
    this.#turn = turn;
    const running = this.#work(turn);
    this.#settled = running.catch(() => undefined);
    return running;
  }

  async #work(turn: Turn): Promise<TurnEnd> {
    // Anything else begins at once.
    const prompt = hasLargeFolder(turn.prompt) ? await gatherFolders(turn.prompt, this) : turn.prompt;
    const { forgotten, unread } = this.conversation;
    const before = forgotten.length;
    // The runtime was killed before its model could read them.
    for (const message of unread) this.record("turn.steered", message);
    this.record("turn.started", {
      ...taskOf(this.#withCircumstances(prompt, turn), this),
      mode: prompt.mode,
    });
    if (forgotten.length > before) this.#forgetFiles();
    let end: TurnEnd | undefined;
    try {
      end = await Promise.race([this.#runTurn(turn), this.#stopped(turn)]);
      return end;
    } catch (failure) {
      if (!turn.signal.aborted) throw failure;
      const { goalDisposition } = turn.signal.reason as TurnStopped;
      end = { stopReason: "cancelled", goalDisposition };
      return end;
    } finally {
      turn.takeSteering();
      turn.end();
      await Promise.race([turn.cleanUp(), delay(CLOSE_GRACE_MS)]);
      this.#turn = undefined;
      this.record("turn.finished", {
        stopReason: end?.recoveryDisposition ?? end?.stopReason ?? "error",
        isAsking: end?.awaitingUserInput,
      });
      await this.#log.flush();
    }
  }

  /** In the background, where the instructions are the same for all who ask. */
  #withCircumstances(prompt: Prompt, { locale }: Turn): Prompt {
    if (!this.settings.isBackground) return prompt;
    const told = Object.values(circumstancesOf(this, prompt, locale)).filter(Boolean);
    return { ...prompt, text: withBackground(told.join("\n\n"), prompt.text) };
  }

  /** The conversation may have let go of what it has read. */
  #forgetFiles(): void {
    for (const known of [this.knownFiles, this.partlyReadFiles, this.seenFiles, this.knownRunbooks])
      known.clear();
    this.shownParts = [];
  }

  /** A tool that doesn't let go must not hold up the end of a stopped turn. */
  async #stopped({ signal }: Turn): Promise<never> {
    await new Promise<void>((resolve) => signal.addEventListener("abort", () => resolve(), { once: true }));
    await delay(CANCEL_GRACE_MS);
    throw signal.reason;
  }

  /** Returns immediately with the goal's new state. */
  #control(prompt: Prompt, control: GoalControl): TurnEnd {
    const idle = this.conversation.goal ? "paused" : "none";
    if (control.action === "pause") {
      this.#turn?.stop("paused");
      return { stopReason: "end_turn", goalDisposition: idle };
    }
    this.record("goal.edited", { objective: control.objective });
    const { objective } = control;
    const goesOn = this.#turn?.steer({ ...prompt, text: objective, displayText: undefined });
    return { stopReason: "end_turn", goalDisposition: goesOn ? "continuing" : idle };
  }

  /** Takes a message into the running turn. One that comes after its end is left to the client. */
  steer(prompt: Prompt, turnId: string | undefined): TurnEnd & { steeringDeferred?: true } {
    const turn = this.#turn;
    const meant = turnId === undefined || turnId === turn?.prompt.turnId;
    if (!turn || !meant || !turn.steer(prompt)) return { stopReason: "end_turn", steeringDeferred: true };
    this.consent.allowed.clear();
    return {
      stopReason: "end_turn",
      goalDisposition: turn.prompt.mode === "GOAL" ? "continuing" : undefined,
    };
  }

  cancel(): void {
    this.#turn?.stop();
  }

  /** A graph's nodes work side by side, and each only once. */
  get #serversKey(): string | undefined {
    if (this.parent && !this.role) return undefined;
    return `${this.id} ${this.role?.delegate.id ?? ""}`;
  }

  /** The servers that the conversation had before it was closed. */
  takeKeptServers(): McpServers | undefined {
    const key = this.#serversKey;
    return key === undefined ? undefined : this.#keptServers.take(key);
  }

  /** Ends connectors and what was to run on, after the turn that may still need them. */
  async endServers(): Promise<void> {
    await this.#settled;
    if (this.#turn || this.#closed) return;
    const servers = this.mcp;
    this.mcp = undefined;
    await Promise.all([
      servers?.close(),
      this.#keptServers.end(this.id),
      this.commands.endOf((id) => id === this.id),
    ]);
  }

  /** The connectors stay for the conversation's next session, unless the program ends. */
  async close(keepsServers = true): Promise<void> {
    if (this.#closed) return;
    this.cancel();
    await Promise.race([this.#settled, delay(CLOSE_GRACE_MS)]);
    this.#closed = true;
    const key = keepsServers ? this.#serversKey : undefined;
    if (this.mcp && key !== undefined) this.#keptServers.keep(key, this.mcp);
    else await this.mcp?.close();
    await this.#log.close();
  }
}
