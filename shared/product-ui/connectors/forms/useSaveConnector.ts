/*
 * Holds the saving that both connector forms share. A form passes its edited fields and a function
 * that builds the input; the input is validated and then handed to the caller's save action. A new
 * connector goes there directly, while an existing one first passes through the shared edit, which
 * can load the list again to compare with others' changes. Success goes to `onSaved`, and failures
 * come back as inline error text.
 */
import type { McpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import { validateMcpConnectorInput } from "@corvane/client-sdk/connectors/input.ts";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit, type FieldLabels } from "../../data/useSharedEdit.ts";
import { connectorErrors } from "../errors.ts";
import type { ConnectorActions } from "../types.ts";

/** What is being added or edited. Without a definition it is a custom connector. */
export interface ConnectorEntry {
  readonly definition?: McpCatalogDefinition | undefined;
  readonly record?: McpConnectorRecord | undefined;
}

export interface ConnectorFormProps {
  readonly entry: ConnectorEntry;
  readonly actions: Pick<ConnectorActions, "load" | "save">;
  readonly onSaved: (record: McpConnectorRecord) => void;
  readonly onCancel: () => void;
}

interface ConnectorFields<Fields> {
  readonly edited: Fields;
  readonly fieldsOf: (record: McpConnectorRecord | undefined) => Fields;
  readonly labels: FieldLabels<Fields>;
  /** Of a new one without `current`. */
  readonly build: (fields: Fields, current: McpConnectorRecord | undefined) => McpConnectorInput;
}

/** An agent's connectors have several administrators, who may have the same one open. */
export function useSaveConnector<Fields extends object>(
  { entry: { record }, actions, onSaved }: ConnectorFormProps,
  { edited, fieldsOf, labels, build }: ConnectorFields<Fields>,
) {
  const write = useSharedEdit(record, edited, {
    fieldsOf,
    labels,
    // Reads the whole list to find this one record. If it is no longer there, the record the form
    // opened with is used.
    load: async () => (await actions.load()).find(({ id }) => id === record?.id) ?? record,
  });
  // `current` must be the record that the fields were built against. Its presence also tells the
  // validator that this is an update.
  const save = async (fields: Fields, current?: McpConnectorRecord) =>
    actions.save(validateMcpConnectorInput(build(fields, current), current !== undefined), current);
  return useMutation(() => (record ? write(save) : save(edited)), {
    errors: connectorErrors,
    inlineError: true,
    onSuccess: onSaved,
  });
}
