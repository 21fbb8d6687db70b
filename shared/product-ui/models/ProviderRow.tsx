/*
 * Lays out one provider as a row whose logo, name and description form a single button that opens
 * it. Badges and controls stand beside that button, not inside it, so using a control doesn't also
 * open the provider, and no button is nested in another.
 */
import type { ReactNode } from "react";
import { ModelProviderLogo } from "./ModelProviderLogo.tsx";

interface ProviderRowProps {
  readonly provider: string;
  /**
   * Without it, the logo is the one that belongs to the provider.
   */
  readonly logo?: string | undefined;
  readonly name: string;
  readonly description: string;
  readonly badges?: ReactNode;
  readonly onOpen: () => void;
  /** Its controls. */
  readonly children: ReactNode;
}

export const ProviderRow = ({
  provider,
  logo,
  name,
  description,
  badges,
  onOpen,
  children,
}: ProviderRowProps) => (
  <div role="group" aria-label={name} className="flex min-h-14 items-center gap-3 pr-3 pl-4">
    <button
      type="button"
      onClick={onOpen}
      className="group flex min-w-0 grow items-center gap-3 rounded-md py-2 text-left"
    >
      <ModelProviderLogo provider={provider} src={logo} />
      <span className="min-w-0">
        <span className="block truncate font-medium group-hover:text-accent-ink">{name}</span>
        <span className="block truncate text-sm text-muted">{description}</span>
      </span>
    </button>
    {badges}
    {children}
  </div>
);
