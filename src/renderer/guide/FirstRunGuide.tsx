import type { FirstRunGuideAnswer } from "@corvane/client-sdk/controlPlane/operations/firstRunGuide.ts";
import { HOME_ROUTE, WORKBENCH_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import {
  FIRST_COLLABORATION_STEP,
  firstRunGuideScope,
  LAST_GUIDE_STEP,
  persistLocalWorkbenchFirstRunGuideStep,
  readLocalWorkbenchFirstRunGuideStep,
} from "@corvane/product-ui/guide/guideProgress.ts";
import { adjacentGuideStep } from "@corvane/product-ui/guide/guideSteps.ts";
import { ProductWorkbenchFirstRunGuide } from "@corvane/product-ui/guide/ProductWorkbenchFirstRunGuide.tsx";
import { useEffect, useState } from "react";
import { FIRST_RUN_GUIDE_REVISION } from "../../shared/productSettings/firstRunGuideRequests.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";

const onOnline = onWindowEvent("online");

/** The control plane knows whether a member has answered the guide; how far they got stays on this desktop. */
export function FirstRunGuide() {
  const { productSettings } = useBridge();
  const { actorId } = useAccount();
  const workspaceId = useWorkspace().id;
  const { destination, exiting } = useShellState();
  const { navigatePrimaryRoute, exitInfiniteMode } = useNavigation();
  const { setFirstRunGuideStep } = useShell();
  const scope = firstRunGuideScope(actorId, workspaceId);
  const [step, setStep] = useState(() => readLocalWorkbenchFirstRunGuideStep(scope) ?? 1);

  const request = (answer?: FirstRunGuideAnswer) =>
    productSettings.firstRunGuide(workspaceId, actorId, FIRST_RUN_GUIDE_REVISION, answer);
  const guide = useQuery({ key: ["firstRunGuide"], load: () => request(), invalidateOn: [onOnline] });
  const finish = useMutation((answer: FirstRunGuideAnswer) => request(answer), {
    errors: { fallback: "guide.saveFailed" },
    onSuccess(record) {
      guide.setData(record);
      if (destination === "collaboration") void navigatePrimaryRoute(HOME_ROUTE);
    },
  });

  const state = guide.data?.state;
  const space = step < FIRST_COLLABORATION_STEP ? "workbench" : "collaboration";
  const shownStep = state === "pending" && destination === space && !exiting ? step : undefined;

  useEffect(() => setFirstRunGuideStep(shownStep), [setFirstRunGuideStep, shownStep]);
  useEffect(() => {
    if (state && state !== "pending") persistLocalWorkbenchFirstRunGuideStep(scope, undefined);
  }, [scope, state]);

  function move(direction: 1 | -1) {
    const next = adjacentGuideStep(step, direction);
    persistLocalWorkbenchFirstRunGuideStep(scope, next);
    setStep(next);
    if (space === "workbench" && next >= FIRST_COLLABORATION_STEP) void exitInfiniteMode();
    if (space === "collaboration" && next < FIRST_COLLABORATION_STEP)
      void navigatePrimaryRoute(WORKBENCH_ROUTE);
  }

  if (shownStep === undefined) return undefined;
  return (
    <ProductWorkbenchFirstRunGuide
      step={shownStep}
      busy={finish.isPending}
      onBack={() => move(-1)}
      onNext={() => (step === LAST_GUIDE_STEP ? finish.mutate("completed") : move(1))}
      onSkip={() => finish.mutate("skipped")}
    />
  );
}
