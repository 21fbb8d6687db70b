import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { onTestFinished } from "vitest";
import { parseSessionUpdate, type ToolCalls } from "../../../src/host/acp/updates/sessionUpdate.ts";
import { Connection, type RequestFailure } from "../protocol/connection.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { extensionOf } from "../sessions/prompt.ts";
import type { Script } from "../scripted/script.ts";

export const MAIN = path.join(import.meta.dirname, "../main.ts");

export async function temporaryFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), "corvane-runtime-")));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

export interface Options {
  readonly script?: Script;
  readonly environment?: NodeJS.ProcessEnv;
  /** Handles the runtime's own requests. */
  readonly answer?: (method: string, params: ValueRecord) => unknown;
}

/** The program as the client starts it, with a client at its other end. */
export class Runtime {
  readonly child: ChildProcess;
  readonly updates: ValueRecord[] = [];
  readonly requests: { readonly method: string; readonly params: ValueRecord }[] = [];
  /** What the runtime has written to its error output. */
  stderr = "";
  readonly #connection: Connection;
  readonly #waiters = new Set<() => void>();
  readonly #toolCalls: ToolCalls = new Map();
  readonly #mergedCalls = new Map<string, AcpToolCall>();
  #malformed: unknown;

  constructor(child: ChildProcess, answer: Options["answer"]) {
    this.child = child;
    if (!child.stdout || !child.stdin) throw new Error("The runtime has no output");
    child.stderr?.on("data", (chunk) => (this.stderr += chunk));
    // Tests kill it while an answer is on its way.
    child.stdin.on("error", () => {});
    this.#connection = new Connection(child.stdout, child.stdin, {
      request: async (method, params) => {
        this.requests.push({ method, params });
        this.#notifyWaiters();
        if (!answer) throw new Error("CLIENT_METHOD_UNKNOWN");
        return answer(method, params);
      },
      notify: (method, params) => {
        if (method !== "session/update") return;
        this.updates.push(params.update as ValueRecord);
        this.#check(params.update as ValueRecord);
        this.#notifyWaiters();
      },
    });
  }

  /** The client must be able to parse every update without losing any of its content. */
  #check(update: ValueRecord): void {
    try {
      const event = parseSessionUpdate(update, this.#toolCalls, new Map());
      if (event && "toolCall" in event) this.#mergedCalls.set(event.toolCall.id, event.toolCall);
      const { resourceDelta } = extensionOf(update);
      if (resourceDelta && !(event && "resourceDelta" in event))
        throw new Error("The resources are unreadable");
    } catch (failure) {
      this.#malformed ??= new Error(JSON.stringify(update), { cause: failure });
    }
  }

  #notifyWaiters(): void {
    for (const listen of this.#waiters) listen();
  }

  async call<Result = ValueRecord>(method: string, params: ValueRecord = {}): Promise<Result> {
    const result = await this.#connection
      .request(method, params, new AbortController().signal)
      .catch((failure: RequestFailure) => {
        throw new Error(failure.details ?? failure.message, { cause: failure });
      });
    if (this.#malformed) throw this.#malformed;
    return result as Result;
  }

  notify(method: string, params: object): void {
    this.#connection.notify(method, params);
  }

  async open(cwd: string, environment: ValueRecord, mcpServers: readonly object[] = []): Promise<string> {
    const _meta = { corvane: { runtimeEnvironment: environment } };
    const { sessionId } = await this.call("session/new", { cwd, mcpServers, _meta });
    return String(sessionId);
  }

  prompt(sessionId: string, text: string, corvane: ValueRecord = {}): Promise<ValueRecord> {
    const { displayPrompt: userText = text } = corvane;
    const _meta = { corvane: { userText, ...corvane } };
    return this.call("session/prompt", { sessionId, prompt: [{ type: "text", text }], _meta });
  }

  /** Waits until what has arrived passes the test. */
  async until(test: () => boolean): Promise<void> {
    while (!test()) {
      await new Promise<void>((resolve) => {
        const listen = () => {
          this.#waiters.delete(listen);
          resolve();
        };
        this.#waiters.add(listen);
      });
    }
  }

  /** The tool calls as the client has merged them, in order. */
  get toolCalls() {
    return [...this.#mergedCalls.values()];
  }

  /** The values of one product extension, in the order of their updates. */
  extensions(name: string): unknown[] {
    return this.updates.flatMap((update) => extensionOf(update)[name] ?? []);
  }

  /** All text of one kind of message, as it has arrived. */
  said(kind = "agent_message_chunk"): string {
    return this.updates
      .filter(({ sessionUpdate }) => sessionUpdate === kind)
      .map(({ content }) => String((content as ValueRecord).text))
      .join("");
  }
}

const SLEEP = `process.on("SIGUSR2", () => {
  const { now } = Date;
  Date.now = () => now() + 10 * 3_600_000;
  console.error("Woke up");
})`;

/** For a program that `sleepOvernight` is to meet. */
export const sleepEnvironment = {
  NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(SLEEP)}`,
};

/** As when the lid is closed for ten hours: the clock has gone on, and timers haven't. */
export async function sleepOvernight({ child }: Runtime): Promise<void> {
  const woken = once(child.stderr ?? child, "data");
  child.kill("SIGUSR2");
  await woken;
}

export async function startRuntime({ script, environment, answer }: Options = {}): Promise<Runtime> {
  const folder = await temporaryFolder();
  const scriptFile = path.join(folder, "script.json");
  if (script) await writeFile(scriptFile, JSON.stringify(script));
  const child = spawn(
    process.execPath,
    [MAIN, "acp", "--cwd", folder, ...(script ? ["--script", scriptFile] : [])],
    { cwd: folder, env: { ...process.env, ...environment }, detached: true },
  );
  const ended = once(child, "close");
  onTestFinished(async () => {
    child.kill("SIGKILL");
    await ended;
  });
  return new Runtime(child, answer);
}
