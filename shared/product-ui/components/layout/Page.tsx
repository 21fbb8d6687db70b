import ArrowLeft from "lucide-react/icons/arrow-left";
import type { ComponentProps, ReactNode } from "react";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useTrackedShellElement } from "../../shell/floating/useTrackedShellElement.ts";
import { IconButton } from "../buttons/IconButton.tsx";
import { cn } from "../cn.ts";

/** The frame of every screen: a `PageHeader`, optionally `Tabs` and a `Toolbar`, then a `PageBody`. */
export const Page = ({ className, ...rest }: ComponentProps<"div">) => (
  <div data-slot="page" className={cn("flex h-full min-h-0 min-w-0 flex-col", className)} {...rest} />
);

interface PageHeaderProps {
  readonly title: ReactNode;
  readonly count?: number | undefined;
  readonly description?: ReactNode;
  /** Before the title, such as an avatar. */
  readonly leading?: ReactNode;
  /** After the title, such as a status badge. */
  readonly meta?: ReactNode;
  /** On the right, with the one primary action last. */
  readonly actions?: ReactNode;
  readonly onBack?: () => void;
  readonly className?: string;
}

export function PageHeader({
  title,
  count,
  description,
  leading,
  meta,
  actions,
  onBack,
  className,
}: PageHeaderProps) {
  const t = useTranslate();
  const format = useFormat();
  const keepClearOfToasts = useTrackedShellElement();
  return (
    <div data-slot="page-header" className={cn("flex shrink-0 items-center gap-3 px-6 pt-5 pb-3", className)}>
      {onBack && (
        <IconButton icon={ArrowLeft} label={t("common.back")} className="-mr-1 -ml-2" onClick={onBack} />
      )}
      {leading}
      <div className="min-w-0 grow">
        <div className="flex min-h-8 items-center gap-2">
          <h1 className="truncate text-xl font-semibold tracking-tight">{title}</h1>
          {count !== undefined && (
            <span className="shrink-0 text-muted tabular-nums">{format.number(count)}</span>
          )}
          {meta}
        </div>
        {description && <p className="line-clamp-2 text-sm text-muted">{description}</p>}
      </div>
      {actions && (
        <div ref={keepClearOfToasts} className="flex shrink-0 items-center gap-2">
          {actions}
        </div>
      )}
    </div>
  );
}

interface ToolbarProps extends ComponentProps<"div"> {
  /** At the right end: view options and bulk actions. */
  readonly end?: ReactNode;
}

/** Search and filters. Selects in it are as wide as their text. */
export function Toolbar({ end, className, children, ...rest }: ToolbarProps) {
  return (
    <div
      data-slot="toolbar"
      className={cn(
        "flex shrink-0 flex-wrap items-center gap-2 px-6 pt-1 pb-3 **:[[role=combobox]]:w-auto **:[[role=combobox]]:max-w-56 [&_:is([role=combobox],[role=searchbox]):not(:hover,:focus-visible)]:border-edge/50",
        className,
      )}
      {...rest}
    >
      {children}
      {end && <div className="ml-auto flex items-center gap-2">{end}</div>}
    </div>
  );
}

interface PageBodyProps extends ComponentProps<"div"> {
  /** Limits the content to a reading column, for settings, forms and documents. */
  readonly narrow?: boolean;
}

/** The scrolling content. A `DataTable` or `VirtualList` placed directly in it scrolls by itself. */
export function PageBody({ narrow = false, className, children, ...rest }: PageBodyProps) {
  return (
    <div
      data-slot="page-body"
      className={cn("flex min-h-0 grow flex-col overflow-y-auto px-6 pt-1 pb-4", className)}
      {...rest}
    >
      {narrow ? (
        <div className="flex w-full max-w-200 shrink-0 grow flex-col gap-7 pt-2 pb-4">{children}</div>
      ) : (
        children
      )}
    </div>
  );
}
