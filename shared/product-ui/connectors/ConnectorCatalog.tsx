/*
 * Shows the connectors that can be added, in up to three groups: builtin, accounts and services.
 * The search text and the existing records come from the parent, and a choice goes back to it
 * through onAdd. Each render filters the entries by the search, drops the groups left empty and
 * then orders the rest.
 */
import {
  builtinMcpId,
  MCP_CATALOG,
  type McpCatalogDefinition,
} from "@corvane/client-sdk/connectors/catalog.ts";
import type { ManagedMcpProviderId } from "@corvane/client-sdk/connectors/managed.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import type { ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Section } from "../components/layout/Section.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { CatalogCard } from "./CatalogCard.tsx";

interface ConnectorCatalogProps {
  readonly search: string;
  readonly records: readonly McpConnectorRecord[];
  readonly providers: readonly ManagedMcpProviderId[];
  /**
   * The result goes straight into the group's list, so it should be a list item with a key of its
   * own.
   */
  readonly renderProvider?: (providerId: ManagedMcpProviderId) => ReactNode;
  /** The accounts to connect come first. */
  readonly accountsFirst?: boolean;
  /**
   * Reaches the add buttons of the catalog cards, but isn't passed to renderProvider.
   */
  readonly disabled: boolean;
  readonly onAdd: (definition: McpCatalogDefinition) => void;
}

/**
 * True if one of the texts contains the search, ignoring case and outer spaces. A blank search
 * matches every text.
 */
export const matchesSearch = (search: string, ...texts: string[]): boolean =>
  texts.some((text) => text.toLowerCase().includes(search.trim().toLowerCase()));

export function ConnectorCatalog(props: ConnectorCatalogProps) {
  const { search, records, providers, renderProvider, accountsFirst, disabled, onAdd } = props;
  const t = useTranslate();
  // Called once with true and once with false, which puts each definition that matches the search
  // into exactly one of the two groups.
  const cards = (isBuiltin: boolean) =>
    MCP_CATALOG.flatMap((definition) => {
      const { id, command } = definition;
      const [name, description] = [
        t(`connectors.catalog.${id}.name`),
        t(`connectors.catalog.${id}.description`),
      ];
      // The first test drops the definitions of the other group: with a builtin id and isBuiltin
      // false, true !== false holds and the entry is skipped. The name and description are
      // searched as translated, the id as it stands.
      if (
        (builtinMcpId(command) !== undefined) !== isBuiltin ||
        !matchesSearch(search, id, name, description)
      )
        return [];
      // An entry that already has a record gets a badge but keeps its add button, so it can be
      // added again.
      return (
        <CatalogCard
          key={id}
          catalogId={id}
          name={name}
          description={description}
          badge={
            records.some(({ catalogId }) => catalogId === id) && (
              <Badge tone="success">{t("connectors.added")}</Badge>
            )
          }
          action={
            <Button size="compact" disabled={disabled} onClick={() => onAdd(definition)}>
              {t("common.add")}
            </Button>
          }
        />
      );
    });
  const accounts = providers
    .filter((id) =>
      matchesSearch(
        search,
        id,
        t(`connectors.managed.${id}.name`),
        t(`connectors.managed.${id}.description`),
      ),
    )
    .map((id) => renderProvider?.(id));
  const all = [
    ["builtin", cards(true)],
    ["accounts", accounts],
    ["services", cards(false)],
  ] as const;
  // With accountsFirst, comparing "accounts" to "builtin" gives 0 - 1 = -1, so accounts move to
  // the front. The other pairs give 0 and keep their order, as the sort is stable.
  const groups = all
    .filter(([, items]) => items.length > 0)
    .toSorted(([one], [other]) =>
      accountsFirst ? Number(other === "accounts") - Number(one === "accounts") : 0,
    );
  if (groups.length === 0) return <EmptyState title={t("common.noResults")} />;
  return (
    <div className="flex flex-col gap-6">
      {groups.map(([group, items]) => (
        <Section
          key={group}
          title={t(`connectors.group.${group}`)}
          description={t(`connectors.group.${group}Hint`)}
        >
          <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(19rem,100%),1fr))] gap-2.5">{items}</ul>
        </Section>
      ))}
    </div>
  );
}
