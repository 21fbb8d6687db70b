/*
 * Shows the graph of a called orchestration beside the node that calls it, and lets calls within
 * that graph be opened in turn. The toggle writes preview ids to the editor's view state, and the
 * preview reads them there to decide whether it is open. An open preview loads the called contract
 * and draws its graph, whose nodes carry toggles and previews of their own, so the components
 * recurse. Two lists travel down with them: the path of node ids, from which the preview ids are
 * made, and the orchestrations already entered, which ends the recursion.
 */
import { calledOrchestration } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationTemplateGraph } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { nodeCardName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import X from "lucide-react/icons/x";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../../components/feedback/AsyncView.tsx";
import { useStore } from "../../../data/store.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../../context.ts";
import { fitFlowPreviewViewport } from "../../layout/previewFrame.ts";
import { useEditor } from "../context.ts";
import { orchestrationConnectionLabel } from "../validation/labels.ts";
import { edgePath } from "./edgePath.ts";
import { defaultNodeSize, NODE_WIDTH } from "./geometry.ts";
import { NodeIcon } from "./icons.tsx";
import { nodeSummary } from "./nodeSummary.ts";
import { toCanvasEdges } from "./projection.ts";
import { excludeOwnScopeEntries, subflowPreviewId } from "./scopes.ts";

const PREFERRED_WIDTH = 320;

function PreviewGraph({
  graph,
  path,
  ancestors,
}: {
  readonly graph: OrchestrationTemplateGraph;
  /**
   * Ids of the calling nodes from the canvas inwards, the last being the node whose preview this
   * is.
   */
  readonly path: readonly string[];
  /**
   * Includes the orchestration drawn here, so a node in it that calls it again gets no toggle.
   */
  readonly ancestors: readonly string[];
}) {
  const t = useTranslate();
  const { nodes, viewport } = graph;
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const frame = fitFlowPreviewViewport(nodes, NODE_WIDTH, PREFERRED_WIDTH);
  const direction = viewport.layoutDirection ?? "DOWN";
  // Finds the point where an edge leaves or meets a node, from its default size, as nothing is
  // measured here. For a node of 200 by 60 at (100, 50), edges going down leave at (200, 110) and
  // arrive at (200, 50); otherwise they leave at (300, 80) and arrive at (100, 80).
  const end = ({ position, ...node }: OrchestrationNode, isSource: boolean) => {
    const { width, height } = defaultNodeSize(node);
    return direction === "DOWN"
      ? { x: position.x + width / 2, y: position.y + (isSource ? height : 0) }
      : { x: position.x + (isSource ? width : 0), y: position.y + height / 2 };
  };
  return (
    <div className="relative" style={{ width: frame.width, height: frame.height }}>
      <div
        className="absolute origin-top-left"
        style={{ transform: `translate(${frame.x}px, ${frame.y}px) scale(${frame.zoom})` }}
      >
        <svg aria-hidden="true" className="absolute size-px overflow-visible">
          {toCanvasEdges(graph).map(({ id, source, target, data: { controlPort } }) => {
            const [from, to] = [byId.get(source), byId.get(target)];
            const shape =
              from && to && edgePath({ source: end(from, true), target: end(to, false) }, direction);
            // Skips an edge if one of its nodes isn't in the graph or edgePath finds no way.
            // Unlike on the canvas, there is no fallback path.
            if (!shape) return undefined;
            const label = orchestrationConnectionLabel(from, controlPort, t);
            return (
              <g key={id}>
                <path d={shape.path} fill="none" stroke="var(--color-edge)" strokeWidth={1.5} />
                {label && (
                  <text {...shape.label} dy={-6} textAnchor="middle" className="fill-muted text-xs">
                    {label}
                  </text>
                )}
              </g>
            );
          })}
        </svg>
        {nodes.map((node) => (
          <div
            key={node.id}
            className="step-node absolute!"
            style={{ left: node.position.x, top: node.position.y }}
          >
            <div className="step-node-body">
              <span className="step-node-icon">
                <NodeIcon componentKey={node.componentKey} />
              </span>
              <span className="min-w-0 grow">
                <span className="step-node-name">{nodeCardName(node, nodes, t)}</span>
                <span className="step-node-summary">{nodeSummary(node, nodes, t)}</span>
              </span>
              <SubflowToggle node={node} path={[...path, node.id]} ancestors={ancestors} graph={graph} />
            </div>
            <SubflowPreview node={node} path={[...path, node.id]} ancestors={ancestors} />
          </div>
        ))}
      </div>
    </div>
  );
}

interface SubflowProps {
  readonly node: OrchestrationNode;
  /**
   * Ends with the id of the node itself. The same orchestration called from two nodes thus has two
   * paths, and each preview opens on its own.
   */
  readonly path: readonly string[];
  /** The orchestrations that are looked into already: one that calls itself isn't opened again and again. */
  readonly ancestors?: readonly string[] | undefined;
}

export function SubflowToggle({
  node,
  path,
  ancestors = [],
  graph,
}: SubflowProps & { readonly graph?: OrchestrationTemplateGraph }) {
  const t = useTranslate();
  const { view, session } = useEditor();
  const called = calledOrchestration(node);
  // If B calls C and C calls B, the preview of C has the ancestors B and C, so its node that calls
  // B offers nothing to open.
  if (called === undefined || ancestors.includes(called)) return undefined;
  const id = subflowPreviewId(path);
  const toggle = () => {
    // Read at the time of the click, not subscribed to, so the toggle doesn't render again
    // whenever some preview opens or closes.
    const { openSubflows } = view.get();
    // Closing takes out this id alone. Ids of previews nested in it may stay in the list, but they
    // aren't rendered while the one around them is closed.
    if (openSubflows.includes(id))
      return view.set({ openSubflows: openSubflows.filter((each) => each !== id) });
    // Collects the open previews that have to close. The node is looked up in the graph it stands
    // in: the preview's graph if one was handed over, otherwise the definition being edited. The
    // path without its last id names that surrounding place.
    const outside = excludeOwnScopeEntries(
      {
        ownerId: id,
        sourceNode: node,
        path: path.slice(0, -1),
        sourceDefinition: graph ?? session.store.get().definition,
      },
      new Map(openSubflows.map((each) => [each, true])),
    );
    // The one that this node stands in stays. All others would lie over what is opened now.
    for (let depth = 1; depth < path.length; depth += 1)
      outside.delete(subflowPreviewId(path.slice(0, depth)));
    // For the path [a, b, c] the loop has taken the ids of [a] and [a, b] out of the closing set,
    // so both previews around this node survive. A node directly on the canvas has a path of one
    // id, and the loop doesn't run.
    view.set({ openSubflows: [...openSubflows.filter((each) => !outside.has(each)), id] });
  };
  return (
    <IconButton
      size="compact"
      icon={ChevronRight}
      label={t("orchestration.canvas.lookInside")}
      className="nodrag nopan -mr-1.5"
      onClick={(event) => {
        // The button sits inside a node, so the click would otherwise bubble up to it.
        event.stopPropagation();
        toggle();
      }}
    />
  );
}

/** What a called orchestration does, beside the node that calls it; only to be looked at. */
export function SubflowPreview({ node, path, ancestors = [] }: SubflowProps) {
  const { view } = useEditor();
  const id = subflowPreviewId(path);
  const isOpen = useStore(view, (state) => state.openSubflows.includes(id));
  const called = calledOrchestration(node);
  // An id can still be listed as open when the node no longer calls anything; then nothing is
  // shown.
  if (!isOpen || called === undefined) return undefined;
  return (
    <OpenSubflow
      orchestrationId={called}
      path={path}
      ancestors={[...ancestors, called]}
      onClose={() => view.set({ openSubflows: view.get().openSubflows.filter((each) => each !== id) })}
    />
  );
}

/**
 * Kept apart from SubflowPreview so that the contract is queried only once a preview is open: a
 * hook couldn't follow the early return there.
 */
function OpenSubflow({
  orchestrationId,
  path,
  ancestors,
  onClose,
}: {
  readonly orchestrationId: string;
  readonly path: readonly string[];
  readonly ancestors: readonly string[];
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const contract = useQuery({
    key: ["orchestrations", "contract", orchestrationId],
    load: () => api.loadCallContract(orchestrationId, locale),
  });
  // The header stands outside the AsyncView, so the preview can be closed while the contract is
  // loading or after it failed. Until the name is known, the section is labelled with the toggle's
  // text.
  return (
    <section
      data-slot="subflow-preview"
      aria-label={contract.data?.name ?? t("orchestration.canvas.lookInside")}
      className="nodrag absolute top-0 left-full ml-6 min-w-72 cursor-default rounded-lg border border-line bg-canvas shadow-overlay"
    >
      <header className="flex h-10 items-center border-b border-line pr-1 pl-3">
        <span className="grow truncate font-medium">{contract.data?.name}</span>
        <IconButton size="compact" icon={X} label={t("common.close")} onClick={onClose} />
      </header>
      <AsyncView query={contract} errors={{ fallback: "orchestration.canvas.subflowUnavailable" }}>
        {({ graph }) => <PreviewGraph graph={graph} path={path} ancestors={ancestors} />}
      </AsyncView>
    </section>
  );
}
