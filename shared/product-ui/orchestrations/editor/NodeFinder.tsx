/*
 * Lists the nodes whose name or settings summary matches a query and reports the one to show
 * through onShow. The list is computed anew from the session's definition on each render, and the
 * active index points into that result. Arrow keys and clicks both pass through go, so the
 * highlight and the shown node change together, while focus stays in the input.
 */
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { nameMatchesQuery } from "@corvane/localization";
import { use, useId, useState, type KeyboardEvent } from "react";
import { cn } from "../../components/cn.ts";
import { isComposing } from "../../components/forms/composition.ts";
import { Input } from "../../components/forms/Input.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { componentIcon } from "../componentIcons.ts";
import { namedSummary, nodeSummary } from "./canvas/nodeSummary.ts";
import { ResourceNamesContext, useEditor } from "./context.ts";

/**
 * Applied after the filter, so a longer query can still reach nodes that the cap left out before.
 */
const MAX_FOUND = 50;

/** Finds a node by its name or setting, and shows it while one goes through the list. */
export function NodeFinder({
  onShow,
  onClose,
}: {
  readonly onShow: (nodeIds: readonly string[]) => void;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const listId = useId();
  const { session } = useEditor();
  const names = use(ResourceNamesContext);
  const [query, setQuery] = useState("");
  const [active, setActive] = useState(0);
  const found = session.definition.nodes
    .map((node) => {
      return {
        node,
        name: nodeName(node, session.definition.nodes, t),
        summary: namedSummary(nodeSummary(node, session.definition.nodes, t), names),
      };
    })
    .filter(({ name, summary }) =>
      nameMatchesQuery(`${name} ${summary}`.toLowerCase(), query.trim().toLowerCase()),
    )
    .slice(0, MAX_FOUND);
  // An index past the end, such as 0 in an empty list, finds no id and shows nothing.
  const go = (index: number) => {
    setActive(index);
    const id = found[index]?.node.id;
    if (id) onShow([id]);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it and must not pick a
    // node or close the list.
    if (isComposing(event)) return;
    const { key } = event;
    // Enter shows the active node before closing, and Escape just closes. The arrows wrap round:
    // with 5 results, up from 0 gives (0 - 1 + 5) % 5 = 4, and down from 4 gives 5 % 5 = 0. Adding
    // the length keeps the remainder from going negative, and the length check avoids a remainder
    // by zero.
    if (key === "Enter" || key === "Escape") {
      if (key === "Enter") go(active);
      onClose();
    } else if ((key === "ArrowDown" || key === "ArrowUp") && found.length > 0)
      go((active + (key === "ArrowDown" ? 1 : -1) + found.length) % found.length);
    else return;
    // Reached by handled keys alone. It keeps the arrows from moving the text cursor and the key
    // from reaching handlers further up.
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div className="w-80 rounded-lg border border-line bg-raised p-2 shadow-overlay">
      <Input
        autoFocus
        role="combobox"
        aria-expanded="true"
        aria-controls={listId}
        aria-activedescendant={found[active] && `${listId}-${active}`}
        aria-label={t("orchestration.canvas.find")}
        placeholder={t("orchestration.canvas.find")}
        value={query}
        onValueChange={(next) => {
          setQuery(next);
          // The old index would point at another node in the new results, or past their end.
          setActive(0);
        }}
        onKeyDown={onKeyDown}
      />
      <ul
        id={listId}
        role="listbox"
        aria-label={t("orchestration.canvas.find")}
        className="mt-2 max-h-72 overflow-y-auto"
      >
        {found.map(({ node, name, summary }, index) => (
          <li
            key={node.id}
            id={`${listId}-${index}`}
            role="option"
            aria-selected={index === active}
            className={cn(
              "flex cursor-pointer items-center gap-2.5 rounded-md px-2 py-1",
              index === active && "bg-fill",
            )}
            onClick={() => {
              go(index);
              onClose();
            }}
          >
            {decorativeIcon(componentIcon(node.componentKey), "text-muted")}
            <span className="min-w-0">
              <span className="block truncate">{name}</span>
              {summary && <span className="block truncate text-xs text-muted">{summary}</span>}
            </span>
          </li>
        ))}
      </ul>
      {found.length === 0 && <p className="py-4 text-center text-muted">{t("common.noResults")}</p>}
    </div>
  );
}
