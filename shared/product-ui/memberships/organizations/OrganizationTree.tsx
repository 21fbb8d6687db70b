/*
 * Shows the organizations as an indented, collapsible list with a search field above it. Without a
 * search the rows come from the shared tree state, which also holds the collapsed branches and the
 * head counts. With one, the full organization list is filtered into flat rows instead. Both kinds
 * of row have the same shape, so a single renderer draws them, and clicks go out through onSelect
 * or back into the tree state.
 */
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { useTranslate, useFormat } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";
import type { OrganizationTreeState } from "./treeState.ts";

/**
 * Deeper rows stop moving right so that their names keep some width. At 16 pixels a level, depth 3
 * is indented by 48 pixels, and depths 8 and 12 both by 128.
 */
const MAX_INDENTED_DEPTH = 8;

interface OrganizationTreeProps {
  readonly tree: OrganizationTreeState;
  /**
   * Only highlights a row. The id may belong to a row that is hidden by a collapsed branch or by
   * the search.
   */
  readonly selectedId: string | undefined;
  readonly onSelect: (id: string) => void;
}

export function OrganizationTree({ tree, selectedId, onSelect }: OrganizationTreeProps) {
  const t = useTranslate();
  const format = useFormat();
  const { organizations } = useOrganizationMembers();
  // Local to this component, so the search is lost when the list unmounts, while collapsed
  // branches survive in the tree state.
  const [query, setQuery] = useState("");
  // A query of spaces alone becomes empty and shows the tree, not an empty result.
  const text = query.trim().toLowerCase();
  // Searches all organizations, not tree.rows, so matches inside collapsed branches are found too.
  // A depth and child count of 0 draw each hit without indent or toggle, as its parent may not be
  // among the hits.
  const rows = text
    ? organizations
        .filter(({ name }) => nameMatchesQuery(name.toLowerCase(), text))
        .map((organization) => ({ organization, depth: 0, childCount: 0 }))
    : tree.rows;
  return (
    <>
      <SearchField
        what={t("actorPicker.organizations")}
        className="m-3 w-auto shrink-0"
        value={query}
        onValueChange={setQuery}
      />
      {rows.length === 0 && <EmptyState title={t("common.noResults")} />}
      <VirtualList
        aria-label={t("nav.organizations")}
        items={rows}
        itemKey={({ organization }) => organization.id}
        estimatedHeight={36}
        className="px-3 pb-3"
      >
        {({ organization: { id, name }, depth, childCount }) => {
          // Matters only for rows with children; the others get a spacer of fixed width in place
          // of the toggle, which keeps names at one depth aligned.
          const isCollapsed = tree.isCollapsed(id);
          return (
            <div
              className={cn(
                "flex h-9 items-center rounded-md",
                id === selectedId ? "bg-accent-soft" : "hover:bg-fill",
              )}
              style={{ paddingLeft: Math.min(depth, MAX_INDENTED_DEPTH) * 16 }}
            >
              {childCount > 0 ? (
                <IconButton
                  size="compact"
                  icon={isCollapsed ? ChevronRight : ChevronDown}
                  label={t(isCollapsed ? "organizations.expand" : "organizations.collapse", { name })}
                  onClick={() => tree.setCollapsed(id, !isCollapsed)}
                />
              ) : (
                <span className="w-7 shrink-0" />
              )}
              <button
                type="button"
                aria-current={id === selectedId || undefined}
                className="flex h-full min-w-0 grow items-center gap-2 rounded-md pr-2.5 text-left focus-visible:-outline-offset-2"
                onClick={() => onSelect(id)}
              >
                <span className="grow truncate">{name}</span>
                <span className="text-sm text-muted tabular-nums">
                  {format.number(tree.headcount(id).members)}
                </span>
              </button>
            </div>
          );
        }}
      </VirtualList>
    </>
  );
}
