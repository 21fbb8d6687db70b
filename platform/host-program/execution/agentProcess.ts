import { spawn, type ChildProcess } from "node:child_process";
import { setTimeout as delay } from "node:timers/promises";
import { AGENTIC_ENVIRONMENT_KEYS } from "@corvane/client-sdk/agentRuntime/agenticEnvironment.ts";
import { WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { Connection, type Peer } from "../../agent-runtime/protocol/connection.ts";

const EXIT_GRACE_MS = 1200;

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

/** An agent runtime for one execution, so that a crash takes no other with it. */
export class AgentProcess {
  readonly #child: ChildProcess;
  readonly #connection: Connection;
  readonly #exit = new AbortController();
  readonly #exited: Promise<void>;

  constructor({ node, entry }: AgentRuntimeProgram, cwd: string, peer: Peer) {
    const child = spawn(node, [entry, "acp", "--cwd", cwd], {
      cwd,
      env: agentEnvironment(),
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
    });
    child.stdin.on("error", () => {});
    this.#child = child;
    this.#connection = new Connection(child.stdout, child.stdin, peer);
    this.#exited = new Promise((resolve) => child.once("exit", resolve).on("error", resolve)).then(() =>
      this.#exit.abort(new AgentExited()),
    );
  }

  /** Fails with `AgentExited` if the process ends first. */
  async request(method: string, params: ValueRecord): Promise<ValueRecord> {
    const result = await this.#connection.request(method, params, this.#exit.signal);
    return isRecord(result) ? result : {};
  }

  /** At the end of its input the runtime stops its turn and its commands, and saves its session. */
  async close(): Promise<void> {
    this.#child.stdin?.end();
    await Promise.race([this.#exited, delay(EXIT_GRACE_MS, undefined, { ref: false })]);
    this.#child.kill("SIGKILL");
    await this.#exited;
  }
}
