/*
 * Plays the onboarding questions against a host whose whole progress is the variable `step`.
 * Handlers move it on as the service would, and a test can set it directly to act as another
 * device. The checks cover which answers are sent, and when the overlay reports that it is done.
 */
import type { OnboardingStep } from "@corvane/client-sdk/identity/onboarding.ts";
import { act } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { pageText, press, show } from "../testing/page.tsx";
import { OnboardingOverlay } from "./OnboardingOverlay.tsx";

const ann = testSignedInState(["design"]);
const onDone = vi.fn<() => void>();
const onState = vi.fn<(state: unknown) => void>();
const answer = vi.fn<(payload: unknown) => void>();
const joinWaitlist = vi.fn<(payload: unknown) => void>();
/**
 * Undefined means that no question is left; `visible` then returns no progress either.
 */
let step: OnboardingStep | undefined;

const visible = () => step && { tenantId: "t", userId: "ann", version: 1, step };
/**
 * Returns a handler, so the step changes when the channel is called and not when the host is set
 * up.
 */
const goTo = (next: OnboardingStep) => () => {
  step = next;
  return visible();
};
const open = (first: OnboardingStep) => {
  step = first;
  const { desktop } = createTestHost({
    "identity:resume-onboarding": visible,
    "identity:skip-onboarding": goTo("USE_CASES"),
    "identity:answer-onboarding": answer,
    "identity:join-cloud-waitlist": joinWaitlist,
    "identity:complete-onboarding": () => ann,
  });
  return show(<OnboardingOverlay controller={desktop.identity} onDone={onDone} onState={onState} />);
};
/**
 * Finds the option by the exact text of its label and clicks the control that belongs to it. A
 * text that matches nothing clicks nothing.
 */
const choose = (label: string) =>
  act(async () => {
    const labels = [...document.querySelectorAll("label")];
    labels.find(({ textContent }) => textContent === label)?.control?.click();
  });

beforeEach(() => {
  vi.clearAllMocks();
  // An answer leads straight to the last step. Joining the waitlist leaves the step alone and
  // returns the progress as it stands.
  answer.mockImplementation(goTo("COMPLETE"));
  joinWaitlist.mockImplementation(visible);
});

test("whoever waits for the cloud agrees to be told of it first, and is done after the last step", async () => {
  await open("RUNTIME_BRANCH");
  await choose("In the cloud (join the waitlist)");
  await press("Next");
  // The first Next is refused before anything is sent. Only with the second box ticked do the
  // answer and the waitlist request go out.
  expect(pageText()).toContain("agree to be told");
  expect(answer).not.toHaveBeenCalled();
  await choose("Tell me when the cloud is available");
  await press("Next");
  expect(answer).toHaveBeenCalledWith({ step: "RUNTIME_BRANCH", values: ["CLOUD_WAITLIST"] });
  expect(joinWaitlist).toHaveBeenCalledWith({ purposes: ["CLOUD_AVAILABILITY"] });
  expect(onDone).not.toHaveBeenCalled();
  await press("Start working");
  expect(onState).toHaveBeenCalledWith(ann);
  expect(onDone).toHaveBeenCalledOnce();
});

test("a step that another device has finished is not answered again", async () => {
  await open("ROLE");
  // Skipping ROLE leads to USE_CASES, whose question is expected next.
  await press("Skip for now");
  expect(pageText()).toContain("What would you like to use Corvane for?");
  await choose("Build software");
  // Another device moves on while this page still shows USE_CASES. The chosen answer must be
  // dropped, and the page must explain why and show the newer step.
  step = "RUNTIME_BRANCH";
  await press("Next");
  expect(answer).not.toHaveBeenCalled();
  expect(pageText()).toContain("finished on another device");
  expect(pageText()).toContain("Where should your agents work?");
  // Nothing is left by the time Skip is pressed, so the overlay is done without skipping anything.
  step = undefined;
  await press("Skip for now");
  expect(onDone).toHaveBeenCalledOnce();
});
