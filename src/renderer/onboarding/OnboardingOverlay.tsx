/*
 * Shows the account's current onboarding question and sends each answer on, until the service
 * reports no further step. The progress lives in one query: resuming fills it, and each answer
 * puts the returned progress in its place, which brings up the next question. Every answer first
 * reads the progress again, so that a step finished on another device isn't answered twice. A null
 * progress, or completing the last step, ends the overlay through `onDone`.
 */
import { onboardingProgressFromVisible } from "@corvane/client-sdk/identity/onboarding.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { ProductOnboardingLoadingPage } from "@corvane/product-ui/onboarding/ProductOnboardingLoadingPage.tsx";
import {
  ProductOnboardingPage,
  type OnboardingAnswer,
} from "@corvane/product-ui/onboarding/ProductOnboardingPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { onboardingError } from "./failures.ts";

interface OnboardingOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  readonly onDone: () => void;
  readonly onState: (state: DesktopAuthState) => void;
}

/** Walks the account through its first questions, wherever it stands in them. */
export function OnboardingOverlay({ controller, onDone, onState }: OnboardingOverlayProps) {
  const t = useTranslate();
  const {
    data: current,
    error,
    refetch,
    setData,
  } = useQuery({ key: ["identity", "onboarding"], load: () => controller.resumeOnboarding() });
  // The latest command that went through; it only picks the notice above the next question.
  const [last, setLast] = useState<OnboardingAnswer["command"]>();

  // Compared with null strictly: undefined means that the progress is still loading, and must not
  // end the overlay.
  useEffect(() => {
    if (current === null) onDone();
  }, [current, onDone]);

  const answer = async ({ step, command, selection, purposes }: OnboardingAnswer) => {
    // The page may have been open for long, so the step it shows is checked against the newest one
    // before anything is sent.
    const newest = await controller.resumeOnboarding();
    if (newest?.step !== step) {
      // The newer step is put in place before the error is thrown, so the user sees the message
      // together with the question that is now open. With no step left nothing is thrown, and the
      // effect above calls `onDone`.
      setData(newest);
      if (newest) throw new Error("DESKTOP_ONBOARDING_STEP_STALE");
    } else if (command === "complete") {
      // The new state is handed over before the overlay reports that it is done.
      onState(await controller.completeOnboarding());
      onDone();
    } else if (command === "skip") {
      setData(await controller.skipOnboarding(step));
    } else {
      const waits = step === "RUNTIME_BRANCH" && selection.includes("CLOUD_WAITLIST");
      // Said before the answer is sent: afterwards this question would be gone.
      if (waits && !purposes.includes("CLOUD_AVAILABILITY")) {
        throw new Error("DESKTOP_ONBOARDING_CONSENT_INVALID");
      }
      // The answer goes first and the waitlist second. The progress returned by the later call is
      // the newer one, so for those who wait it is shown instead of `next`.
      const next = await controller.answerOnboarding(step, selection);
      setData(waits ? await controller.joinCloudWaitlist(purposes) : next);
    }
    // Not reached when a call above throws, so a failed answer doesn't bring up a notice that it
    // was saved.
    setLast(command);
  };

  const page = () => {
    // Only errors of the query end up here. Those thrown by `answer` reach the page, which words
    // them with `resolveError` and keeps the question open.
    if (error) {
      return <ProductOnboardingErrorPage error={onboardingError(error, t)} onRetry={refetch} translate={t} />;
    }
    if (!current) return <ProductOnboardingLoadingPage message={t("desktop.onboarding.restoring")} />;
    return (
      <ProductOnboardingPage
        progress={onboardingProgressFromVisible(current)}
        notice={last && (last === "skip" ? "onboarding.notice.skipped" : "onboarding.notice.saved")}
        translate={t}
        onAnswer={answer}
        onLogout={async () => onState(await controller.logout())}
        resolveError={(reason) => onboardingError(reason, t)}
      />
    );
  };
  return <FullWindow>{page()}</FullWindow>;
}
