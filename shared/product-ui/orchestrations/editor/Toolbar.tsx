/*
 * Draws two bars over the canvas: a fixed one for adding, history, layout, search and problems,
 * and one that appears for a selection. Both take their state from the session's and the canvas's
 * stores through hooks, so buttons follow changes made elsewhere. Undo, redo and the conversion of
 * an edge go straight to the session, while the rest is passed to callbacks of the caller. In a
 * graph that can't be edited, search and the problem count remain.
 */
import { Panel } from "@xyflow/react";
import CircleAlert from "lucide-react/icons/circle-alert";
import Copy from "lucide-react/icons/copy";
import Group from "lucide-react/icons/group";
import LayoutDashboard from "lucide-react/icons/layout-dashboard";
import Plus from "lucide-react/icons/plus";
import Redo from "lucide-react/icons/redo-2";
import Search from "lucide-react/icons/search";
import Trash from "lucide-react/icons/trash-2";
import Undo from "lucide-react/icons/undo-2";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useEditor } from "./context.ts";
import { convertEdgeToText } from "./edits.ts";
import type { NodeActions } from "./nodeActions.ts";

interface ToolbarProps {
  /**
   * Gets the button's rectangle in window coordinates, measured at the click, so that the caller
   * can place something beneath it.
   */
  readonly onAdd: (anchor: Pick<DOMRect, "left" | "bottom">) => void;
  readonly onFind: () => void;
  readonly onTidy: () => void;
  /**
   * Shows the layout button as busy. The caller has to set it back when the layout is done.
   */
  readonly isTidying: boolean;
  readonly onShowProblems: () => void;
}

export function Toolbar({ onAdd, onFind, onTidy, isTidying, onShowProblems }: ToolbarProps) {
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();
  // That an empty graph lacks its beginning is plain to see.
  const errors = useStore(canvas.store, ({ nodes, issues }) =>
    nodes.length === 0 ? 0 : issues.filter(({ severity }) => severity === "error").length,
  );
  // Both buttons are also off while a history step is pending, even if more steps are available,
  // so a second click can't start another one meanwhile.
  const canUndo = useStore(session.store, (state) => state.canUndo && !state.isHistoryPending);
  const canRedo = useStore(session.store, (state) => state.canRedo && !state.isHistoryPending);
  return (
    <Panel
      position="top-left"
      className="m-3! flex max-w-[calc(100%-1.5rem)] flex-wrap items-center gap-0.5 rounded-lg border border-line bg-raised p-0.5 shadow-raised"
    >
      {isEditable && (
        <>
          <Button
            size="compact"
            tone="ghost"
            icon={Plus}
            title={`${t("orchestration.canvas.add")} (A)`}
            aria-description=""
            aria-keyshortcuts="A"
            onClick={({ currentTarget }) => onAdd(currentTarget.getBoundingClientRect())}
          >
            {t("common.add")}
          </Button>
          <span className="mx-0.5 h-4 w-px bg-line" />
          <IconButton
            size="compact"
            icon={Undo}
            label={t("orchestration.canvas.undo")}
            keys="Ctrl+Z"
            disabled={!canUndo}
            onClick={() => session.undo()}
          />
          <IconButton
            size="compact"
            icon={Redo}
            label={t("orchestration.canvas.redo")}
            keys="Ctrl+Shift+Z"
            disabled={!canRedo}
            onClick={() => session.redo()}
          />
          <IconButton
            size="compact"
            icon={LayoutDashboard}
            label={t("orchestration.layout.tidy")}
            keys="Shift+L"
            busy={isTidying}
            onClick={onTidy}
          />
        </>
      )}
      <IconButton
        size="compact"
        icon={Search}
        label={t("orchestration.canvas.find")}
        keys="Ctrl+F"
        onClick={onFind}
      />
      {errors > 0 && (
        <Button
          size="compact"
          tone="ghost"
          icon={CircleAlert}
          className="text-warning-ink"
          onClick={onShowProblems}
        >
          {t("orchestration.problems.count", { count: errors })}
        </Button>
      )}
    </Panel>
  );
}

/** What can be done with several nodes, or with an edge. */
export function SelectionBar({ actions }: { readonly actions: NodeActions }) {
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();
  const nodeIds = useStore(canvas.store, (state) => state.selectedNodeIds);
  const edgeIds = useStore(canvas.store, (state) => state.selectedEdgeIds);
  // Stands after the hooks, which React needs to run in the same order on each render. The bar
  // shows for two or more nodes, or for edges without any node. One node with one edge shows
  // nothing, two edges alone show it, and so do two nodes with an edge.
  if (!isEditable || (nodeIds.length < 2 && (edgeIds.length === 0 || nodeIds.length > 0))) return undefined;
  // Conversion is offered for exactly one selected edge. With two of them it would be unclear
  // which is meant, so edge stays undefined. An id that is no longer in the definition gives
  // undefined as well.
  const edge =
    edgeIds.length === 1 ? session.definition.edges.find(({ id }) => id === edgeIds[0]) : undefined;
  // Without an edge the id compared is undefined, which matches no node.
  const target = session.definition.nodes.find(({ id }) => id === edge?.targetNodeId);
  // Computed while drawing, so the button appears just when convertEdgeToText has a command to
  // give. The click then sends that same command to the session.
  const conversion = edge && convertEdgeToText(edge, target);
  return (
    <Panel
      position="bottom-center"
      className="m-3! flex items-center gap-1 rounded-lg border border-line bg-raised p-1 shadow-overlay"
    >
      {nodeIds.length > 1 && (
        <>
          <span className="px-2 text-sm text-muted">
            {t("common.selectedCount", { count: nodeIds.length })}
          </span>
          <Button size="compact" tone="ghost" icon={Group} onClick={actions.group}>
            {t("orchestration.canvas.group")}
          </Button>
          <Button size="compact" tone="ghost" icon={Copy} onClick={actions.duplicate}>
            {t("orchestration.canvas.duplicate")}
          </Button>
        </>
      )}
      {conversion && (
        <Button size="compact" tone="ghost" onClick={() => session.edit(conversion)}>
          {t("orchestration.canvas.convertToText")}
        </Button>
      )}
      <Button size="compact" tone="ghost" icon={Trash} onClick={actions.remove}>
        {t("common.delete")}
      </Button>
    </Panel>
  );
}
