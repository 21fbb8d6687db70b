/*
 * Draws the knowledge graph of one source and lets an editor accept or reject its nodes and edges.
 * `GraphView` loads the graph and holds the selected id; `Diagram` places the nodes and reports
 * clicks, and the side panel lists the neighbours of the selected node. `Review` serves nodes and
 * edges alike and sends a decision with the version that was loaded. The graph is queried again on
 * changes to the employee's sources or graphs.
 */
import type {
  KnowledgeDecision,
  KnowledgeGraph,
  KnowledgeGraphEdge,
  KnowledgeGraphNode,
  KnowledgeSource,
} from "@corvane/client-sdk/agents/knowledge.ts";
import Ban from "lucide-react/icons/ban";
import Check from "lucide-react/icons/check";
import Network from "lucide-react/icons/network";
import { useMemo, useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { useWrite } from "../writes.ts";
import { graphNeighbours, layOutGraph } from "./graph.ts";

/**
 * Pixel size of a node's box. The edges are computed from the same numbers, so the buttons must
 * keep exactly this size.
 */
const NODE = { width: 136, height: 30 };
/**
 * Distance between the left or top sides of neighbouring boxes. It must exceed `NODE`: here it
 * leaves gaps of 172 - 136 = 36 between columns and 42 - 30 = 12 between rows.
 */
const STEP = { x: 172, y: 42 };

const NODE_CLASSES = {
  DOCUMENT: "bg-accent-soft font-medium text-accent-ink",
  SECTION: "bg-surface",
  TERM: "rounded-full bg-fill",
};
const STATUS_TONES = { CANDIDATE: "warning", ACTIVE: "success", REJECTED: "neutral" } as const;

type GraphElement = KnowledgeGraphNode | KnowledgeGraphEdge;

/**
 * Status badge with the decisions that would change it: a CANDIDATE can be accepted or rejected,
 * an ACTIVE element just rejected, a REJECTED one just accepted. Without `editable` the badge
 * stands alone.
 */
function Review({ element, editable }: { readonly element: GraphElement; readonly editable: boolean }) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const { id, version, status } = element;
  // Nodes are told from edges by their `label` property, so an edge type that gained one would be
  // sent to the wrong method. The chosen method is called detached from `api` and must not rely on
  // `this`.
  const review = useWrite(
    (decision: KnowledgeDecision) =>
      ("label" in element ? api.reviewKnowledgeGraphNode : api.reviewKnowledgeGraphEdge)(
        id,
        version,
        decision,
      ),
    { errors: KNOWLEDGE_ERRORS, successMessage: t("agents.knowledge.notice.reviewed") },
  );
  return (
    <span className="flex shrink-0 items-center">
      <Badge className="mr-auto" tone={STATUS_TONES[status]}>
        {t(`agents.knowledge.graph.status.${status}`)}
      </Badge>
      {editable && status !== "ACTIVE" && (
        <IconButton
          size="compact"
          icon={Check}
          label={t("agents.knowledge.graph.accept")}
          disabled={review.isPending}
          onClick={() => review.mutate("ACTIVE")}
        />
      )}
      {editable && status !== "REJECTED" && (
        <IconButton
          size="compact"
          icon={Ban}
          label={t("agents.memory.reject")}
          disabled={review.isPending}
          onClick={() => review.mutate("REJECTED")}
        />
      )}
    </span>
  );
}

/**
 * Nodes are real buttons placed over an SVG that holds just the edges. The SVG is hidden from
 * assistive technology, which gets the relations from the list in the side panel instead.
 */
