import { useEffect, useState, type FunctionComponent, type ReactNode } from "react";
import { WaitingPage } from "./WaitingPage.tsx";

/**
 * A screen whose code is read when it is first shown. Until then `fallback` stands in for it.
 * React's own `lazy` would hold back what is ready for up to 300 ms.
 */
export function lazyScreen<Props extends object>(
  load: () => Promise<FunctionComponent<Props>>,
  fallback: ReactNode = <WaitingPage />,
): FunctionComponent<Props> {
  let Screen: FunctionComponent<Props> | undefined;
  return function LazyScreen(props) {
    const [loaded, setLoaded] = useState(Screen !== undefined);
    const [failure, setFailure] = useState<{ readonly reason: unknown }>();
    useEffect(() => {
      if (loaded) return;
      load().then(
        (screen) => {
          Screen = screen;
          setLoaded(true);
        },
        (reason: unknown) => setFailure({ reason }),
      );
    }, [loaded]);
    if (failure) throw failure.reason;
    return Screen ? <Screen {...props} /> : fallback;
  };
}
