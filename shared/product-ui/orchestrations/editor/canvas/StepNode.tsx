/*
 * Draws what stands on the canvas: steps, containers that hold other steps, and notes. The node's
 * data comes in through props, while names, summaries and the emptiness of a container are read
 * from stores, because they depend on other nodes too. Steps, and containers that are more than a
 * plain group, hand their data on to Ports together with the editor and the translator they
 * already hold. A step that calls an orchestration also carries the toggle and the preview of what
 * it calls.
 */
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeCardName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { NodeProps } from "@xyflow/react";
import CircleAlert from "lucide-react/icons/circle-alert";
import Lock from "lucide-react/icons/lock";
import Plus from "lucide-react/icons/plus";
import { memo, use } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { cn } from "../../../components/cn.ts";
import { decorativeIcon } from "../../../components/icon.tsx";
import { useStore } from "../../../data/store.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { NodeRunFailure, NodeRunMark } from "../../runs/marks/NodeRunMark.tsx";
import { ResourceNamesContext, useEditor } from "../context.ts";
import { BlocksContext } from "./blocks.ts";
import type { EditorNode, EditorNodeData } from "./flow.ts";
import { NodeIcon } from "./icons.tsx";
import { namedSummary, nodeSummary } from "./nodeSummary.ts";
import { Ports } from "./Ports.tsx";
import { SubflowPreview, SubflowToggle } from "./Subflow.tsx";

/**
 * The name is worked out from all nodes of the definition, so a change to another node can alter
 * it while this node's props stay the same. The store subscription picks that up where the
 * memoised components would not render again.
 */
function useCardName(node: OrchestrationNode): string {
  const t = useTranslate();
  const { session } = useEditor();
  return useStore(session.store, ({ definition }) => nodeCardName(node, definition.nodes, t));
}

function StepContent({ node, hiddenCount }: Pick<EditorNodeData, "node" | "hiddenCount">) {
  const t = useTranslate();
  const names = use(ResourceNamesContext);
  const { session } = useEditor();
  // The summary is taken from the store first and resource names are put in afterwards, since
  // those come from a context and not from the definition.
  const stored = useStore(session.store, ({ definition }) => nodeSummary(node, definition.nodes, t));
  // Hidden nodes take precedence over the settings: with a hiddenCount of 3 the card tells that 3
  // are hidden, with 0 it shows its usual summary.
  const summary =
    hiddenCount > 0 ? t("orchestration.canvas.hidden", { count: hiddenCount }) : namedSummary(stored, names);
  return (
    <>
      <span className="step-node-icon">
        <NodeIcon componentKey={node.componentKey} />
      </span>
      <span className="min-w-0 grow">
        <span className="step-node-name">{useCardName(node)}</span>
        {summary && <span className="step-node-summary">{summary}</span>}
      </span>
      {node.frozen && decorativeIcon(Lock, "size-3.5 self-start text-muted")}
    </>
  );
}

/** Icon, name and most telling setting; further out only the name, then only a block. */
export const StepNode = memo(function StepNode({ data, selected }: NodeProps<EditorNode>) {
  const t = useTranslate();
  const editor = useEditor();
  const isBlock = use(BlocksContext);
  const { node, issue, openPorts, hiddenCount } = data;
  // As a block the node has no room for a preview, so neither the toggle nor the open preview is
  // rendered. The path starts with this node's id, and nested previews append theirs to it.
  const isCall = !isBlock && node.componentKey === "native.orchestration";
  // A false value is turned into undefined for the data attributes, because React would write it
  // out as "false" and a style that asks for the mere presence of the attribute would still match.
  return (
    <div
      data-slot="orchestration-node"
      data-selected={selected || undefined}
      data-issue={issue?.severity}
      data-open={openPorts.length > 0 || undefined}
      className="step-node"
    >
      <div className="step-node-body">
        {!isBlock && <StepContent node={node} hiddenCount={hiddenCount} />}
        <NodeRunMark nodeId={node.id} />
        {isCall && <SubflowToggle node={node} path={[node.id]} />}
      </div>
      {isCall && <SubflowPreview node={node} path={[node.id]} />}
      {issue && (
        <p className="step-node-issue" title={issue.message}>
          {!isBlock && decorativeIcon(CircleAlert, "size-3.5")}
          {!isBlock && <span className="truncate">{issue.message}</span>}
        </p>
      )}
      <NodeRunFailure nodeId={node.id} />
      <Ports {...data} selected={selected} editor={editor} t={t} />
    </div>
  );
});

