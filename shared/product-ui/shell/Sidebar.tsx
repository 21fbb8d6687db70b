/*
 * Provides the rows and titled groups of a sidebar, together with the count badge that RailButton
 * uses too. Badge and `aria-description` both take their text from `countText`, so what is seen
 * and what is announced agree. Whether a section is open is the caller's state.
 */
import ChevronRight from "lucide-react/icons/chevron-right";
import { useId, type ComponentProps, type ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { decorativeIcon, type Icon } from "../components/icon.tsx";

const MAX_COUNT = 99;

/**
 * 99 stays "99", and 100 becomes "99+".
 */
export const countText = (count: number) => (count > MAX_COUNT ? `${MAX_COUNT}+` : String(count));

/** Its button says the number in its `aria-description`, so that its name stays the same. */
export const CountBadge = ({ count, className }: { readonly count?: number; readonly className?: string }) =>
  count ? (
    <span
      aria-hidden="true"
      className={cn(
        "min-w-4.5 shrink-0 rounded-full bg-accent px-1.25 text-center text-xs font-medium text-on-accent tabular-nums",
        className,
      )}
    >
      {countText(count)}
    </span>
  ) : undefined;

interface SidebarItemProps extends ComponentProps<"button"> {
  readonly icon: Icon;
  readonly label: string;
  readonly active?: boolean;
  /**
   * Zero is treated like undefined: neither badge nor description.
   */
  readonly count?: number;
  /** At the right end, such as a shortcut. */
  readonly trailing?: ReactNode;
}

export function SidebarItem({
  icon,
  label,
  active = false,
  count,
  trailing,
  className,
  ...rest
}: SidebarItemProps) {
  // `rest` carries `onClick` and other button attributes and comes last, so it can override the
  // defaults, `aria-current` included.
  return (
    <button
      type="button"
      aria-current={active ? "page" : undefined}
      aria-description={count ? countText(count) : undefined}
      className={cn(
        "flex h-8 w-full shrink-0 items-center gap-2.5 rounded-md px-2.5 text-left transition-colors hover:bg-fill focus-visible:-outline-offset-2",
        active && "bg-fill font-medium",
        className,
      )}
      {...rest}
    >
      {decorativeIcon(icon, active ? "text-accent-ink" : "text-muted")}
      <span className="grow truncate">{label}</span>
      <CountBadge count={count} />
      {trailing}
    </button>
  );
}

interface SidebarSectionProps {
  readonly title?: string;
  /** Makes the title a button that folds and unfolds the section. */
  readonly onToggle?: () => void;
  /**
   * Affects only the arrow and `aria-expanded`. The children are rendered either way, so the
   * caller has to leave them out of a folded section.
   */
  readonly open?: boolean;
  readonly children: ReactNode;
}

/**
 * `onToggle` needs a `title`, as the title is the button; without one, just the children appear.
 */
export function SidebarSection({ title, onToggle, open = true, children }: SidebarSectionProps) {
  // Links the group to its title, whether that is a button or a paragraph. The link is dropped
  // when there is no title to point to.
  const id = useId();
  return (
    <div role="group" aria-labelledby={title && id} className="flex shrink-0 flex-col gap-px">
      {title && onToggle ? (
        <button
          type="button"
          id={id}
          aria-expanded={open}
          onClick={onToggle}
          className="flex h-6 items-center gap-1 rounded-md px-2.5 text-left text-xs font-medium text-muted hover:text-ink focus-visible:-outline-offset-2"
        >
          <span className="truncate">{title}</span>
          {decorativeIcon(ChevronRight, cn("size-3 transition-transform", open && "rotate-90"))}
        </button>
      ) : (
        title && (
          <p id={id} className="truncate px-2.5 pb-1 text-xs font-medium text-muted">
            {title}
          </p>
        )
      )}
      {children}
    </div>
  );
}
