/*
 * Draws a graph run as an SVG inside an activity row that starts open. The payload is checked
 * piece by piece, and nodes or edges of the wrong shape are dropped instead of failing the whole
 * picture. `layeredGraphLayout` then supplies the node positions, from which the canvas size and
 * the edge curves are worked out.
 */
import { firstTextField } from "@corvane/client-sdk/text/embeddedJson.ts";
import { layeredGraphLayout } from "@corvane/client-sdk/transcript/runProgress.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchRuntimeEvent } from "@corvane/client-sdk/workbench/history.ts";
import Workflow from "lucide-react/icons/workflow";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ActivityRow } from "./ActivityRow.tsx";
import { ExecutionStatusIcon } from "./ExecutionStatusIcon.tsx";

const NODE = { width: 230, height: 84 };
const MAX_NODES = 200;

/**
 * Anything but an array gives an empty list. Non-records are removed before the cut, so they do
 * not use up the limit, which applies to nodes and edges separately.
 */
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord).slice(0, MAX_NODES) : []);

/** The nodes of a graph run, from the event's `graph`. The picture fits itself to the column, up to its natural size. */
export function GraphRun({ event }: { readonly event: WorkbenchRuntimeEvent }) {
  const t = useTranslate();
  const graph = isRecord(event.payload["graph"]) ? event.payload["graph"] : {};
  const edges = records(graph["edges"]).flatMap(({ from, to }) =>
    isString(from) && isString(to) ? [{ from, to }] : [],
  );
  const nodes = layeredGraphLayout({
    edges,
    nodes: records(graph["nodes"]).flatMap((node) => {
      // A node needs an id, because edges and React keys refer to it. The title falls back to the
      // name and then to the id.
      const id = firstTextField(node, "id");
      return id
        ? [
            {
              id,
              title: firstTextField(node, "title", "name") ?? id,
              status: firstTextField(node, "status") ?? "pending",
            },
          ]
        : [];
    }),
  });
  // Must precede the size calculation: `Math.max` without arguments returns -Infinity.
  if (nodes.length === 0) return null;
  // Positions are top left corners, so the node's own size is added, plus a margin. A rightmost
  // node at x 300 gives 300 + 230 + 36 = 566.
  const width = Math.max(...nodes.map(({ x }) => x)) + NODE.width + 36;
  const height = Math.max(...nodes.map(({ y }) => y)) + NODE.height + 48;
  return (
    <ActivityRow slot="graph-run" icon={Workflow} label={t("desktop.workbench.transcript.graph")} defaultOpen>
      <svg
        viewBox={`0 0 ${width} ${height}`}
        style={{ maxWidth: width }}
        className="max-h-120 w-full rounded-lg bg-canvas"
      >
        {edges.map((edge, index) => {
          // An edge whose end is not among the nodes finds undefined here and is not drawn.
          const [from, to] = [edge.from, edge.to].map((id) => nodes.find((node) => node.id === id));
          // Edges run from the middle of one node's right side to the middle of the other's left
          // side. From (0, 0) to (300, 100) the path starts at 230, 42 and ends at 300, 142, with
          // control points 36 units out so that it leaves and arrives level.
          const middle = NODE.height / 2;
          return (
            from &&
            to && (
              <path
                key={index}
                d={`M${from.x + NODE.width} ${from.y + middle}c36 0 ${to.x - from.x - NODE.width - 36} ${to.y - from.y} ${to.x - from.x - NODE.width} ${to.y - from.y}`}
                className="fill-none stroke-edge"
              />
            )
          );
        })}
        {nodes.map(({ id, title, status, x, y }) => (
          <foreignObject key={id} x={x} y={y} {...NODE}>
            <div className="flex size-full items-center gap-2 rounded-lg border border-line bg-surface px-3 text-lg">
              <ExecutionStatusIcon status={status} />
              <span className="line-clamp-2">{title}</span>
            </div>
          </foreignObject>
        ))}
      </svg>
    </ActivityRow>
  );
}
