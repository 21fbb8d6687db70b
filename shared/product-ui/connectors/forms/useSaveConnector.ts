import type { McpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import { validateMcpConnectorInput } from "@corvane/client-sdk/connectors/input.ts";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { useMutation } from "../../data/useMutation.ts";
import { connectorErrors } from "../errors.ts";
import type { ConnectorActions } from "../types.ts";

/** What is being added or edited. Without a definition it is a custom connector. */
export interface ConnectorEntry {
  readonly definition?: McpCatalogDefinition | undefined;
  readonly record?: McpConnectorRecord | undefined;
}

export interface ConnectorFormProps {
  readonly entry: ConnectorEntry;
  readonly actions: Pick<ConnectorActions, "save">;
  readonly onSaved: (record: McpConnectorRecord) => void;
  readonly onCancel: () => void;
}

export const useSaveConnector = ({ entry: { record }, actions, onSaved }: ConnectorFormProps) =>
  useMutation(
    async (build: () => McpConnectorInput) =>
      actions.save(validateMcpConnectorInput(build(), record !== undefined), record),
    { errors: connectorErrors, inlineError: true, onSuccess: onSaved },
  );
