import { isInputMethodKey } from "@corvane/localization/keyboard.ts";
import type { Folder } from "../../os/dialogs/contract.ts";
import { element } from "./elements.ts";

export interface TrailOptions {
  readonly label: string;
  readonly visit: (path: string) => void;
  /** The user typed or pasted a path. */
  readonly typed: (path: string) => void;
  /** The user is done with the text. */
  readonly leave: () => void;
}

/** Breadcrumbs of the current folder: each one navigates, and a double click switches to a text field. */
export class Trail {
  readonly root = element("div", { className: "trail", ondblclick: () => this.edit() });
  readonly #options: TrailOptions;
  #folder: Folder = { path: "", trail: [] };

  constructor(options: TrailOptions) {
    this.#options = options;
  }

  show(folder: Folder): void {
    this.#folder = folder;
    const steps = folder.trail.map(({ name, path }) =>
      element("button", { type: "button", onclick: () => this.#options.visit(path) }, name),
    );
    steps.at(-1)?.setAttribute("aria-current", "location");
    this.root.replaceChildren(...steps);
    this.root.scrollLeft = this.root.scrollWidth;
  }

  edit(): void {
    const { label, typed, leave } = this.#options;
    const input = element("input", { value: this.#folder.path, ariaLabel: label, spellcheck: false });
    input.onblur = () => this.show(this.#folder);
    input.onkeydown = (event) => {
      if ((event.key !== "Enter" && event.key !== "Escape") || isInputMethodKey(event)) return;
      event.preventDefault();
      event.stopPropagation();
      if (event.key === "Enter") typed(input.value);
      leave();
    };
    this.root.replaceChildren(input);
    input.select();
  }
}
