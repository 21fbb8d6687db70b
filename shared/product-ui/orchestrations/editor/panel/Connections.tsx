/*
 * Shows a node's connections as text and lets them be added and removed without drawing. The
 * graph's edges are split into those that end at the node and those that start from it, and one
 * helper renders both lists. Removing or adding an edge is a command to the session; nothing is
 * changed here directly, and the lists follow from the graph passed in. The button for adding
 * offers only the connections worked out from the graph for this node.
 */
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import Plus from "lucide-react/icons/plus";
import Unlink from "lucide-react/icons/unlink";
import { use, useMemo, useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { useFormat, useTranslate } from "../../../i18n/useTranslate.ts";
import { namedSummary, nodeSummary } from "../canvas/nodeSummary.ts";
import { connectionsFrom } from "../connections.ts";
import { ResourceNamesContext, useEditor } from "../context.ts";
import { draftEdge } from "../edits.ts";
import { orchestrationConnectionLabel } from "../validation/labels.ts";

interface ConnectionsProps {
  readonly graph: OrchestrationDefinition;
  readonly node: OrchestrationNode;
  /**
   * Takes away the buttons that change the graph, while the lists can still be read.
   */
  readonly disabled: boolean;
}

/** Leads on from the node to any step that can come next. */
function ConnectButton({ graph, node }: Omit<ConnectionsProps, "disabled">) {
  const t = useTranslate();
  const { session } = useEditor();
  const names = use(ResourceNamesContext);
  // Each entry pairs a port of this node with a target. Its position in this array serves as the
  // value of the choice below, because a target's id alone wouldn't tell which port the edge
  // leaves by.
  const possible = useMemo(() => connectionsFrom(graph, node), [graph, node]);
  const byId = new Map(graph.nodes.map((each) => [each.id, each]));
  return (
    <Combobox
      aria-label={t("orchestration.connections.add")}
      value={undefined}
      choices={possible.flatMap(({ sourcePort, targetNodeId }, index) => {
        const target = byId.get(targetNodeId);
        const group = orchestrationConnectionLabel(node, sourcePort, t);
        // A target missing from the graph is left out of the choices. The others keep their index
        // in the full array, so the lookup on choosing still finds the right pair.
        return target
          ? [
              {
                value: String(index),
                label: nodeName(target, graph.nodes, t),
                description: namedSummary(nodeSummary(target, graph.nodes, t), names),
                ...(group !== undefined && { group }),
              },
            ]
          : [];
      })}
      onValueChange={(index) => {
        // The combobox hands back the index as text: "2" leads to the third pair, with its port
        // and its target.
        const connection = possible[Number(index)];
        if (connection) session.edit({ type: "ADD_EDGE", edge: draftEdge(connection) });
      }}
      trigger={
        <Button size="compact" icon={Plus}>
          {t("orchestration.connections.add")}
        </Button>
      }
    />
  );
}

/** How the node is connected, for those who draw nothing: folded into a line that names its neighbours. */
export function Connections({ graph, node, disabled }: ConnectionsProps) {
  const t = useTranslate();
  const format = useFormat();
  const { session } = useEditor();
  // Mirrors the open state of the details element, so that the lists and the add button are
  // rendered only while it is unfolded. The possible connections aren't worked out before that.
  const [isOpen, setOpen] = useState(false);
  // Gives an empty name for a node that the graph doesn't hold, so a stray edge still gets its
  // line and can be removed.
  const nameOf = (nodeId: string) => {
    const other = graph.nodes.find(({ id }) => id === nodeId);
    return other ? nodeName(other, graph.nodes, t) : "";
  };
  const before = graph.edges.filter((edge) => edge.targetNodeId === node.id);
  // Several edges may lead to the same neighbour, one for each port. The folded line passes the
  // names through a Set, so equal names appear once there, while the list below keeps a line for
  // each edge.
  const next = graph.edges.filter((edge) => edge.sourceNodeId === node.id);
  // The last argument picks the end at which the neighbour sits: the source for edges that come
  // in, the target for those that go out. An empty list renders nothing, not even its label.
  const list = (label: string, edges: readonly OrchestrationEdge[], end: "sourceNodeId" | "targetNodeId") =>
    edges.length > 0 && (
      <>
        <p className="text-sm text-muted">{label}</p>
        <ul aria-label={label} className="mb-2">
          {edges.map((edge) => {
            const name = nameOf(edge[end]);
            // The port belongs to the edge's source, so the label is asked of that node in both
            // lists. For incoming edges that is the neighbour, not the node shown.
            const source = graph.nodes.find(({ id }) => id === edge.sourceNodeId);
            const way = source && orchestrationConnectionLabel(source, edge.sourcePort, t);
            return (
              <li key={edge.id} className="flex items-center gap-2">
                <span className="min-w-0 grow truncate">
                  {name}
                  {way !== undefined && <span className="text-muted"> · {way}</span>}
                </span>
                {!disabled && (
                  <IconButton
                    size="compact"
                    icon={Unlink}
                    label={t("orchestration.connections.remove", { name })}
                    onClick={() => session.edit({ type: "DELETE_EDGES", edgeIds: [edge.id] })}
                  />
                )}
              </li>
            );
          })}
        </ul>
      </>
    );
  return (
    <details
      open={isOpen}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
      className="group mb-4"
    >
      <summary className="mb-2 flex cursor-pointer list-none items-center gap-2 rounded-sm">
        <ChevronRight aria-hidden="true" className="size-4 shrink-0 text-muted group-open:rotate-90" />
        <span className="shrink-0 font-medium">{t("orchestration.connections.title")}</span>
        <span className="grow truncate text-right text-sm text-muted group-open:invisible">
          {format.list(new Set(next.map(({ targetNodeId }) => nameOf(targetNodeId))))}
        </span>
      </summary>
      {isOpen && (
        <>
          {list(t("orchestration.connections.before"), before, "sourceNodeId")}
          {list(t("orchestration.connections.next"), next, "targetNodeId")}
          {!disabled && <ConnectButton graph={graph} node={node} />}
        </>
      )}
    </details>
  );
}
