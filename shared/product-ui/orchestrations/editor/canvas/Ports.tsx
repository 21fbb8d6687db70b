import type { Translate } from "@corvane/localization/translator.ts";
import { Handle, Position, useUpdateNodeInternals } from "@xyflow/react";
import { useLayoutEffect, useState, type MouseEvent } from "react";
import { cn } from "../../../components/cn.ts";
import type { EditorTools } from "../context.ts";
import { orchestrationConnectionLabel } from "../validation/labels.ts";
import { BRANCH_SOURCE, branchHandle, MAIN_SOURCE, MAIN_TARGET, type EditorNodeData } from "./flow.ts";
import { cachedPorts } from "./projection.ts";

/** As many as stand beside a node without reaching the next. All are shown while it is selected. */
const MAX_OPEN_WAYS = 4;

interface PortsProps extends EditorNodeData {
  readonly selected: boolean;
  /** Handed on: reading it costs hundreds of nodes as much as a port does. */
  readonly editor: EditorTools;
  readonly t: Translate;
}

/** Edges can be drawn only from and to ports that have been measured, which happens by itself only when a node appears. */
function LaterPorts({ nodeId }: { readonly nodeId: string }) {
  const measure = useUpdateNodeInternals();
  useLayoutEffect(() => {
    measure(nodeId);
    return () => measure(nodeId);
  }, [measure, nodeId]);
  return undefined;
}

/**
 * The points at which edges arrive and leave. All outputs share one, since an edge says by itself what it carries; a
 * node that decides has one more for each way on, which is named below it until an edge takes it.
 */
export function Ports({ node, direction, openPorts, sideInputs, selected, editor, t }: PortsProps) {
  const { isEditable, openPalette } = editor;
  const { inputs, outputs, branches } = cachedPorts(node);
  const [before, after] =
    direction === "DOWN" ? [Position.Top, Position.Bottom] : [Position.Left, Position.Right];
  const chooseNext = (port: string) => (event: MouseEvent) => {
    event.stopPropagation();
    const { left, bottom } = event.currentTarget.getBoundingClientRect();
    if (isEditable) openPalette({ anchor: { x: left, y: bottom }, end: { node, port, side: "after" } });
  };
  const main = outputs.find(({ name }) => name !== "error")?.name;
  const canFail = outputs.some(({ name }) => name === "error");
  const open = branches.filter(({ name }) => selected || openPorts.includes(name));
  const named = selected || open.length <= MAX_OPEN_WAYS ? open : open.slice(0, MAX_OPEN_WAYS - 1);
  const hasTaken = branches.some(({ name }) => !openPorts.includes(name));
  const beside = inputs.filter(({ name }) => name !== MAIN_TARGET && (selected || sideInputs.includes(name)));
  const changing = [...named, ...beside].map(({ name }) => name).join(" ");
  const [first] = useState(changing);
  return (
    <>
      <Handle
        id={MAIN_TARGET}
        type="target"
        position={before}
        isConnectable={isEditable && inputs.length > 0}
        className={cn(inputs.length === 0 && "invisible")}
      />
      {changing !== first && <LaterPorts key={changing} nodeId={node.id} />}
      {beside.map(({ name }) => (
        <Handle
          key={name}
          id={name}
          type="target"
          position={direction === "DOWN" ? Position.Left : Position.Top}
          isConnectable={isEditable}
          className="side-handle"
          title={name}
        />
      ))}
      {branches.length > 0 ? (
        <Handle
          id={BRANCH_SOURCE}
          type="source"
          position={after}
          isConnectable={false}
          role="img"
          aria-label={t(
            branches.some(({ name }) => name === "approved")
              ? "orchestration.connection.outputPort"
              : "orchestration.branches.rules",
          )}
        />
      ) : (
        <Handle
          id={MAIN_SOURCE}
          type="source"
          position={after}
          isConnectable={isEditable && main !== undefined}
          className={cn("next-handle", main === undefined && "invisible")}
          onClick={chooseNext(main ?? MAIN_SOURCE)}
        />
      )}
      {canFail && (
        <Handle
          id="error"
          type="source"
          position={direction === "DOWN" ? Position.Right : Position.Bottom}
          isConnectable={isEditable}
          title={t("orchestration.connection.errorBranch")}
          className="border-danger-ink!"
          onClick={chooseNext("error")}
        />
      )}
      {isEditable && named.length > 0 && (
        <div
          className={cn(
            "absolute z-10 flex gap-1 in-data-[detail=blocks]:hidden in-data-[detail=names]:hidden",
            direction === "DOWN"
              ? // The ways that are taken go on from there, with their names.
                hasTaken
                ? "bottom-0 left-full ml-2 flex-col items-start"
                : "top-full left-1/2 mt-2 -translate-x-1/2"
              : hasTaken
                ? "top-full right-0 mt-2"
                : "top-1/2 left-full ml-2 -translate-y-1/2 flex-col",
          )}
        >
          {named.map(({ name }) => (
            <Handle
              key={name}
              id={branchHandle(name)}
              type="source"
              position={after}
              className="branch-handle"
              onClick={chooseNext(name)}
            >
              <span className="pointer-events-none max-w-24 truncate">
                {orchestrationConnectionLabel(node, name, t)}
              </span>
            </Handle>
          ))}
          {open.length > named.length && (
            <span className="h-5.5 rounded-full border border-line bg-surface px-2 text-xs leading-5 whitespace-nowrap text-muted">
              {t("orchestration.branches.more", { count: open.length - named.length })}
            </span>
          )}
        </div>
      )}
    </>
  );
}
