/*
 * Drives the panel with pointer and key events and checks what it reports through
 * `onPositionChange`. Each case renders a panel of its own with a fixed rectangle. No
 * `.workbench-shell` surrounds it, so the bounds come from the window alone: 36 at the left, 16 at
 * the top.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { FloatingPanelPosition } from "./geometry.ts";
import { WorkbenchFloatingPanel } from "./WorkbenchFloatingPanel.tsx";

afterEach(cleanup);

function renderPanel(): { panel: HTMLElement; onPositionChange: ReturnType<typeof vi.fn> } {
  const onPositionChange = vi.fn<(position: FloatingPanelPosition) => void>();
  render(
    <WorkbenchFloatingPanel
      label="Panel"
      tab="P"
      position={{ x: 300, y: 300, collapsed: false }}
      onPositionChange={onPositionChange}
    >
      content
    </WorkbenchFloatingPanel>,
  );
  const panel = screen.getByRole("region");
  // The rectangle stays 200 by 150 at (300, 300) whatever the panel's style says, so each gesture
  // starts from the same numbers, even after an earlier one.
  panel.getBoundingClientRect = () => new DOMRect(300, 300, 200, 150);
  return { panel, onPositionChange };
}

test.each<[string, number, number, number, FloatingPanelPosition | undefined]>([
  ["3 px is no drag", 0, 3, 0, undefined],
  ["the secondary button starts none", 2, 50, 0, undefined],
  ["4 px moves it", 0, 4, 0, { x: 304, y: 300, collapsed: false }],
  ["it stays clear of the edges", 0, -900, -900, { x: 36, y: 16, collapsed: false }],
  ["the right edge docks it", 0, 2000, 0, { x: innerWidth - 236, y: 300, collapsed: true, dock: "right" }],
])("%s", (_name, button, dx, dy, expected) => {
  const { panel, onPositionChange } = renderPanel();
  const pointer = { pointerId: 1, isPrimary: true, button };
  fireEvent.pointerDown(panel, { ...pointer, clientX: 310, clientY: 310 });
  fireEvent.pointerMove(panel, { ...pointer, clientX: 310 + dx, clientY: 310 + dy });
  fireEvent.pointerUp(panel, pointer);
  // Without a drag there is no first call, which is what `undefined` stands for in the table.
  expect(onPositionChange.mock.calls[0]?.[0]).toEqual(expected);
});

test("a handle and the arrow keys with Shift change the size, which has a minimum", () => {
  const { panel, onPositionChange } = renderPanel();
  const handle = panel.querySelector('[data-resize="nw"]') as Element;
  const pointer = { pointerId: 1, isPrimary: true, button: 0 };
  fireEvent.pointerDown(handle, { ...pointer, clientX: 300, clientY: 300 });
  fireEvent.pointerMove(handle, { ...pointer, clientX: 250, clientY: 400 });
  fireEvent.pointerUp(handle, pointer);
  // The left edge goes from 300 to 250, which makes the width 250. The top would go to 400, but
  // the bottom stays at 450 and the minimum height of 120 holds the top at 330.
  const larger = { x: 250, y: 330, size: { width: 250, height: 120 }, collapsed: false };
  expect(onPositionChange).toHaveBeenLastCalledWith(larger);

  fireEvent.keyDown(panel, { key: "ArrowDown", shiftKey: true });
  // Height 150 plus a step of 16, from the fixed rectangle and not from the size reported before.
  const taller = { x: 300, y: 300, size: { width: 200, height: 166 }, collapsed: false };
  expect(onPositionChange).toHaveBeenLastCalledWith(taller);
});
