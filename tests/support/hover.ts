import type { Locator } from "playwright-core";
import { until } from "./workbench.ts";

/**
 * Clicks a button that shows only while the pointer is on its message. What is still loading above, such as a
 * picture, moves the message away from the pointer.
 */
export const clickHovered = (message: Locator, button: Locator): Promise<boolean> =>
  until("the button below the pointer is clicked", async () => {
    await message.hover();
    return button.click({ timeout: 5000 }).then(
      () => true,
      () => false,
    );
  });
