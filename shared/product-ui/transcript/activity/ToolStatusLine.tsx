import { cn } from "../../components/cn.ts";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";

interface ToolStatusLineProps {
  readonly icon: Icon;
  readonly title: string;
  /** A figure or a word after the title. */
  readonly status?: string | undefined;
  readonly kind: string;
  readonly state: string;
  /** It is going on right now. */
  readonly active: boolean;
  readonly typography?: "conversation" | "panel";
  readonly className?: string;
}

/** One quiet row that says what is going on, or has just happened. */
export function ToolStatusLine({
  icon,
  title,
  status,
  kind,
  state,
  active,
  typography = "conversation",
  className,
}: ToolStatusLineProps) {
  return (
    <div
      role="status"
      data-kind={kind}
      data-state={state}
      data-shimmer={active}
      data-typography={typography}
      className={cn(
        "flex min-h-7 min-w-0 items-center gap-2 text-sm text-muted",
        typography === "panel" && "text-xs",
        className,
      )}
    >
      {decorativeIcon(icon, cn("size-3.5 shrink-0", active && "animate-shimmer"))}
      <span title={title} className="min-w-0 break-words">
        {title}
      </span>
      {status && <span className="ml-auto shrink-0 text-xs tabular-nums">{status}</span>}
    </div>
  );
}
