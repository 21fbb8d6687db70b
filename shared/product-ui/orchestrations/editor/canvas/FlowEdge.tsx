/*
 * Draws one connection on the canvas, with a label or an insert button at its middle where either
 * applies. FlowEdge picks the path and colour and works out where the label sits; EdgeLabel then
 * places the text and the button at that point through the edge label renderer. The button reports
 * hovering to the canvas and opens the palette with the edge itself, so that the palette knows
 * which two nodes the new one goes between.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { BaseEdge, EdgeLabelRenderer, getSmoothStepPath, type EdgeProps } from "@xyflow/react";
import Plus from "lucide-react/icons/plus";
import { memo, use } from "react";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useIsEdgeTaken } from "../../runs/marks/useEdgeRun.ts";
import { useEditor } from "../context.ts";
import { orchestrationConnectionLabel } from "../validation/labels.ts";
import { BlocksContext } from "./blocks.ts";
import { edgePath } from "./edgePath.ts";
import type { EditorEdge, EditorEdgeData } from "./flow.ts";

const ISSUE = { stroke: "var(--color-danger-ink)" };
/**
 * A taken edge is drawn in this colour even if it also has an issue, since the run mark is tested
 * first where the style is chosen. An edge with neither gets no style prop.
 */
const TAKEN = { stroke: "var(--color-success-ink)" };

interface EdgeLabelProps {
  readonly id: string;
  readonly data: EditorEdgeData;
  readonly at: OrchestrationPoint;
  readonly canInsert: boolean;
}

/** What the edge means, and a way to put something between its nodes. */
function EdgeLabel({ id, data, at, canInsert }: EdgeLabelProps) {
  const t = useTranslate();
  const { session, canvas, isEditable, openPalette } = useEditor();
  // The parameter hides the edge's own id: this one is a node's. A node that can't be found gives
  // an empty name.
  const nameOf = (id: string) => {
    const node = session.definition.nodes.find((each) => each.id === id);
    return node ? nodeName(node, session.definition.nodes, t) : "";
  };
  // Without a labelling node this is undefined and no text is drawn, though the insert button may
  // still be.
  const text = data.labelledBy && orchestrationConnectionLabel(data.labelledBy, data.controlPort, t);
  return (
    <EdgeLabelRenderer>
      <div
        className="absolute flex items-center gap-1"
        style={{ transform: `translate(-50%, -50%) translate(${at.x}px, ${at.y}px)` }}
      >
        {text && (
          <span className="flow-edge-label" title={text}>
            {text}
          </span>
        )}
        {canInsert && isEditable && (
          <button
            type="button"
            aria-label={t("orchestration.canvas.insertBetween", {
              source: nameOf(data.edge.sourceNodeId),
              target: nameOf(data.edge.targetNodeId),
            })}
            aria-description=""
            title={t("orchestration.canvas.insert")}
            className="nodrag nopan pointer-events-auto grid size-5 place-items-center rounded-full bg-accent text-on-accent in-data-[detail=blocks]:hidden hover:bg-accent-strong"
            onMouseEnter={() => canvas.hoverEdge(id)}
            onMouseLeave={() => canvas.hoverEdge(undefined)}
            onClick={({ currentTarget }) => {
              // The palette is anchored in screen coordinates, at the lower left corner of the
              // button, whereas the button itself is placed in canvas coordinates.
              const { left, bottom } = currentTarget.getBoundingClientRect();
              openPalette({ anchor: { x: left, y: bottom }, edge: data.edge });
            }}
          >
            <Plus aria-hidden="true" className="size-3.5" />
          </button>
        )}
      </div>
    </EdgeLabelRenderer>
  );
}

export const FlowEdge = memo(function FlowEdge(props: EdgeProps<EditorEdge>) {
  const { id, data, selected, sourceX, sourceY, targetX, targetY, sourcePosition, targetPosition } = props;
  const isAmongBlocks = use(BlocksContext);
  const isTaken = useIsEdgeTaken(id);
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (!data) return undefined;
  const ends = { source: { x: sourceX, y: sourceY }, target: { x: targetX, y: targetY } };
  // Both ways of finding a path end in the same shape: a path and the point for its label. The
  // smooth step path is the fallback for when edgePath gives nothing.
  let shape = edgePath(ends, data.direction, data.route);
  if (!shape) {
    const [path, x, y] = getSmoothStepPath({
      sourceX,
      sourceY,
      targetX,
      targetY,
      sourcePosition,
      targetPosition,
      borderRadius: 8,
    });
    shape = { path, label: { x, y } };
  }
  // Whether the definition may be edited isn't asked here but in EdgeLabel, so a selected edge
  // without a label still mounts it in a read-only editor, where it shows no button.
  const canInsert = selected === true || data.isActive;
  return (
    <>
      <BaseEdge
        id={id}
        path={shape.path}
        interactionWidth={isAmongBlocks ? 0 : 16}
        {...((isTaken || data.hasIssue) && { style: isTaken ? TAKEN : ISSUE })}
      />
      {(data.labelledBy || canInsert) && (
        <EdgeLabel id={id} data={data} at={shape.label} canInsert={canInsert} />
      )}
    </>
  );
});
