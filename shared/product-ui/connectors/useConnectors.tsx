/*
 * Ties a list of connectors to the dialogs around it: it loads the list, offers a function that
 * draws the table, and yields the one dialog that is open. The form has precedence over the tools
 * sheet, and a successful form save leads to the sheet of the saved connector. Saved records are
 * put into the loaded list at once, while removals have it loaded again. The caller must place
 * both the table and the dialogs.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { connectionWord, connectionWordOf } from "@corvane/client-sdk/toolCalls/names.ts";
import { useState } from "react";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useInvalidate, type InvalidationSource, type QueryKey } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ConnectorTable } from "./ConnectorTable.tsx";
import { CONNECTOR_TOOLS_KEY, ConnectorToolsSheet } from "./ConnectorToolsSheet.tsx";
import { connectorErrors } from "./errors.ts";
import { ConnectorCatalogForm } from "./forms/ConnectorCatalogForm.tsx";
import type { ConnectorEntry } from "./forms/useSaveConnector.ts";
import { inputOf, isOfFormerMember, mayUse } from "./records.ts";
import type { ConnectorActions } from "./types.ts";

/**
 * Names a tool to show at first, by the word for its connection and not by a record id.
 */
export interface InitialTool {
  readonly connection: string;
  readonly name: string;
}

interface ConnectorsOptions {
  readonly key: QueryKey;
  readonly actions: ConnectorActions;
  readonly invalidateOn: readonly InvalidationSource[] | undefined;
  /** Removing takes a connector only from the agent. */
  readonly isOfAgent: boolean;
  readonly canCreate: boolean;
  readonly initialTool?: InitialTool | undefined;
  readonly initialEntry?: ConnectorEntry | undefined;
  readonly onTry?: ((record: McpConnectorRecord) => void) | undefined;
  readonly onAdded?: () => void;
}

/**
 * Compares with both forms of the word, from the name alone and from name plus id, ignoring case.
 * The caller takes the first match in the list.
 */
const isConnection = ({ id, name }: McpConnectorRecord, connection: string): boolean =>
  [connectionWord(name), connectionWordOf(name, id)].some(
    (word) => word.toLowerCase() === connection.toLowerCase(),
  );

/** A list of connectors with its table, and the dialogs that the table opens. */
export function useConnectors(options: ConnectorsOptions) {
  const { key, actions, invalidateOn, isOfAgent, canCreate, onTry } = options;
  const t = useTranslate();
  const confirm = useConfirm();
  const invalidate = useInvalidate();
  const [entry, setEntry] = useState(options.initialEntry);
  /** Undefined until the user opens or closes one. */
  const [chosenId, setOpenId] = useState<string | null>();
  const query = useQuery({ key, load: actions.load, invalidateOn });
  const { initialTool } = options;
  const requested = initialTool && query.data?.find((record) => isConnection(record, initialTool.connection));
  // Three states matter here: undefined follows the requested tool, which can match only once the
  // list has loaded; null means closed by the user; a string is the user's choice. With `??`
  // instead, closing the sheet would open the requested one again.
  const openId = chosenId === undefined ? requested?.id : chosenId;
  const opened = query.data?.find(({ id }) => id === openId);

  // Replaces the record with the same id in its place, or appends it if it is new, so the order of
  // the table holds. A list that has not loaded counts as empty.
  const keep = (saved: McpConnectorRecord) =>
    query.updateData((records = []) =>
      records.some(({ id }) => id === saved.id)
        ? records.map((record) => (record.id === saved.id ? saved : record))
        : [...records, saved],
    );
  // Serves the table's switch and the tools sheet. After a failure the list is fetched again,
  // since the record that the change was based on may be outdated.
  const change = useMutation(
    ([input, current]: readonly [McpConnectorInput, McpConnectorRecord]) => actions.save(input, current),
    { errors: connectorErrors, onSuccess: keep, onError: query.refetch },
  );
  const remove = useMutation(actions.unbind, {
    errors: connectorErrors,
    invalidates: [key],
    concurrent: true,
  });

  // Looks up the definition by catalog id. Without one, the form falls back to that of a custom
  // connector.
  const edit = (record: McpConnectorRecord) =>
    setEntry({ record, definition: findMcpCatalogDefinition(record.catalogId) });

  // For an agent's list the hint speaks of unbinding, with a text of its own for a former member's
  // connector. Nothing is removed unless the dialog is confirmed.
  async function confirmRemoval(record: McpConnectorRecord) {
    const unbindHint = isOfFormerMember(record) ? "connectors.unbindFormerHint" : "connectors.unbindHint";
    const hint = isOfAgent ? unbindHint : "connectors.removeHint";
    const isConfirmed = await confirm({
      title: t("connectors.removeTitle", { name: connectorName(record, t) }),
      description: t(hint),
      confirmLabel: t("common.remove"),
      dangerous: true,
    });
    if (isConfirmed) remove.mutate(record);
  }

  function onSaved(saved: McpConnectorRecord) {
    // The record must be in the list before its id is opened, because the sheet finds it there.
    keep(saved);
    // New settings may change which tools the connector offers, so its loaded tools are marked as
    // outdated. The result is not awaited, and the dialog closes without delay.
    void invalidate([...CONNECTOR_TOOLS_KEY, saved.id]);
    // An entry without a record was an addition. This is read before the entry is cleared.
    if (!entry?.record) options.onAdded?.();
    setEntry(undefined);
    setOpenId(saved.id);
  }

  return {
    query,
    add: setEntry,
    table: (rows: readonly McpConnectorRecord[] | undefined) => (
      <ConnectorTable
        rows={rows}
        isSaving={change.isPending}
        onOpen={({ id }) => setOpenId(id)}
        onEdit={edit}
        onToggle={(record) => change.mutate([{ ...inputOf(record), disabled: !record.disabled }, record])}
        onRemove={canCreate ? (record) => void confirmRemoval(record) : undefined}
        onTry={onTry}
      />
    ),
    dialogs: entry ? (
      <ConnectorCatalogForm
        entry={entry}
        actions={actions}
        onSaved={onSaved}
        onCancel={() => setEntry(undefined)}
      />
    ) : (
      opened && (
        <ConnectorToolsSheet
          record={opened}
          initialTool={chosenId === undefined ? initialTool?.name : undefined}
          actions={actions}
          isSaving={change.isPending}
          onSave={(input) => change.mutate([input, opened])}
          onEdit={() => edit(opened)}
          onTry={
            onTry && mayUse(opened)
              ? () => {
                  // Closes the sheet before handing over, and stores null so that an initially
                  // requested tool does not open it again.
                  setOpenId(null);
                  onTry(opened);
                }
              : undefined
          }
          onClose={() => setOpenId(null)}
        />
      )
    ),
  };
}
