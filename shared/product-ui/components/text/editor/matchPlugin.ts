/*
 * Wraps a MatchDecorator in a view plugin that keeps its decorations and hands them to the view.
 */
import {
  ViewPlugin,
  type DecorationSet,
  type EditorView,
  type MatchDecorator,
  type ViewUpdate,
} from "@codemirror/view";

/** Decorates what the matcher finds, as far as it is shown. */
export const matchPlugin = (matcher: MatchDecorator) =>
  ViewPlugin.fromClass(
    class {
      decorations: DecorationSet;

      constructor(view: EditorView) {
        this.decorations = matcher.createDeco(view);
      }

      update(update: ViewUpdate): void {
        // Builds on the last set, matching again only what has changed or come into view.
        this.decorations = matcher.updateDeco(update, this.decorations);
      }
    },
    { decorations: ({ decorations }) => decorations },
  );
