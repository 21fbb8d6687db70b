/*
 * Checks that showing the same overlay again is accepted, that another is refused, and that
 * closing makes room for it.
 */
import { expect, test } from "vitest";
import { OverlayController } from "./interaction.ts";

test("one overlay is shown at a time, however often", () => {
  const overlays = new OverlayController<string>();
  overlays.show("workspace");
  overlays.show("workspace");
  expect(() => overlays.show("account")).toThrow("OVERLAY_ALREADY_ACTIVE");
  // The refused call threw before it could replace the first overlay.
  expect(overlays.current()).toBe("workspace");
  overlays.close();
  expect(overlays.show("account")).toBe("account");
});
