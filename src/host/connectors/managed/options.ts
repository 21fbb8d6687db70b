import type { LocalMcpProviderId } from "@corvane/client-sdk/connectors/managed.ts";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ConnectorOwner } from "../../../main/connectors/ports.ts";

export interface ManagedOptions {
  /** Holds a directory for each owner. */
  readonly root: string;
  /** The packaged release file, wrapper, bridges and railway-ticket server. */
  readonly resources: string;
  /** They are listed as not set up until they are connected. */
  readonly unoffered?: readonly LocalMcpProviderId[];
  readonly nodeExecutable: string;
  /** Such as "darwin-arm64". */
  readonly platformKey: string;
  readonly environment: Environment;
  readonly fetchImpl: (url: string, init: RequestInit) => Promise<Response>;
  readonly openExternal: (url: string) => Promise<void>;
  /** Failures of this and the next two callbacks are ignored. */
  readonly closeAuthorization?: (url: string) => unknown;
  readonly authorizationVerified?: (url: string, locale: string) => unknown;
  readonly authorizationCompleted?: (
    url: string,
    connectionId: string,
    workspaceId: string,
    locale: string,
  ) => unknown;
  readonly registerTrain: (owner: ConnectorOwner) => Promise<string>;
  readonly archiveTrain: (owner: ConnectorOwner, serverId: string) => Promise<void>;
  /** For a connector that is left out, so that it doesn't fail the others. */
  readonly reportFailure: (failure: unknown) => void;
}
