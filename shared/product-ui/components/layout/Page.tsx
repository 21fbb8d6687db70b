import ArrowLeft from "lucide-react/icons/arrow-left";
import type { ComponentProps, ReactNode } from "react";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useTrackedShellElement } from "../../shell/floating/useTrackedShellElement.ts";
import { IconButton } from "../buttons/IconButton.tsx";
import { cn } from "../cn.ts";

/** The frame of every screen: a `PageHeader`, optionally `Tabs` and a `Toolbar`, then a `PageBody`. */
export const Page = ({ className, ...rest }: ComponentProps<"div">) => (
  <div
    data-slot="page"
    className={cn("flex h-full min-h-0 min-w-0 flex-col enlarged:overflow-y-auto", className)}
    {...rest}
  />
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
    <div
      data-slot="page-header"
      className={cn("flex shrink-0 flex-wrap items-center gap-x-3 gap-y-2 px-6 pt-5 pb-3", className)}
    >
      {/* Actions that would leave the title less than this go below it. */}
      <div className="flex min-w-0 grow basis-56 items-center gap-3">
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
      </div>
      {actions && (
        <div
          ref={keepClearOfToasts}
          className="ml-auto flex max-w-full flex-wrap items-center justify-end gap-2"
        >
          {actions}
        </div>
      )}
    </div>
  );
}

interface ListHeaderProps extends Pick<PageHeaderProps, "title" | "count" | "onBack"> {
  /** The one primary action. */
  readonly action?: ReactNode;
}

/** The header of a page that is a list beside its detail, above the list. */
export function ListHeader({ title, count, action, onBack }: ListHeaderProps) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <div className="flex shrink-0 items-center gap-2 px-4 pt-5 pb-3">
      {onBack && <IconButton icon={ArrowLeft} label={t("common.back")} className="-ml-2" onClick={onBack} />}
      <h1 className="flex min-h-8 min-w-0 items-center text-xl font-semibold tracking-tight">
        <span className="truncate">{title}</span>
      </h1>
      {count !== undefined && <span className="text-muted tabular-nums">{format.number(count)}</span>}
      <div className="ml-auto shrink-0">{action}</div>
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
