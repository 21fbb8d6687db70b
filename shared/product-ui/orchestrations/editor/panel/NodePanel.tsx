/*
 * Renders everything the editor offers for one node: the inspector with its issues, the
 * connections, the result and a menu of actions. The node is read from the session's store by id,
 * and changes made here go back to the session as commands instead of being kept in the panel.
 * Duplicating, ungrouping and removing are left to the actions passed in, and copying to the
 * clipboard. The only state of its own is whether the dialog for pasting settings is open.
 */
import ClipboardCopy from "lucide-react/icons/clipboard-copy";
import ClipboardPaste from "lucide-react/icons/clipboard-paste";
import Copy from "lucide-react/icons/copy";
import FoldVertical from "lucide-react/icons/fold-vertical";
import Lock from "lucide-react/icons/lock";
import Trash from "lucide-react/icons/trash-2";
import Ungroup from "lucide-react/icons/ungroup";
import X from "lucide-react/icons/x";
import { useMemo, useState } from "react";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { ActionMenu } from "../../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../../components/overlays/DropdownMenu.tsx";
import { useStore } from "../../../data/store.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { SettingsPasteDialog } from "../../clipboard/SettingsPasteDialog.tsx";
import type { InspectorCatalogue } from "../../inspector/catalogue.ts";
import { NodeInspector } from "../../inspector/NodeInspector.tsx";
import { RunNodeButton } from "../../runs/marks/RunNodeButton.tsx";
import { NodeResult } from "../../runs/results/NodeResult.tsx";
import { isContainer } from "../canvas/geometry.ts";
import type { GraphClipboard } from "../clipboard.ts";
import { useEditor } from "../context.ts";
import type { NodeActions } from "../nodeActions.ts";
import type { NodeIssue } from "../validation/nodeIssues.ts";
import { Connections } from "./Connections.tsx";

/** Of the rest, the panel says at once what is wrong. */
const isFoundInGraph = ({ code, fieldPath }: NodeIssue) =>
  fieldPath === undefined
    ? /^[A-Z]/.test(code) && code !== "COMPONENT_UNKNOWN"
    : code.startsWith("REFERENCE_") || code === "LOOP_EXIT_INVALID";

/** The settings of the selected node, which follow every change of the graph. */
export function NodePanel({
  nodeId,
  inspector,
  actions,
  clipboard,
  onClose,
}: {
  /**
   * Also the key of NodeInspector and NodeResult, so another selection mounts both anew and local
   * state of one node can't show up under the next. The result's key has a prefix because the two
   * are siblings and need different keys.
   */
  readonly nodeId: string;
  readonly inspector: InspectorCatalogue;
  /**
   * Duplicate, ungroup and remove get no node id from this panel, whereas folding and locking name
   * the node in their commands.
   */
  readonly actions: NodeActions;
  readonly clipboard: GraphClipboard;
  /**
   * The panel can't hide itself: its close button only calls this, and it is there for readers
   * without the right to edit, too.
   */
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { session, canvas, view, isEditable } = useEditor();
  // The dialog is mounted only while this is true, so each opening starts with fresh state.
  const [isPasting, setPasting] = useState(false);
  // Subscribed to for rendering. The paste dialog gets a function that reads session.definition
  // instead, and so sees the graph as it is when it asks, not as it was at the last render.
  const graph = useStore(session.store, (state) => state.definition);
  // Disables the inspector and the connections, as a missing right to edit does. The queue drops
  // ordinary edits that arrive while an undo or redo is in flight.
  const isWaiting = useStore(session.store, (state) => state.isHistoryPending);
  const isAskedFor = useStore(view, (state) => state.incompleteNodeId === nodeId);
  // Taken whole and filtered below, since a filter in the selector would return a new array each
  // time it ran.
  const allIssues = useStore(canvas.store, (state) => state.issues);
  // An issue with a field path stays only for a REFERENCE_ code or LOOP_EXIT_INVALID; one without
  // a path stays when its code begins with a capital letter and isn't COMPONENT_UNKNOWN.
  const issues = useMemo(
    () => allIssues.filter((issue) => issue.nodeId === nodeId && isFoundInGraph(issue)),
    [allIssues, nodeId],
  );
  const node = graph.nodes.find(({ id }) => id === nodeId);
  // The node may be gone from the graph while its id is still passed in. This return has to stay
  // below the hooks, which React needs in the same order on every render.
  if (!node) return undefined;
  const nodeIds = [nodeId];
  return (
    <>
      <NodeInspector
        key={nodeId}
        graph={graph}
        nodeId={nodeId}
        catalogue={inspector}
        issues={issues}
        isAskedFor={isAskedFor}
        disabled={!isEditable || isWaiting}
        onChange={(commands) => session.edit(...commands)}
        actions={
          <>
            <RunNodeButton node={node} />
            {isEditable && (
              <ActionMenu>
                <DropdownMenuItem icon={Copy} onSelect={actions.duplicate}>
                  {t("orchestration.canvas.duplicate")}
                </DropdownMenuItem>
                <DropdownMenuItem icon={ClipboardCopy} onSelect={() => void clipboard.copy()}>
                  {t("common.copy")}
                </DropdownMenuItem>
                <DropdownMenuItem icon={ClipboardPaste} onSelect={() => setPasting(true)}>
                  {t("orchestration.clipboard.pasteSettings")}
                </DropdownMenuItem>
                {isContainer(node) && (
                  <DropdownMenuItem
                    icon={FoldVertical}
                    onSelect={() =>
                      session.edit({ type: "SET_MINIMIZED", nodeIds, minimized: !node.minimized })
                    }
                  >
                    {t(node.minimized ? "orchestration.canvas.unfold" : "orchestration.canvas.fold")}
                  </DropdownMenuItem>
                )}
                {node.componentKey === "native.group" && (
                  <DropdownMenuItem icon={Ungroup} onSelect={actions.ungroup}>
                    {t("orchestration.canvas.ungroup")}
                  </DropdownMenuItem>
                )}
                <DropdownMenuItem
                  icon={Lock}
                  onSelect={() => session.edit({ type: "SET_FROZEN", nodeIds, frozen: !node.frozen })}
                >
                  {t(node.frozen ? "orchestration.canvas.unlock" : "orchestration.canvas.lock")}
                </DropdownMenuItem>
                <DropdownMenuSeparator />
                <DropdownMenuItem dangerous icon={Trash} onSelect={actions.remove}>
                  {t("common.delete")}
                </DropdownMenuItem>
              </ActionMenu>
            )}
            <IconButton size="compact" icon={X} label={t("common.close")} onClick={onClose} />
          </>
        }
      >
        {node.componentKey !== "native.note" && (
          <Connections graph={graph} node={node} disabled={!isEditable || isWaiting} />
        )}
      </NodeInspector>
      <NodeResult key={`result:${nodeId}`} node={node} />
      {isPasting && (
        <SettingsPasteDialog
          targetId={nodeId}
          readGraph={() => session.definition}
          isEditable={isEditable}
          onApply={(command) => session.edit(command)}
          onClose={() => setPasting(false)}
        />
      )}
    </>
  );
}
