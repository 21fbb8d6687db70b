import {
  Decoration,
  MatchDecorator,
  ViewPlugin,
  WidgetType,
  type DecorationSet,
  type EditorView,
  type ViewUpdate,
} from "@codemirror/view";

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
export const taskBoxes = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet;

    constructor(view: EditorView) {
      this.decorations = matcher.createDeco(view);
    }

    update(update: ViewUpdate): void {
      this.decorations = matcher.updateDeco(update, this.decorations);
    }
  },
  { decorations: ({ decorations }) => decorations },
);
