/*
 * Builds ports for tests and lets the tests play the runtime's side. A port gets an application
 * that lives in a temporary folder; a detection from it serves as the authorization to open. Each
 * channel the port then opens leads to a fake agent, which goes to whoever asked for the next one
 * and answers the handshake.
 */
import { vi } from "vitest";
import type { ReadyAgenticCli } from "../../../../main/agentRuntime/agenticCli.ts";
import { agentCapabilities, FakeAgent } from "../../../acp/testing/fakeAgent.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import type { AgenticCliOptions } from "../cliOptions.ts";
import { VerifiedAgenticCliPort } from "../verifiedAgenticCliPort.ts";

export const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };

export async function createPort(
  options: Partial<AgenticCliOptions>,
  dependencies?: ConstructorParameters<typeof VerifiedAgenticCliPort>[1],
): Promise<VerifiedAgenticCliPort> {
  const folder = await temporaryFolder();
  const application = {
    version: "1.2.3",
    platform: process.platform,
    environment: { PATH: process.env.PATH, HOME: folder, SECRET: "the application's own" },
    home: folder,
    userData: folder,
  };
  // The options come last, so a test can replace the application or the node path as well.
  return new VerifiedAgenticCliPort({ application, nodePath: process.execPath, ...options }, dependencies);
}

export async function authorize(port: VerifiedAgenticCliPort): Promise<ReadyAgenticCli> {
  const detection = await port.detect();
  if (detection.kind !== "ready") throw new Error(detection.message);
  return detection;
}

/** A runtime host whose channels end at agents that the test plays. */
export function fakeRuntimeHost() {
  const waiting: ((agent: FakeAgent) => void)[] = [];
  return {
    start: vi.fn(() => Promise.resolve()),
    openChannel: vi.fn(async () => {
      const agent = new FakeAgent();
      // Waiters are served in the order in which they asked. A channel that opens while nobody
      // waits hands its agent to no one, so nextAgent has to be called before the open.
      waiting.shift()?.(agent);
      return agent as never;
    }),
    /** The agent at the end of the next channel. */
    nextAgent: () => new Promise<FakeAgent>((resolve) => waiting.push(resolve)),
  };
}

/** Opens the requested session and returns the client's parameters. */
export async function welcome(agent: FakeAgent, method = "session/new", answer: object = { sessionId: "s" }) {
  await agent.answer("initialize", agentCapabilities());
  return agent.answer(method, answer);
}
