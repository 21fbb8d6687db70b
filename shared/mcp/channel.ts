export type McpProblem = "CONNECTION" | "PROTOCOL" | "REMOTE" | "TIMEOUT" | "TOO_LARGE";

/** Each user of the client turns the problem into a code of its own. */
export class McpFailure extends Error {
  readonly problem: McpProblem;
  /** The server's own words, which may repeat a secret. */
  readonly detail: string | undefined;

  constructor(problem: McpProblem, detail?: string) {
    super(`MCP_${problem}`);
    this.problem = problem;
    this.detail = detail;
  }
}

export const problemOf = (failure: unknown): McpProblem =>
  failure instanceof McpFailure ? failure.problem : "CONNECTION";

export interface ChannelListener {
  message(message: unknown): void;
  /** Counts what has arrived, before it is parsed. False once that is too much. */
  admits(bytes: number): boolean;
  ended(): void;
}

/** Carries JSON-RPC messages to and from one server. */
export interface McpChannel {
  open(listener: ChannelListener): Promise<void>;
  send(message: object): Promise<void>;
  setProtocolVersion?(version: string): void;
  /** Never fails. Nothing of a local server runs afterwards. */
  close(): Promise<void>;
}
