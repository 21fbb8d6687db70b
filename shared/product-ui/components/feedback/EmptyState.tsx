/*
 * Fills an area that has no content with an icon, a title and perhaps a way on, and offers a
 * variant that asks for a choice. The two work together through `data-slot`, by which the variant
 * finds out whether the page already shows an empty or loading state.
 */
import Inbox from "lucide-react/icons/inbox";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";
import { decorativeIcon, type Icon } from "../icon.tsx";

interface EmptyStateProps extends ComponentProps<"div"> {
  readonly icon?: Icon;
  readonly title: string;
  readonly description?: ReactNode;
  /** The button that fills it. */
  readonly action?: ReactNode;
}

export function EmptyState({
  icon = Inbox,
  title,
  description,
  action,
  className,
  ...rest
}: EmptyStateProps) {
  // `rest` has to come after `data-slot`: `ChoiceState` replaces the slot that way. Under the name
  // "empty-state" it would match its own `:has` condition and stay invisible on the page.
  return (
    <div
      data-slot="empty-state"
      className={cn("flex grow flex-col items-center justify-center px-6 py-12 text-center", className)}
      {...rest}
    >
      <div className="mb-3 grid size-10 place-items-center rounded-lg bg-fill text-muted">
        {decorativeIcon(icon, "size-5")}
      </div>
      <p className="max-w-96 font-medium text-balance">{title}</p>
      {description && <p className="mt-1 max-w-96 text-sm text-balance text-muted">{description}</p>}
      {action && <div className="mt-4 flex gap-2">{action}</div>}
    </div>
  );
}

/** Asks to choose from the list beside it, once that has loaded and unless it is empty and says so itself. */
export const ChoiceState = ({ className, ...rest }: EmptyStateProps) => (
  <EmptyState
    data-slot="choice-state"
    className={cn(
      "in-[[data-slot=page]:has([data-slot=empty-state],[role=status][aria-busy=true])]:invisible",
      className,
    )}
    {...rest}
  />
);
