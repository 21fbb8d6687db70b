import { Component, type ErrorInfo, type ReactNode } from "react";

interface Props {
  /** A change gives the children another try. */
  readonly route?: string;
  /** What stands in for failed children; nothing by default. */
  readonly fallback?: (retry: () => void) => ReactNode;
  readonly children: ReactNode;
}

interface State {
  readonly failed: boolean;
  readonly route: string | undefined;
}

/** Keeps a page or slot that fails to render from taking the window with it. */
export class DesktopPageErrorBoundary extends Component<Props, State> {
  override state: State = { failed: false, route: this.props.route };

  static getDerivedStateFromError = () => ({ failed: true });

  static getDerivedStateFromProps = ({ route }: Props, state: State) =>
    route === state.route ? null : { failed: false, route };

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo) {
    console.error("DESKTOP_PAGE_RENDER_FAILED", failure, componentStack);
  }

  readonly #retry = () => this.setState({ failed: false });

  override render() {
    return this.state.failed ? this.props.fallback?.(this.#retry) : this.props.children;
  }
}
