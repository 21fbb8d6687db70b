import type { HTMLAttributes, KeyboardEvent, MouseEvent } from "react";

const CONTROLS =
  "button, a, input, textarea, select, summary, [role=button], [contenteditable]:not([contenteditable=false])";

/** Makes a container open on a click anywhere in it, but not when its text is selected or a control is used. */
export const clickableBriefGroupProps = (
  label: string,
  onActivate: ((container: HTMLElement) => void) | undefined,
): HTMLAttributes<HTMLElement> =>
  onActivate
    ? {
        tabIndex: 0,
        role: "group",
        "aria-label": label,
        onClick({ target, currentTarget }: MouseEvent<HTMLElement>) {
          const isControl = target instanceof Element && target.closest(CONTROLS) !== null;
          if (!isControl && !getSelection()?.toString()) onActivate(currentTarget);
        },
        onKeyDown(event: KeyboardEvent<HTMLElement>) {
          const { target, currentTarget, key } = event;
          if (target !== currentTarget || (key !== "Enter" && key !== " ")) return;
          event.preventDefault();
          onActivate(currentTarget);
        },
      }
    : {};
