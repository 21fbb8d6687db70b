import type { ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SkipLink } from "./SkipLink.tsx";

interface ProductWorkbenchShellProps {
  /** "canvas-only" hides the sidebar and gives the tab bar's place to the page. */
  readonly presentation: "default" | "canvas-only";
  readonly sidebarCollapsed: boolean;
  readonly workspaceName: string;
  readonly workspaceSwitcher: ReactNode;
  /** `RailButton`s: the destinations at the top, the tools and the account at the bottom. */
  readonly destinations: ReactNode;
  readonly tools: ReactNode;
  readonly sidebar: ReactNode;
  /** Beside the pages. */
  readonly assistant: ReactNode;
  readonly children: ReactNode;
}

/** The main window below its bars: primary navigation, sidebar, and the sheet that holds the pages. */
export function ProductWorkbenchShell(props: ProductWorkbenchShellProps) {
  const t = useTranslate();
  const canvasOnly = props.presentation === "canvas-only";
  const sidebarHidden = canvasOnly || props.sidebarCollapsed;
  return (
    <div className="workbench-shell flex min-h-0 grow" data-presentation={props.presentation}>
      <nav
        aria-label={t("nav.primary")}
        data-slot="product-primary-navigation"
        className="flex w-(--rail-width) shrink-0 flex-col items-center gap-1.5 overflow-y-auto px-0.5 pt-1.5 pb-3 select-none"
      >
        <div className="mb-1.5">{props.workspaceSwitcher}</div>
        {props.destinations}
        <div className="grow" data-cvn-drag-region="true" />
        {props.tools}
      </nav>
      {!sidebarHidden && <SkipLink />}
      {/* Hidden rather than unmounted: its slots own shortcuts and dialogs. */}
      <nav
        aria-label={t("nav.sidebar")}
        data-slot="product-sidebar"
        hidden={sidebarHidden}
        className="flex w-(--sidebar-width) shrink-0 flex-col border-l border-line select-none"
      >
        <p
          data-cvn-drag-region="true"
          className="flex h-11 shrink-0 items-center px-4.5 pt-1.5 font-semibold"
        >
          <span className="truncate">{props.workspaceName}</span>
        </p>
        <div className="flex min-h-0 grow flex-col gap-4 overflow-y-auto px-2 pt-1 pb-3">{props.sidebar}</div>
      </nav>
      <div className={cn("flex min-w-0 grow pr-2 pb-2", canvasOnly ? "pt-2" : "pt-11")}>
        <div className="relative flex min-w-0 grow gap-2">
          <div
            role="main"
            data-slot="product-canvas"
            className="relative min-w-0 grow overflow-clip rounded-lg border border-line bg-surface shadow-raised"
          >
            {props.children}
          </div>
          {props.assistant}
        </div>
      </div>
    </div>
  );
}
