import { failureCode } from "@corvane/client-sdk/failures.ts";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopApplicationInformation } from "../../shared/requests/app.ts";

/** Long enough to see that trying again did something. */
const RETRY_DELAY_MS = 400;

interface Answer {
  readonly information?: DesktopApplicationInformation;
  readonly failure?: string;
}

/** What the host says of the application. Empty until it answers; a failure is given as its code. */
export function useApplicationInformation(
  app: DesktopBridgeApi["app"],
  firstAnswer = app.info,
): Answer & { readonly retry: () => void } {
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<Answer>({});

  useEffect(() => {
    const ask = async () => {
      try {
        setAnswer({ information: await (attempt === 0 ? firstAnswer() : app.info()) });
      } catch (failure) {
        console.error("DESKTOP_START_FAILED", failure);
        setAnswer({ failure: failureCode(failure) ?? "DESKTOP_START_FAILED" });
      }
    };
    const timer = setTimeout(() => void ask(), attempt === 0 ? 0 : RETRY_DELAY_MS);
    return () => clearTimeout(timer);
  }, [app, firstAnswer, attempt]);

  const retry = () => {
    setAnswer({});
    setAttempt((count) => count + 1);
  };
  return { ...answer, retry };
}
