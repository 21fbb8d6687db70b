/*
 * Draws the components that the registry holds for one slot name, each in its own error boundary
 * so that a failure in one spares its neighbours.
 */
import { memo, use } from "react";
import type { SlotName } from "../routes/pageDomain.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { DesktopPageErrorBoundary } from "../tabs/DesktopPageErrorBoundary.tsx";

export const Slot = memo(function Slot({ name }: { readonly name: SlotName }) {
  return use(RegistryContext)
    .slot(name)
    .map((Content, index) => (
      <DesktopPageErrorBoundary key={index}>
        <Content />
      </DesktopPageErrorBoundary>
    ));
});
