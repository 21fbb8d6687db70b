export type McpProblem = "CONNECTION" | "PROTOCOL" | "REMOTE" | "TIMEOUT" | "TOO_LARGE";

/**
 * Why there is no connection. "PROGRAM" could not be started, "EXIT" has ended. With the others the server has not acted:
 * after "SESSION" it wants a new one, and "UNREACHED" is the request.
 */
export type McpRefusal = "PROGRAM" | "EXIT" | "SESSION" | "SIGN_IN" | "UNREACHED";

/** Each user of the client turns the problem into a code of its own. */
export class McpFailure extends Error {
  readonly problem: McpProblem;
  /** The server's own words, which may repeat a secret. */
  readonly detail: string | undefined;
  readonly refusal: McpRefusal | undefined;

  constructor(problem: McpProblem, detail?: string, refusal?: McpRefusal) {
    super(`MCP_${problem}`);
    this.problem = problem;
    this.detail = detail;
    this.refusal = refusal;
  }
}

export const problemOf = (failure: unknown): McpProblem =>
  failure instanceof McpFailure ? failure.problem : "CONNECTION";

export interface ChannelListener {
  message(message: unknown): void;
  /** Counts what has arrived, before it is parsed. False once that is too much. */
  admits(bytes: number): boolean;
  ended(refusal?: McpRefusal): void;
}

/** Carries JSON-RPC messages to and from one server. */
export interface McpChannel {
  open(listener: ChannelListener): Promise<void>;
  send(message: object): Promise<void>;
  setProtocolVersion?(version: string): void;
  /** Never fails. Nothing of a local server runs afterwards. */
  close(): Promise<void>;
}
