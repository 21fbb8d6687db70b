/*
 * Checks that a long JSON list states how much of it is visible, both before and after more is
 * loaded.
 */
import { expect, test } from "vitest";
import { screen, show, user } from "../../../src/renderer/testing/page.tsx";
import { ResultValueView } from "./ResultValueView.tsx";

test("a list that is too long to be shown doesn't pass for all", async () => {
  // With 45 entries even the 30 shown after loading more remain a part.
  const invoices = Array.from({ length: 45 }, (_, index) => ({ invoice: `A-${index}` }));
  await show(<ResultValueView value={JSON.stringify(invoices)} />);
  await screen.findByText("Showing 3 of 45");
  await user.click(screen.getByRole("button", { name: "Load more" }));
  expect(screen.getByText("Showing 30 of 45")).toBeTruthy();
});
