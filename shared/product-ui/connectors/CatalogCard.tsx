/*
 * Lays out one catalog entry as a list item with icon, name, description and an action at the
 * side. It holds no state, and the caller supplies the button.
 */
import type { ReactNode } from "react";
import { ConnectorIcon } from "./ConnectorIcon.tsx";

interface CatalogCardProps {
  readonly catalogId: string;
  readonly name: string;
  readonly description: string;
  readonly badge?: ReactNode;
  readonly action: ReactNode;
  readonly children?: ReactNode;
}

/**
 * Renders an li, so the parent has to be a list. Passing catalogId to the icon makes it show a
 * glyph, never an initial.
 */
export function CatalogCard({ catalogId, name, description, badge, action, children }: CatalogCardProps) {
  return (
    <li aria-label={name} className="flex gap-3 rounded-lg border border-line bg-surface p-3">
      <ConnectorIcon id={catalogId} name={name} catalogId={catalogId} className="size-9" />
      <div className="min-w-0 grow">
        <div className="flex flex-wrap items-center gap-x-2">
          <h3 className="truncate font-medium">{name}</h3>
          {badge}
        </div>
        <p className="text-sm text-muted">{description}</p>
        {children}
      </div>
      <div className="flex shrink-0 flex-col items-end gap-1">{action}</div>
    </li>
  );
}
