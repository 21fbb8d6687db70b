/*
 * Lays out pages that stand in for content: one for waiting, one that offers a single action, and
 * one for a page that failed. They build on `StatusPage`, which centres the brand mark above
 * whatever text and buttons they pass. None of them keeps state; what a button does is left to the
 * caller's callback.
 */
import type { ComponentProps, ReactNode } from "react";
import { DesktopBrandMark } from "../brand/DesktopBrandMark.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * `className` is taken out of the props and merged, since in `rest` it would replace the layout
 * classes. Other attributes, such as `role`, reach the section as they are.
 */
function StatusPage({ className, children, ...rest }: ComponentProps<"section">) {
  return (
    <section
      className={cn("flex h-full flex-col items-center justify-center gap-1.5 p-8 text-center", className)}
      {...rest}
    >
      <DesktopBrandMark className="brand-logo feature-icon mb-3 size-12 shrink-0" />
      {children}
    </section>
  );
}

/** It fades in late, so that a short wait shows nothing at all. */
export function LoadingState({ message, retry }: { readonly message: string; readonly retry?: ReactNode }) {
  // With `retry` there is neither fade nor delay, so the way to try again is visible at once.
  return (
    <StatusPage
      role="status"
      className={cn("loading-state", !retry && "animate-fade [animation-delay:200ms]")}
    >
      <strong className="font-normal text-muted">{message}</strong>
      {retry && <div className="mt-3">{retry}</div>}
    </StatusPage>
  );
}

interface FeaturePageProps {
  readonly eyebrow: string;
  readonly title: string;
  /**
   * Cut off after four lines.
   */
  readonly description: string;
  readonly action: string;
  readonly onAction: () => void;
}

export function FeaturePage({ eyebrow, title, description, action, onAction }: FeaturePageProps) {
  return (
    <StatusPage className="feature-page">
      <p className="text-sm text-muted">{eyebrow}</p>
      <h1 className="text-xl font-semibold">{title}</h1>
      <p className="line-clamp-4 max-w-120 text-muted">{description}</p>
      <Button className="mt-3" onClick={onAction}>
        {action}
      </Button>
    </StatusPage>
  );
}

export interface PageErrorActions {
  /**
   * Appears only in the close button's label, so it has no effect when `canClose` is false.
   */
  readonly tabTitle: string;
  readonly canClose: boolean;
  readonly onClose: () => void;
  readonly onGoToWorkItems: () => void;
}

/**
 * Retrying and going to the work items are offered in any case, so a tab that cannot be closed
 * still has a way out. The alert role lets screen readers announce the failure when it appears.
 */
export function PageErrorState({ onRetry, ...actions }: PageErrorActions & { readonly onRetry: () => void }) {
  const t = useTranslate();
  return (
    <StatusPage role="alert" className="page-error-state">
      <h1 className="text-xl font-semibold">{t("desktop.shell.pageUnavailable")}</h1>
      <p className="text-muted">{t("desktop.shell.loadFailed")}</p>
      <div className="page-error-actions mt-3 flex flex-wrap justify-center gap-2">
        <Button size="compact" tone="primary" onClick={onRetry}>
          {t("common.retry")}
        </Button>
        <Button size="compact" onClick={actions.onGoToWorkItems}>
          {t("nav.myWork")}
        </Button>
        {actions.canClose && (
          <Button size="compact" tone="danger" className="max-w-72" onClick={actions.onClose}>
            <span className="truncate">{t("desktop.shell.closeTab", { title: actions.tabTitle })}</span>
          </Button>
        )}
      </div>
    </StatusPage>
  );
}
