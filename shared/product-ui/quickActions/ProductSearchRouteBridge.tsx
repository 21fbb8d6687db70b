/*
 * Asks for the search palette once and then moves on to the workspace's "my work" page, showing a
 * busy placeholder until that happens.
 */
import { productMyWorkHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import { useEffect, useRef } from "react";
import { useTranslate } from "../i18n/useTranslate.ts";
import { requestProductSearch } from "./searchRequests.ts";

interface ProductSearchRouteBridgeProps {
  readonly onNavigate: (href: string) => void;
  readonly workspaceSlug: string;
}

/** The page of the `/search` route: opens the palette, and leaves a real page behind it. */
export function ProductSearchRouteBridge({ onNavigate, workspaceSlug }: ProductSearchRouteBridgeProps) {
  const t = useTranslate();
  const handled = useRef(false);
  useEffect(() => {
    // The effect runs again when onNavigate or the slug changes, and twice on mount in React's
    // development strict mode; the ref keeps that from opening the palette a second time.
    if (handled.current) return;
    handled.current = true;
    requestProductSearch();
    onNavigate(productMyWorkHref(workspaceSlug));
  }, [onNavigate, workspaceSlug]);
  return (
    <div aria-busy="true" className="grid h-full place-items-center text-muted">
      {t("quickActions.searchTitle")}
    </div>
  );
}
