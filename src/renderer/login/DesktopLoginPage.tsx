import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductLoginPage } from "@corvane/product-ui/login/ProductLoginPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { useCallback, useLayoutEffect, useMemo, useRef } from "react";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { authError } from "./failures.ts";
import { loginPorts, type LoginController } from "./ports.ts";

interface DesktopLoginPageProps {
  readonly controller: LoginController;
  /** Shown when the page opens, as after the session was lost. */
  readonly initialError?: string | undefined;
  readonly onAuthenticated: (state: SignedInState) => void;
}

export function DesktopLoginPage({ controller, initialError, onAuthenticated }: DesktopLoginPageProps) {
  const translate = useTranslate();
  const resolveError = useCallback((failure: unknown) => authError(failure, translate), [translate]);

  // A sign-in that is under way ends at whoever waits for it by then.
  const newest = useRef(onAuthenticated);
  useLayoutEffect(() => {
    newest.current = onAuthenticated;
  }, [onAuthenticated]);
  const ports = useMemo(
    // oxlint-disable-next-line react/refs -- Read when a sign-in ends, not now.
    () => loginPorts(controller, (state) => newest.current(state)),
    [controller],
  );

  return (
    <FullWindow>
      <ProductLoginPage
        translate={translate}
        resolveError={resolveError}
        {...ports}
        {...(initialError === undefined ? {} : { initialError })}
      />
    </FullWindow>
  );
}
