import type { Translate } from "@corvane/localization";
import { findMcpCatalogDefinition } from "./catalog.ts";
import { isManagedMcpProvider } from "./managed.ts";
import type { McpConnectorRecord } from "./records.ts";

type Named = Pick<McpConnectorRecord, "name" | "catalogId">;

/** A connector that still has its catalog id as its name goes by the catalog's. */
export function connectorName({ name, catalogId }: Named, t: Translate): string {
  if (isManagedMcpProvider(catalogId)) return t(`connectors.managed.${catalogId}.name`);
  const definition = findMcpCatalogDefinition(catalogId);
  return definition?.id === name ? t(`connectors.catalog.${definition.id}.name`) : name;
}

/** The title of a connector's call, "server: operation", with the name that the user knows. */
export const connectorCallTitle = (title: string, t: Translate): string =>
  title.trim().replace(/^[\w-]+(?=: )/, (id) => connectorName({ name: id, catalogId: id }, t));
