/*
 * Puts a message with its buttons into the page and answers with the index of the button pressed,
 * or with the cancel button's on Escape. Once laid out, it asks the shell to adjust the height.
 */
import type { MessageContent } from "../../os/dialogs/contract.ts";
import { element, icon } from "./elements.ts";
import { invoke } from "./host.ts";

/**
 * The first button is at the right, so going left means a higher index.
 */
const steps: Readonly<Record<string, number>> = { ArrowLeft: 1, ArrowUp: -1, ArrowRight: -1, ArrowDown: 1 };

/** A message with its buttons, the first of them at the right. */
export function showMessage(content: MessageContent): void {
  const { kind, message, detail, buttons, defaultButton, cancelButton } = content;
  const made = buttons.map((label, index) =>
    element("button", { type: "button", onclick: () => void invoke("finish", index) }, label),
  );
  made[defaultButton]?.classList.add("primary");
  const text = element("div", { className: "text" }, element("h1", {}, message));
  if (detail) text.append(element("p", {}, detail));
  const box = element(
    "div",
    { className: "message", role: "alertdialog", ariaLabel: message },
    icon(kind),
    text,
    element("footer", {}, ...made),
  );
  document.body.append(box);
  made[defaultButton]?.focus();
  addEventListener("keydown", (event) => {
    const step = steps[event.key];
    if (event.key === "Escape") void invoke("finish", cancelButton);
    else if (step !== undefined) {
      const current = made.indexOf(document.activeElement as HTMLButtonElement);
      // Wraps at both ends: with three buttons, 3 % 3 is 0, and -1 % 3 stays -1, which at() takes
      // as the last.
      made.at((current + step) % made.length)?.focus();
    } else return;
    event.preventDefault();
  });
  void invoke("grow", Math.ceil(box.getBoundingClientRect().height - innerHeight));
}
