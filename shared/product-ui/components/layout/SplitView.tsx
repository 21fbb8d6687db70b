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
  /** Given while a detail is open: where there is no room for both, it takes the list's place, with a way back. */
  readonly onBack?: (() => void) | undefined;
  /** The detail. */
  readonly children: ReactNode;
}

/** A list beside its detail, with a draggable divider. */
export function SplitView({ start, startWidth = 320, onBack, children }: SplitViewProps) {
  const t = useTranslate();
  return (
    <div className="@container/split flex min-h-0 min-w-0 grow flex-col">
      {onBack && (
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
          onBack && "@max-xl/split:*:not-last:hidden! @max-xl/split:*:last:grow!",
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
        <Panel className="flex h-full flex-col">{children}</Panel>
      </Group>
    </div>
  );
}
