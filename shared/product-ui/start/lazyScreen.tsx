import { useLayoutEffect, useState, type FunctionComponent, type ReactNode } from "react";
import { WaitingPage } from "./WaitingPage.tsx";

type LazyScreen<Props> = FunctionComponent<Props> & {
  /** Reads the code beforehand, so that the screen is there at once. */
  readonly preload: () => Promise<void>;
};

/**
 * A screen, or a part of one, whose code is read when it is first shown. Until then `fallback` stands in for it.
 * React's own `lazy` would hold back what is ready for up to 300 ms.
 */
export function lazyScreen<Props extends object>(
  load: () => Promise<FunctionComponent<Props>>,
  fallback: ReactNode | ((props: Props) => ReactNode) = <WaitingPage />,
): LazyScreen<Props> {
  let Screen: FunctionComponent<Props> | undefined;
  const preload = async () => {
    if (Screen) return;
    const loaded = await load();
    // Another one would begin anew in the place of what is shown already.
    Screen ??= loaded;
  };
  function LazyScreen(props: Props): ReactNode {
    const [loaded, setLoaded] = useState(Screen !== undefined);
    const [failure, setFailure] = useState<{ readonly reason: unknown }>();
    useLayoutEffect(() => {
      if (loaded) return;
      preload().then(
        () => setLoaded(true),
        (reason: unknown) => setFailure({ reason }),
      );
    }, [loaded]);
    if (failure) throw failure.reason;
    if (Screen) return <Screen {...props} />;
    return typeof fallback === "function" ? fallback(props) : fallback;
  }
  return Object.assign(LazyScreen, { preload });
}
