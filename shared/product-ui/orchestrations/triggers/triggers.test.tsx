/*
 * Renders the switch for a trigger that runs as "ada" on a screen whose actor is "ben", and counts
 * the calls that reach updateTrigger. Switching on must wait for the answer to a dialog, while
 * switching off must go straight through.
 */
import type { OrchestrationTrigger } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor, within } from "../../../../src/renderer/testing/page.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { TriggerSwitch } from "./triggerActions.tsx";

/**
 * runAsActorId differs from the actor in the test's context, which is what brings up the question.
 * The test sets `enabled` itself.
 */
const trigger: OrchestrationTrigger = {
  id: "t",
  version: 1,
  definitionId: "o",
  orchestrationName: "News",
  type: "CRON",
  enabled: false,
  configuration: { expression: "0 0 9 * * *" },
  timezone: "UTC",
  misfirePolicy: "SKIP",
  maxCatchUp: 1,
  runAsActorId: "ada",
  createdBy: "ada",
  createdAt: "",
  updatedAt: "",
};

test("whoever would take over a colleague's schedule is asked first, and not for switching it off", async () => {
  const updateTrigger = vi.fn(async () => ({}));
  const context = { actorId: "ben", api: { updateTrigger } } as unknown as OrchestrationsScreen;
  // The key differs between on and off, so React can't carry the state of one switch over to the
  // other.
  const open = (enabled: boolean) =>
    show(
      <OrchestrationsScreenContext value={context}>
        <TriggerSwitch key={String(enabled)} trigger={{ ...trigger, enabled }} canEdit />
      </OrchestrationsScreenContext>,
      { toasts: true },
    );
  await open(false);
  await user.click(screen.getByRole("switch"));
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Cancel" }));
  // Cancelling ends the change before its command is sent.
  expect(updateTrigger).not.toHaveBeenCalled();
  await user.click(screen.getByRole("switch"));
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Run as me" }));
  // The command goes out after the dialog's promise has resolved, hence the waiting.
  await waitFor(() => expect(updateTrigger).toHaveBeenCalledOnce());
  await open(true);
  await user.click(screen.getByRole("switch"));
  // No dialog is answered here, so the second call can arrive only if none was put in the way.
  await waitFor(() => expect(updateTrigger).toHaveBeenCalledTimes(2));
});
