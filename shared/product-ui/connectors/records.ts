/*
 * Answers questions about a stored connector record: how to describe it, what kind it is and what
 * the user may do with it. It also turns a record back into the input that saves it, on which
 * edits are built. The permission checks rely on the actions listed in the record alone, not on
 * the user's role.
 */
import {
  builtinMcpId,
  findMcpCatalogDefinition,
  TRAIN_CATALOG_ID,
} from "@corvane/client-sdk/connectors/catalog.ts";
import { isLocalMcpProvider, isManagedMcpProvider } from "@corvane/client-sdk/connectors/managed.ts";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import type { Translate } from "@corvane/localization/translator.ts";

export function connectorSummary(record: McpConnectorRecord, t: Translate): string {
  const { catalogId, command, settings = {} } = record;
  if (isManagedMcpProvider(catalogId)) return t(`connectors.managed.${catalogId}.description`);
  const definition = findMcpCatalogDefinition(catalogId);
  if (definition)
    return Object.values(settings).join(" ") || t(`connectors.catalog.${definition.id}.description`);
  // A query may hold a key.
  return record.transport === "STDIO"
    ? [command, ...record.arguments].join(" ")
    : command.replace(/[?#].*/, "");
}

/**
 * The command is tested first, since a built-in connector has a transport too, which would
 * otherwise be shown.
 */
export const connectorKind = (
  { command, transport }: Pick<McpConnectorRecord, "command" | "transport">,
  t: Translate,
): string =>
  builtinMcpId(command) === undefined ? t(`connectors.transport.${transport}`) : t("connectors.builtin");

export const mayUpdate = ({ allowedActions }: McpConnectorRecord): boolean =>
  allowedActions.includes("UPDATE");

export const mayUse = ({ allowedActions }: McpConnectorRecord): boolean => allowedActions.includes("USE");

/** Of somebody who has left, administrators change no more than that. */
export const maySwitch = ({ allowedActions }: McpConnectorRecord): boolean =>
  allowedActions.includes("UPDATE") || allowedActions.includes("STOP");

export const isOfFormerMember = ({ formerOwnerName }: McpConnectorRecord): boolean =>
  formerOwnerName !== undefined;

/** It is connected and disconnected on its card. */
export const isManaged = ({ catalogId }: McpConnectorRecord): boolean => isManagedMcpProvider(catalogId);

/** It lives on this desktop, where at most its tools can be switched off. */
export const isLocalConnection = ({ catalogId }: McpConnectorRecord): boolean =>
  isLocalMcpProvider(catalogId) && catalogId !== TRAIN_CATALOG_ID;

/** Saving this changes nothing. */
export function inputOf(record: McpConnectorRecord): McpConnectorInput {
  const { name, catalogId, transport, command, environmentReferences, timeoutMs } = record;
  const { disabled, disabledTools, autoApprove, literalHeaders } = record;
  // Absent options are left out instead of being sent as undefined, so the input has just the keys
  // that the record has. An explicit false is kept, as only undefined is filtered.
  const optional = Object.entries({ catalogId, disabled, disabledTools, autoApprove, literalHeaders });
  return {
    name,
    transport,
    command,
    arguments: record.arguments,
    environmentReferences,
    timeoutMs,
    ...Object.fromEntries(optional.filter(([, value]) => value !== undefined)),
  };
}
