import { spawn, type ChildProcess } from "node:child_process";
import { mkdirSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { AGENTIC_ENVIRONMENT_KEYS } from "@corvane/client-sdk/agentRuntime/agenticEnvironment.ts";
import { WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  Connection,
  METHOD_UNKNOWN,
  RequestFailure,
  type Peer,
} from "../../agent-runtime/protocol/connection.ts";
import { isKeltOffered } from "./kelt.ts";

const PROTOCOL_VERSION = 1;
const EXIT_GRACE_MS = 1200;
/** In a chat the next message follows soon, and a new process would take longer to start than to answer. */
const KEPT_FOR_MS = 5 * 60_000;

export interface AgentRuntimeProgram {
  readonly node: string;
  readonly entry: string;
}

export class AgentExited extends Error {
  constructor() {
    super("EXECUTION_AGENT_RUNTIME_EXITED");
  }
}

/** The agent's commands inherit this, so it holds nothing of the hand-off or the bridge. */
const agentEnvironment = (): NodeJS.ProcessEnv => ({
  ...Object.fromEntries(
    Object.entries(process.env).filter(
      ([name]) => AGENTIC_ENVIRONMENT_KEYS.includes(name) || name.startsWith("LC_"),
    ),
  ),
  [WORKER_VARIABLES.ownerPid]: String(process.pid),
  NO_COLOR: "1",
});

const nobody: Peer = {
  request: (method) => Promise.reject(new RequestFailure(METHOD_UNKNOWN, `Unknown method: ${method}`)),
  notify() {},
};

/** An agent runtime that serves one execution at a time, so that a crash takes no other with it. */
export class AgentProcess {
  /** Whose turn it is. */
  peer = nobody;
  readonly #child: ChildProcess;
  readonly #connection: Connection;
  readonly #exit = new AbortController();
  readonly #exited: Promise<void>;
  readonly #initialized: Promise<unknown>;

  constructor({ node, entry }: AgentRuntimeProgram, cwd: string) {
    const child = spawn(node, [entry, "acp", "--cwd", cwd], {
      cwd,
      env: agentEnvironment(),
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
    });
    child.stdin.on("error", () => {});
    this.#child = child;
    this.#connection = new Connection(child.stdout, child.stdin, {
      request: (method, params) => this.peer.request(method, params),
      notify: (method, params) => this.peer.notify(method, params),
    });
    this.#exited = new Promise((resolve) => child.once("exit", resolve).on("error", resolve)).then(() =>
      this.#exit.abort(new AgentExited()),
    );
    const keltTools = isKeltOffered() ? { version: 1 } : undefined;
    const clientCapabilities = { _meta: { corvane: { modelCallUsage: { version: 1 }, keltTools } } };
    const initialize = { protocolVersion: PROTOCOL_VERSION, clientCapabilities };
    this.#initialized = this.#connection.request("initialize", initialize, this.#exit.signal);
    this.#initialized.catch(() => undefined);
  }

  get hasExited(): boolean {
    return this.#exit.signal.aborted;
  }

  /** Fails with `AgentExited` if the process ends first. */
  async request(method: string, params: ValueRecord): Promise<ValueRecord> {
    await this.#initialized;
    const result = await this.#connection.request(method, params, this.#exit.signal);
    return isRecord(result) ? result : {};
  }

  notify(method: string, params: ValueRecord): void {
    this.#connection.notify(method, params);
  }

  /** At the end of its input the runtime stops its turn and its commands, and saves its session. */
  async close(): Promise<void> {
    this.#child.stdin?.end();
    await Promise.race([this.#exited, delay(EXIT_GRACE_MS, undefined, { ref: false })]);
    this.#child.kill("SIGKILL");
    await this.#exited;
  }
}

/** Keeps the process that became free last for a while. */
export class AgentProcesses {
  readonly #program: AgentRuntimeProgram;
  readonly #cwd: string;
  #kept: AgentProcess | undefined;
  #end: NodeJS.Timeout | undefined;

  constructor(program: AgentRuntimeProgram, cwd: string) {
    this.#program = program;
    this.#cwd = cwd;
  }

  /** An execution will soon take one. */
  prepare(): void {
    if (!this.#kept || this.#kept.hasExited) this.giveBack(this.#start());
  }

  take(): AgentProcess {
    const kept = this.#kept;
    this.#kept = undefined;
    clearTimeout(this.#end);
    return kept && !kept.hasExited ? kept : this.#start();
  }

  /** It must have no open session any more. */
  giveBack(agent: AgentProcess): void {
    agent.peer = nobody;
    void this.#kept?.close();
    this.#kept = agent;
    clearTimeout(this.#end);
    this.#end = setTimeout(() => {
      this.#kept = undefined;
      void agent.close();
    }, KEPT_FOR_MS).unref();
  }

  async close(): Promise<void> {
    clearTimeout(this.#end);
    await this.#kept?.close();
  }

  #start(): AgentProcess {
    mkdirSync(this.#cwd, { recursive: true, mode: 0o700 });
    return new AgentProcess(this.#program, this.#cwd);
  }
}
