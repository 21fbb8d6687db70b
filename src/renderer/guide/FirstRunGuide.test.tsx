/*
 * Runs the guide in a fake shell and checks where it leads and what remains of its stored step.
 * Both tests begin at the last step before the answer, where one press completes or skips the
 * guide. Showing it again with the same key keeps the component's state, while another key mounts
 * it afresh, as a reopened window would.
 */
import {
  firstRunGuideScope,
  LAST_GUIDE_STEP,
  persistLocalWorkbenchFirstRunGuideStep,
  todayHomeFirstRunGuideStep,
} from "@corvane/product-ui/guide/guideProgress.ts";
import { expect, onTestFinished, test } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, screen, show, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { FirstRunGuide } from "./FirstRunGuide.tsx";

const scope = firstRunGuideScope(testSignedInState(["design"]).actorId, "design");

function open() {
  let state: "pending" | "completed" | "skipped" = "pending";
  const { bridge } = fakeBridge({
    productSettings: {
      firstRunGuide(_workspaceId, _actorId, revision, answer) {
        // A call without an answer only reads, so it returns the state that an earlier answer
        // left.
        state = answer ?? state;
        return { revision, state };
      },
    },
  });
  // Stored before the first render, because the guide reads its step only once, when it mounts.
  persistLocalWorkbenchFirstRunGuideStep(scope, LAST_GUIDE_STEP);
  // The stored step outlives the component and would otherwise reach the next test.
  onTestFinished(() => persistLocalWorkbenchFirstRunGuideStep(scope, undefined));
  const { at, navigation } = fakeShell();
  const goTo = (route: string, key = "first") => show(at(route, <FirstRunGuide key={key} />), { bridge });
  return { goTo, navigation };
}

test("a completed guide ends on the home, also after the window was closed on the way", async () => {
  const { goTo, navigation } = open();
  await goTo("/inbox");
  await screen.findByText("Keep your work in tabs");
  await press("Next");
  await waitFor(() => expect(navigation.navigatePrimaryRoute.mock.calls).toEqual([["/home"]]));
  await goTo("/projects", "reopened");
  await waitFor(() => expect(navigation.navigatePrimaryRoute).toHaveBeenCalledTimes(2));
  // The key stays "reopened" from here on, so the guide remembers that it has been on the home
  // when the inbox opens next.
  await goTo("/home", "reopened");
  await screen.findByText("Start your day here");

  // Whoever goes elsewhere by themselves is left alone.
  await goTo("/inbox", "reopened");
  expect(navigation.navigatePrimaryRoute).toHaveBeenCalledTimes(2);
  expect(todayHomeFirstRunGuideStep(scope)).toBeUndefined();
});

test("a skipped guide says nothing more on the home", async () => {
  const { goTo, navigation } = open();
  await goTo("/inbox");
  await screen.findByText("Keep your work in tabs");
  await press("Skip the tour");
  await waitFor(() => expect(navigation.navigatePrimaryRoute).toHaveBeenCalledWith("/home"));
  await goTo("/home");
  expect(document.querySelector("[data-slot=first-run-guide]")).toBeNull();
});
