/*
 * Shows the first-run guide, whose steps are spread over the workbench, collaboration and the
 * home. The answer comes from a query and the step from local progress; a step appears only if the
 * answer calls for its space and that space is the current destination. Next and Back change the
 * step and navigate where a space ends. Completing the guide continues on the home, and skipping
 * it ends it.
 */
import type { FirstRunGuideAnswer } from "@corvane/client-sdk/controlPlane/operations/firstRunGuide.ts";
import { HOME_ROUTE, WORKBENCH_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import {
  FIRST_COLLABORATION_STEP,
  FIRST_HOME_STEP,
  firstRunGuideScope,
  LAST_GUIDE_STEP,
  LAST_HOME_STEP,
  persistLocalWorkbenchFirstRunGuideStep,
  readLocalWorkbenchFirstRunGuideStep,
  todayHomeFirstRunGuideStep,
} from "@corvane/product-ui/guide/guideProgress.ts";
import { adjacentGuideStep } from "@corvane/product-ui/guide/guideSteps.ts";
import { ProductWorkbenchFirstRunGuide } from "@corvane/product-ui/guide/ProductWorkbenchFirstRunGuide.tsx";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { FIRST_RUN_GUIDE_REVISION } from "../../shared/productSettings/firstRunGuideRequests.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";

const onOnline = onWindowEvent("online");

/**
 * The highest range is tested first, since a home step also lies beyond the first collaboration
 * step.
 */
const spaceOf = (step: number) =>
  step >= FIRST_HOME_STEP ? "home" : step >= FIRST_COLLABORATION_STEP ? "collaboration" : "workbench";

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
    // The saved answer goes straight into the query, so the guide need not be read again. After
    // completion the home step makes the effect below navigate; a skipped guide has no such step,
    // so collaboration is left from here.
    onSuccess(record) {
      guide.setData(record);
      if (record.state === "completed") moveTo(FIRST_HOME_STEP);
      else if (destination === "collaboration") void navigatePrimaryRoute(HOME_ROUTE);
    },
  });

  const state = guide.data?.state;
  const space = spaceOf(step);
  // Whoever has completed the guide is shown the home; whoever has skipped it, nothing more.
  const isDue = state === (space === "home" ? "completed" : "pending");
  const shownStep = isDue && destination === space && !exiting ? step : undefined;

  // Storage and state change together, so that a reopened window resumes at the same step. Passing
  // undefined clears the stored progress.
  function moveTo(next: number | undefined) {
    persistLocalWorkbenchFirstRunGuideStep(scope, next);
    setStep(next ?? 1);
  }

  function move(direction: 1 | -1) {
    const next = adjacentGuideStep(step, direction);
    moveTo(next);
    // Here space is still that of the step just left, so these two lines run only when a move
    // crosses the border between workbench and collaboration.
    if (space === "workbench" && next >= FIRST_COLLABORATION_STEP) void exitInfiniteMode();
    if (space === "collaboration" && next < FIRST_COLLABORATION_STEP)
      void navigatePrimaryRoute(WORKBENCH_ROUTE);
  }

  useEffect(() => {
    setFirstRunGuideStep(shownStep);
  }, [setFirstRunGuideStep, shownStep]);
  useEffect(() => {
    // An answered guide needs no progress any more, unless it still has home steps to show.
    if (state && state !== "pending" && todayHomeFirstRunGuideStep(scope) === undefined)
      persistLocalWorkbenchFirstRunGuideStep(scope, undefined);
  }, [scope, state]);

  const leadsHome = isDue && space === "home";
  const wasHome = useRef(false);
  // After completion in collaboration, the first run navigates home, the next one notes the
  // arrival, and a later departure clears the progress instead of pulling the user back.
  const followHome = useEffectEvent(() => {
    if (destination === "home") wasHome.current = true;
    // Whoever goes elsewhere by themselves has seen enough.
    else if (wasHome.current) moveTo(undefined);
    else void navigatePrimaryRoute(HOME_ROUTE);
  });
  useEffect(() => {
    if (leadsHome) followHome();
  }, [leadsHome, destination]);

  if (shownStep === undefined) return undefined;
  return (
    <ProductWorkbenchFirstRunGuide
      step={shownStep}
      busy={finish.isPending}
      onBack={() => move(-1)}
      onNext={() => {
        // The step stays put until the answer is saved, so a failed save leaves the user on the
        // same step to try again.
        if (step === LAST_GUIDE_STEP) finish.mutate("completed");
        else if (step === LAST_HOME_STEP) moveTo(undefined);
        else move(1);
      }}
      onSkip={() => (space === "home" ? moveTo(undefined) : finish.mutate("skipped"))}
    />
  );
}
