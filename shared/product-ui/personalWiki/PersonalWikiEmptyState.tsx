/*
 * Gives the notes screens one look for having nothing to show: `message` becomes the title and
 * `children` the action, while `embedded` trades the full height for a minimum height that doesn't
 * grow.
 */
import type { ReactNode } from "react";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import type { Icon } from "../components/icon.tsx";

interface PersonalWikiEmptyStateProps {
  readonly icon: Icon;
  readonly message: string;
  readonly description?: string;
  /** Inside a panel it takes less room. */
  readonly embedded?: boolean;
  readonly children?: ReactNode;
}

export const PersonalWikiEmptyState = ({
  icon,
  message,
  description,
  embedded = false,
  children,
}: PersonalWikiEmptyStateProps) => (
  <EmptyState
    icon={icon}
    title={message}
    description={description}
    action={children}
    className={embedded ? "min-h-40 grow-0" : "h-full"}
  />
);
