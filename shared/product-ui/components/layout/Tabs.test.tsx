/*
 * Sets focus that comes from outside the tab row against focus that an arrow key moves within it.
 * The mocked handler never changes `value`, so profile stays current, as after a refusal.
 */
import { expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { Tabs } from "./Tabs.tsx";

test("a tab that was refused isn't chosen again when a dialog gives back the focus", async () => {
  const choose = vi.fn<(value: string) => void>();
  const tabs = ["profile", "memory"].map((value) => ({ value, label: value }));
  await show(
    <>
      <button type="button">Cancel</button>
      <Tabs aria-label="Ada" value="profile" onValueChange={choose} tabs={tabs}>
        {null}
      </Tabs>
    </>,
  );
  const memory = screen.getByRole("tab", { name: "memory" });
  await user.click(memory);
  await user.click(screen.getByRole("button"));
  memory.focus();
  expect(choose.mock.calls).toEqual([["memory"]]);

  // Profile is current already, so focusing it reports nothing; the arrow key then moves on to
  // memory, which is the second call.
  screen.getByRole("tab", { name: "profile" }).focus();
  await user.keyboard("{ArrowRight}");
  await vi.waitFor(() => expect(choose).toHaveBeenCalledTimes(2));
});