/** An empty loop says what belongs in it. */
function FirstStepButton({ node }: Pick<EditorNodeData, "node">) {
  const t = useTranslate();
  const { canvas, isEditable, openPalette } = useEditor();
  // Membership is recorded on the children, as groupId, so all canvas nodes are searched for one
  // that names this container.
  const isEmpty = useStore(canvas.store, ({ nodes }) =>
    nodes.every(({ data }) => data.node.groupId !== node.id),
  );
  if (!isEmpty || !isEditable) return undefined;
  return (
    <div className="absolute inset-x-0 top-1/2 grid place-items-center in-data-[detail=blocks]:hidden">
      <Button
        size="compact"
        icon={Plus}
        className="nodrag nopan pointer-events-auto"
        onClick={(event) => {
          // Keeps the click from reaching handlers further up, which would take it for a click on
          // the container.
          event.stopPropagation();
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          // Two coordinate systems meet here. The anchor is on screen, 6 pixels below the button;
          // the position is on the canvas, measured from the container's corner. A container at
          // (100, 200) gets its first step at (124, 264).
          const { x, y } = node.position;
          openPalette({
            anchor: { x: left, y: bottom + 6 },
            position: { x: x + 24, y: y + 64 },
            groupId: node.id,
          });
        }}
      >
        {t("orchestration.canvas.add")}
      </Button>
    </div>
  );
}

export const ContainerNode = memo(function ContainerNode({ data, selected }: NodeProps<EditorNode>) {
  const t = useTranslate();
  const editor = useEditor();
  const { node, issue } = data;
  // A plain group only frames its nodes: it has no ports, no run mark and no button for a first
  // step.
  const isStep = node.componentKey !== "native.group";
  return (
    <div
      data-slot="orchestration-container"
      data-selected={selected || undefined}
      data-issue={issue?.severity}
      className="container-node"
    >
      <div className="container-node-header" title={issue?.message}>
        <NodeIcon componentKey={node.componentKey} />
        <span className="truncate">{useCardName(node)}</span>
        {node.frozen && decorativeIcon(Lock, "size-3.5 text-muted")}
        {issue && decorativeIcon(CircleAlert, "size-3.5 text-warning-ink")}
        {isStep && <NodeRunMark nodeId={node.id} />}
      </div>
      {isStep && <FirstStepButton node={node} />}
      {isStep && <Ports {...data} selected={selected} editor={editor} t={t} />}
    </div>
  );
});

export const NoteNode = memo(function NoteNode({ data: { node }, selected }: NodeProps<EditorNode>) {
  const t = useTranslate();
  // The config value isn't known to be a string, so its type is checked before trim is called.
  // Text made of blanks alone shows the placeholder; other text is shown untrimmed, with its line
  // breaks.
  const { content } = node.config;
  return (
    <div
      data-slot="orchestration-note"
      className={cn(
        "max-h-96 min-h-12 w-54 overflow-hidden rounded-md border border-warning-ink/25 bg-warning-soft px-3 py-2 text-sm whitespace-pre-wrap in-data-[detail=blocks]:text-transparent in-data-[detail=names]:text-xl",
        selected && "outline-2 outline-accent-ink",
      )}
    >
      {typeof content === "string" && content.trim() ? (
        content
      ) : (
        <span className="text-muted">{t("orchestration.canvas.emptyNote")}</span>
      )}
    </div>
  );
});
