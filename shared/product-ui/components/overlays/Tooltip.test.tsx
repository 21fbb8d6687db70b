/*
 * Follows one hint from hover to leaving, then a second that comes without the wait, and checks
 * what each does to its control's attributes and focus.
 */
import { expect, test } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { Button } from "../buttons/Button.tsx";
import { ActionMenu } from "./ActionMenu.tsx";
import { DropdownMenuItem } from "./DropdownMenu.tsx";
import { Tooltip } from "./Tooltip.tsx";

const hints = () => screen.queryAllByRole("tooltip").map(({ textContent }) => textContent);

test("a hint describes its control while the pointer rests on it, and the next one follows at once", async () => {
  await show(
    <>
      <Tooltip content="For everybody">
        <Button aria-describedby="reason">Delete</Button>
      </Tooltip>
      <ActionMenu>
        <DropdownMenuItem>Rename</DropdownMenuItem>
      </ActionMenu>
    </>,
  );
  const remove = screen.getByRole("button", { name: "Delete" });
  const more = screen.getByRole("button", { name: "More actions" });
  // Nothing had the focus before, so this alone asks for no hint.
  remove.focus();
  await user.hover(remove);
  expect(hints()).toEqual([]);
  // The search retries for longer than the 400 ms delay.
  const hint = await screen.findByRole("tooltip");
  expect(hint.textContent).toBe("For everybody");
  expect(remove.getAttribute("aria-describedby")).toBe(`reason ${hint.id}`);
  // The control is still the same one, so it keeps the focus, clicks and open menus.
  expect(document.activeElement).toBe(remove);

  await user.hover(more);
  // Looked up without waiting: the first hint closed less than 300 ms ago.
  expect(hints()).toEqual(["More actions"]);
  // It has that name already.
  expect(more.hasAttribute("aria-describedby")).toBe(false);
  expect(remove.getAttribute("aria-describedby")).toBe("reason");
  await user.keyboard("{Escape}");
  expect(hints()).toEqual([]);

  await user.click(more);
  await screen.findByRole("menuitem", { name: "Rename" });
  // This state is the menu's. The hint's Radix trigger wraps an `Anchor`, so it can't overwrite
  // the attribute with its own.
  expect(more.getAttribute("data-state")).toBe("open");
  expect(hints()).toEqual([]);
});