function Diagram({
  graph,
  selectedId,
  onSelect,
}: {
  readonly graph: KnowledgeGraph;
  readonly selectedId: string;
  readonly onSelect: (id: string) => void;
}) {
  // Depends on the graph alone, so selecting a node doesn't lay it out again.
  const places = useMemo(() => layOutGraph(graph), [graph]);
  // A node without a place falls back to column 0, row 0.
  const pointOf = (id: string) => ({
    left: (places.get(id)?.column ?? 0) * STEP.x,
    top: (places.get(id)?.row ?? 0) * STEP.y,
  });
  const points = graph.nodes.map(({ id }) => pointOf(id));
  // The boxes are positioned absolutely and give their parent no size, so it is computed for
  // scrolling. With a rightmost column of 2 the width is 2 * 172 + 136 = 480. An empty graph would
  // give -Infinity; `GraphView` renders this with at least one node.
  const size = {
    width: Math.max(...points.map(({ left }) => left)) + NODE.width,
    height: Math.max(...points.map(({ top }) => top)) + NODE.height,
  };
  return (
    <div className="relative" style={size}>
      <svg aria-hidden="true" {...size} className="absolute overflow-visible fill-none">
        {graph.edges.map(({ id, sourceNodeId, targetNodeId, status }) => {
          const [from, to] = [pointOf(sourceNodeId), pointOf(targetNodeId)];
          // An edge runs from the middle of the source's right side to the middle of the target's
          // left side. From column 0, row 0 to column 1, row 1 that is x1 = 136, y1 = 15, y2 = 42
          // + 15 = 57, ending at x = 172.
          const [x1, y1, y2] = [from.left + NODE.width, from.top + NODE.height / 2, to.top + NODE.height / 2];
          // Both control points share this x, which makes the curve leave and arrive horizontally.
          // In the example it is (136 + 172) / 2 = 154.
          const middle = (x1 + to.left) / 2;
          // Edges that aren't ACTIVE are dashed, and REJECTED ones also fade. Those touching the
          // selected node take the accent colour.
          return (
            <path
              key={id}
              d={`M${x1} ${y1}C${middle} ${y1} ${middle} ${y2} ${to.left} ${y2}`}
              strokeDasharray={status === "ACTIVE" ? undefined : "3 3"}
              className={cn(
                [sourceNodeId, targetNodeId].includes(selectedId) ? "stroke-accent-ink" : "stroke-edge",
                status === "REJECTED" && "opacity-30",
              )}
            />
          );
        })}
      </svg>
      {graph.nodes.map(({ id, label, type, status }) => (
        <button
          key={id}
          type="button"
          title={label}
          aria-pressed={id === selectedId}
          style={{ ...NODE, ...pointOf(id) }}
          className={cn(
            "absolute truncate rounded-md border border-edge/60 px-2.5 text-sm hover:border-ink/60 aria-pressed:border-accent-ink aria-pressed:ring-1 aria-pressed:ring-accent-ink",
            NODE_CLASSES[type],
            status === "CANDIDATE" && "border-dashed border-edge",
            status === "REJECTED" && "text-muted line-through",
          )}
          onClick={() => onSelect(id)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}

export function GraphView({
  source,
  editable,
}: {
  readonly source: KnowledgeSource;
  readonly editable: boolean;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { api, onChanges } = useAgentsScreen();
  const [selectedId, setSelectedId] = useState<string>();
  const query = useQuery({
    key: [AGENTS, "graph", source.id],
    load: () => api.getKnowledgeSourceGraph(source.id),
    invalidateOn: [onChanges(["knowledge_source", "knowledge_graph"], source.employeeId)],
  });
  // Before the first click, or when the selected node is missing from the loaded graph, the first
  // node is shown. `node` is therefore undefined just when there is no data or no nodes.
  const node = query.data?.nodes.find(({ id }) => id === selectedId) ?? query.data?.nodes[0];
  // The node's `Review` has a key so that selecting another node mounts a new one; a write still
  // pending for the old node then doesn't disable the buttons of the new.
  return (
    <AsyncView
      query={query}
      errors={KNOWLEDGE_ERRORS}
      isEmpty={() => !node}
      empty={<EmptyState icon={Network} title={t("agents.knowledge.graph.empty")} />}
    >
      {(graph) =>
        node && (
          <div className="-mt-2 flex min-h-0 grow">
            <div className="min-w-0 grow overflow-auto p-6">
              <Diagram graph={graph} selectedId={node.id} onSelect={setSelectedId} />
            </div>
            <aside className="w-64 shrink-0 overflow-y-auto border-l border-line p-4">
              <p className="text-sm text-muted">{t(`agents.knowledge.graph.type.${node.type}`)}</p>
              <h3 className="mb-1 font-semibold wrap-anywhere">{node.label}</h3>
              <Review key={node.id} element={node} editable={editable} />
              <ul className="mt-3 divide-y divide-line border-t border-line">
                {graphNeighbours(graph, node.id, format.compare).map(({ direction, edge, relatedNode }) => (
                  <li key={edge.id} className="py-2">
                    <p className="flex gap-2">
                      <span className="shrink-0 text-muted">
                        {t(`agents.knowledge.graph.${direction}.${edge.predicate}`)}
                      </span>
                      <TextButton className="truncate" onClick={() => setSelectedId(relatedNode.id)}>
                        {relatedNode.label}
                      </TextButton>
                    </p>
                    <Review element={edge} editable={editable} />
                  </li>
                ))}
              </ul>
            </aside>
          </div>
        )
      }
    </AsyncView>
  );
}
