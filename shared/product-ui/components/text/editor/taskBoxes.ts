import { Decoration, MatchDecorator, WidgetType, type EditorView } from "@codemirror/view";
import { matchPlugin } from "./matchPlugin.ts";

class TaskBox extends WidgetType {
  readonly #isDone: boolean;

  constructor(isDone: boolean) {
    super();
    this.#isDone = isDone;
  }

  override eq(other: TaskBox): boolean {
    return other.#isDone === this.#isDone;
  }

  override toDOM(view: EditorView): HTMLElement {
    const box = document.createElement("input");
    box.type = "checkbox";
    box.className = "cm-task";
    box.checked = this.#isDone;
    box.tabIndex = -1;
    box.ariaLabel = this.#isDone ? "[x]" : "[ ]";
    box.addEventListener("mousedown", (event) => event.preventDefault());
    box.addEventListener("click", (event) => {
      event.preventDefault();
      const from = view.posAtDOM(box) + 1;
      view.dispatch({
        changes: { from, to: from + 1, insert: this.#isDone ? " " : "x" },
        userEvent: "input",
      });
    });
    return box;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

const matcher = new MatchDecorator({
  regexp: /(?<=^\s*(?:[-*+]|\d{1,9}[.)])\s+)\[([ xX])\](?=\s)/g,
  decoration: ([, mark]) => Decoration.replace({ widget: new TaskBox(mark !== " ") }),
});

/** Draws `[ ]` of a task list as a box to click. */
export const taskBoxes = matchPlugin(matcher);
