import { EventEmitter, on } from "node:events";
import { createInterface } from "node:readline";
import { PassThrough } from "node:stream";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { onTestFinished, vi } from "vitest";
import type { PromptOptions, PromptTurnResult } from "../../../main/agentRuntime/agentSession.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { AcpStdioSession } from "../session.ts";

export const options = { applicationVersion: "1.2.3", platform: "darwin" } as const;

/** What the agent says of itself, with these extensions. */
export const agentCapabilities = (corvane: object = {}, loadSession = true) => ({
  protocolVersion: 1,
  agentCapabilities: { loadSession, sessionCapabilities: { close: {} }, _meta: { corvane } },
});

/** The other end of a session over a channel of the shared runtime: it says what the test has it say. */
export class FakeAgent extends EventEmitter {
  readonly corvaneSharedRuntime = true;
  exitCode: number | null = null;
  signalCode: NodeJS.Signals | null = null;
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly corvaneCloseChannel = vi.fn(() => this.end(0));
  readonly corvaneTerminateRuntime = vi.fn(() => this.end(1));
  readonly #heard = on(createInterface({ input: this.stdin }), "line");

  /** The next thing that the client says. */
  async hear(): Promise<ValueRecord> {
    const { value } = await this.#heard.next();
    return JSON.parse(String(value)) as ValueRecord;
  }

  write(text: string | Uint8Array): void {
    this.stdout.write(text);
  }

  say(message: object): void {
    this.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }

  /** Receives a request, which must have this method, responds to it and returns its parameters. */
  async answer(method: string, result: unknown): Promise<ValueRecord> {
    const { id, method: heard, params } = await this.hear();
    if (heard !== method) throw new Error(`The client said ${String(heard)} instead of ${method}`);
    this.say({ id, result });
    return params as ValueRecord;
  }

  /** Sends a request to the client and returns its response. */
  async ask(method: string, params: object, id: unknown = "ask"): Promise<ValueRecord> {
    this.say({ id, method, params });
    return this.hear();
  }

  update(update: object, sessionId = "session-1"): void {
    this.say({ method: "session/update", params: { sessionId, update } });
  }

  tell(text: string): void {
    this.update({ sessionUpdate: "agent_message_chunk", content: { type: "text", text } });
  }

  end(code: number | null, signal: NodeJS.Signals | null = null): void {
    this.exitCode = code;
    this.signalCode = signal;
    this.stdout.end();
    this.emit("close", code);
  }
}

/** Its prompts are the user's own words, unless the test says otherwise. */
export class TestSession extends AcpStdioSession {
  override prompt(text: string, options?: Partial<PromptOptions>): Promise<PromptTurnResult> {
    return super.prompt(text, { turnContext: { userText: text }, ...options });
  }
}

/** A session that is open, with the agent at its other end. */
export async function openFakeSession(host?: Partial<AgentExecutionHost>, extensions?: object) {
  const agent = new FakeAgent();
  const ended = vi.fn();
  const executionHost = host && { workspaceId: "workspace", readers: "user" as const, cwd: "/work", ...host };
  const session = new TestSession(agent, ended, executionHost, options);
  const opening = session.initialize("/work");
  await agent.answer("initialize", agentCapabilities(extensions));
  await agent.answer("session/new", { sessionId: "session-1" });
  await opening;
  return { agent, session, ended };
}

/** So many of the session's next events. */
export async function take(session: AcpStdioSession, count: number): Promise<SessionUpdate[]> {
  const events: SessionUpdate[] = [];
  if (count === 0) return events;
  for await (const event of session.events) if (events.push(event) === count) break;
  return events;
}

/** Time passes when the test says so; what streams do goes on by itself. */
export function stopClock(): void {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
}
