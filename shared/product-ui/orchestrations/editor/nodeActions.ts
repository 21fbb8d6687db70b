/*
 * Gives the group, ungroup, duplicate and remove actions for the current selection. Each one is
 * wrapped so that it reads the selection at the moment it is called and does nothing in an editor
 * that can't be edited. Changes go through the session, and grouping and ungrouping then select
 * what came of them.
 */
import { withMembers } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { selectNodesForCopy } from "./canvas/placement.ts";
import { useEditor } from "./context.ts";
import { deleteSelection } from "./edits.ts";
import type { Landing } from "./landing.ts";

export interface NodeActions {
  readonly group: () => void;
  readonly ungroup: () => void;
  readonly duplicate: () => void;
  readonly remove: () => void;
}

/** On whatever is selected. */
export function useNodeActions({ land }: Pick<Landing, "land">): NodeActions {
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();
  const act = (perform: (nodeIds: readonly string[], edgeIds: readonly string[]) => void) => () => {
    const { selectedNodeIds, selectedEdgeIds } = canvas.store.get();
    if (isEditable) perform(selectedNodeIds, selectedEdgeIds);
  };
  return {
    group: act((nodeIds) => {
      if (nodeIds.length === 0) return;
      // The id is made here rather than by the command, so that the new group can be selected
      // right after the edit.
      const groupId = crypto.randomUUID();
      session.edit({ type: "GROUP_NODES", nodeIds, label: t("orchestration.canvas.newGroup"), groupId });
      canvas.select([groupId]);
    }),
    ungroup: act((nodeIds) => {
      const { nodes } = session.definition;
      const groupIds = nodes.flatMap(({ id, componentKey }) =>
        componentKey === "native.group" && nodeIds.includes(id) ? [id] : [],
      );
      if (groupIds.length === 0) return;
      // Has to be gathered before the edit, since afterwards the groups that tell who their
      // members are have gone.
      const freed = withMembers(nodes, groupIds);
      session.edit({ type: "UNGROUP_NODES", groupIds });
      canvas.select([...freed].filter((id) => !groupIds.includes(id)));
    }),
    duplicate: act((nodeIds) => {
      const { definition } = session;
      const copied = selectNodesForCopy(definition.nodes, definition.edges, nodeIds);
      if (copied.nodes.length > 0) land(copied);
    }),
    remove: act((nodeIds, edgeIds) => session.edit(...deleteSelection(nodeIds, edgeIds))),
  };
}
