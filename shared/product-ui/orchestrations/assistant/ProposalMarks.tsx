import type { ProposalPreview } from "./preview.ts";

const selectorOf = (ids: readonly string[], part: string) =>
  ids.map((id) => `.react-flow__node[data-id="${CSS.escape(id)}"] ${part}`).join(",");

const rule = (ids: readonly string[], part: string, style: string) =>
  ids.length > 0 ? `${selectorOf(ids, part)}{${style}}` : "";

/** Tells on the canvas what a proposal adds, changes and removes. */
export const ProposalMarks = ({ addedIds, changedIds, removedIds }: ProposalPreview) => (
  <style>
    {[
      rule(addedIds, ":is(.step-node,.container-node)", "border:1.5px dashed var(--color-accent-ink)"),
      rule(
        changedIds,
        ":is(.step-node,.container-node)::after",
        "content:'';position:absolute;top:-5px;right:-5px;width:10px;height:10px;border-radius:50%;background:var(--color-accent-ink)",
      ),
      // Its words can still be read, which a card that is faded as a whole makes hard.
      rule(removedIds, ":is(.step-node,.container-node)", "background:var(--color-fill);box-shadow:none"),
      rule(removedIds, ".step-node-icon", "opacity:.55"),
      rule(
        removedIds,
        ":is(.step-node-name,.container-node-header)",
        "color:var(--color-muted);text-decoration:line-through",
      ),
    ].join("")}
  </style>
);
