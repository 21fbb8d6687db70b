/*
 * Builds the page components of overlay routes from one factory: each requests its overlay and
 * then navigates to the "my work" page, with a scope if it was given one.
 */
import { productMyWorkHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import type { MessageKey } from "@corvane/localization";
import { useEffect, useRef } from "react";
import { useTranslate } from "../i18n/useTranslate.ts";
import { requestProductQuickCreate } from "./quickCreateRequests.ts";
import { requestProductSearch } from "./searchRequests.ts";

interface RouteBridgeProps {
  readonly onNavigate: (href: string) => void;
  readonly workspaceSlug: string;
}

/** The page of a route that stands for an overlay: opens it, and leaves a real page behind it. */
function routeBridge(request: () => void, title: MessageKey, scope?: string) {
  return function RouteBridge({ onNavigate, workspaceSlug }: RouteBridgeProps) {
    const t = useTranslate();
    const handled = useRef(false);
    useEffect(() => {
      // Keeps a rerun of the effect, as after a new onNavigate, from requesting the overlay twice.
      if (handled.current) return;
      handled.current = true;
      request();
      onNavigate(productMyWorkHref(workspaceSlug, scope));
    }, [onNavigate, workspaceSlug]);
    return (
      <div aria-busy="true" className="grid h-full place-items-center text-muted">
        {t(title)}
      </div>
    );
  };
}

/**
 * Called once at module level. A component made anew during a render would be a different type
 * each time, so React would remount it and `handled` would be lost.
 */
export const ProductSearchRouteBridge = routeBridge(requestProductSearch, "quickActions.searchTitle");
export const ProductQuickCreateRouteBridge = routeBridge(
  requestProductQuickCreate,
  "quickActions.createTitle",
  "created",
);
