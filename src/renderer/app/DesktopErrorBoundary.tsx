/*
 * Catches render failures below it, logs them under a fixed code and shows a failure page instead
 * of the children. Nothing here resets the failed flag, so retrying reloads the whole page, which
 * also discards the state that led to the failure.
 */
import { matchLocale } from "@corvane/localization";
import { FailurePage } from "@corvane/product-ui/start/FailurePage.tsx";
import { Component, type ErrorInfo, type ReactNode } from "react";

const CODE = "DESKTOP_PAGE_RENDER_FAILED";

/** A page that breaks says so, in place of an empty window. */
export class DesktopErrorBoundary extends Component<
  { readonly children: ReactNode },
  { readonly failed: boolean }
> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo) {
    console.error(CODE, failure, componentStack);
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <FailurePage locale={matchLocale(navigator.languages)} code={CODE} onRetry={() => location.reload()} />
    );
  }
}
