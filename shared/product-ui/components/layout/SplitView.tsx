import type { ReactNode } from "react";
import { Group, Panel } from "react-resizable-panels";
import { ResizeHandle } from "./ResizeHandle.tsx";

interface SplitViewProps {
  /** The list. */
  readonly start: ReactNode;
  /** Its initial width in pixels. */
  readonly startWidth?: number;
  /** The detail. */
  readonly children: ReactNode;
}

/** A list beside its detail, with a draggable divider. */
export function SplitView({ start, startWidth = 320, children }: SplitViewProps) {
  return (
    <Group className="min-h-0 grow">
      <Panel
        defaultSize={startWidth}
        minSize={Math.min(220, startWidth)}
        maxSize="60%"
        groupResizeBehavior="preserve-pixel-size"
        className="flex h-full flex-col"
      >
        {start}
      </Panel>
      <ResizeHandle />
      <Panel className="flex h-full flex-col">{children}</Panel>
    </Group>
  );
}
