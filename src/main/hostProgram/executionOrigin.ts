import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";

/** Gets no assertion under the legacy policy; whether its request may go without one is for it to decide. */
export type OriginAssertionConsumer<Result> = (assertion?: OriginAssertion) => Result | Promise<Result>;

/** For services whose requests make this computer act for the user. */
export interface ExecutionOrigin {
  /**
   * All host operations wait while `consume` runs. It sends its one request and returns; if it called the
   * host supervisor, it would wait for itself forever.
   */
  withOriginAssertion<Result>(
    workspaceId: string,
    requestIntentDigest: string,
    consume: OriginAssertionConsumer<Result>,
  ): Promise<Result>;
}
