/*
 * Describes the operations that the connector screens need, without saying how they reach the
 * data. This lets the same list, forms and dialogs work on a user's or an agent's connectors.
 */
import type { ManagedConnectionView } from "@corvane/client-sdk/connectors/managed.ts";
import type {
  McpConnectorInput,
  McpConnectorRecord,
  McpToolDiscovery,
  McpToolSnapshot,
} from "@corvane/client-sdk/connectors/records.ts";

export interface ManagedConnectorActions {
  list(): Promise<readonly ManagedConnectionView[]>;
  start(providerId: string): Promise<ManagedConnectionView>;
  poll(connectionId: string): Promise<ManagedConnectionView>;
  disconnect(connectionId: string): Promise<unknown>;
}

/** On the user's own connectors, or on one agent's. */
export interface ConnectorActions {
  readonly load: () => Promise<readonly McpConnectorRecord[]>;
  readonly discover: (id: string) => Promise<McpToolDiscovery>;
  readonly loadToolSnapshot: (id: string) => Promise<McpToolSnapshot>;
  /**
   * Without `current` this adds a connector; with it, that record is updated. The result replaces
   * the caller's copy.
   */
  readonly save: (input: McpConnectorInput, current?: McpConnectorRecord) => Promise<McpConnectorRecord>;
  readonly unbind: (current: McpConnectorRecord) => Promise<unknown>;
  readonly managed?: ManagedConnectorActions | undefined;
}
