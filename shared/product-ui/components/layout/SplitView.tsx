import ArrowLeft from "lucide-react/icons/arrow-left";
import type { ReactNode } from "react";
import { Group, Panel } from "react-resizable-panels";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { cn } from "../cn.ts";
import { ResizeHandle } from "./ResizeHandle.tsx";

interface SplitViewProps {
  /** The list. */
  readonly start: ReactNode;
  /** Its initial width in pixels. */
  readonly startWidth?: number;
  /** Where there is no room for both, the detail takes the list's place, with this way back; the list stands alone while nothing is chosen. */
  readonly onBack?: (() => void) | "nothingChosen";
  /** There is no room for both: the list stands alone, or the detail over it. */
  readonly narrow?: "list" | "detail" | false;
  /** The detail. */
  readonly children: ReactNode;
}

/** A list beside its detail, with a draggable divider. Both keep their place, and so their state, at every width. */
export function SplitView({ start, startWidth = 320, onBack, narrow, children }: SplitViewProps) {
  const t = useTranslate();
  const isChosen = typeof onBack === "function";
  return (
    <div className="@container/split flex min-h-0 min-w-0 grow flex-col">
      {isChosen && (
        <Button
          tone="ghost"
          size="compact"
          icon={ArrowLeft}
          className="mx-3 mt-2 self-start @xl/split:hidden"
          onClick={onBack}
        >
          {t("common.back")}
        </Button>
      )}
      <Group
        className={cn(
          "min-h-0 grow",
          isChosen && "@max-xl/split:*:not-last:hidden! @max-xl/split:*:last:grow!",
          onBack === "nothingChosen" && "@max-xl/split:*:not-first:hidden! @max-xl/split:*:first:grow!",
          // Their widths still add up to that of the view, from which the divider's place is worked out.
          narrow && "relative *:first:grow! *:last:grow-0! *:nth-2:hidden!",
        )}
      >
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
        <Panel
          className={cn(
            "flex h-full flex-col",
            narrow && (narrow === "detail" ? "absolute inset-0 z-2 bg-surface" : "hidden!"),
          )}
        >
          {children}
        </Panel>
      </Group>
    </div>
  );
}
