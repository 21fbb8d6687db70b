/*
 * Shows nothing while the user has a next step, a line without a number while a step runs at an
 * unknown pace, and otherwise a bar with its percentage.
 */
import { ProgressBar } from "../components/feedback/ProgressBar.tsx";
import { ProgressLine } from "../components/feedback/ProgressLine.tsx";
import { useFormat } from "../i18n/useTranslate.ts";
import { nextUpdateAction, type ProductUpdateModel } from "./model.ts";

/** How far the step is that runs now, if any does. */
export function UpdateProgress({ model }: { readonly model: ProductUpdateModel }) {
  // Stands before the early returns because hooks have to run in the same order at each render.
  const format = useFormat();
  if (nextUpdateAction(model)) return undefined;
  // A progress of 0 goes this way as well, so the bar begins with the first value above it.
  if (!model.progress) return <ProgressLine className="mt-3.5 max-w-100" />;
  // The model counts to 100, while bar and format take fractions: 42.4 fills the bar to 0.424 and
  // reads as 42 percent.
  return (
    <div className="mt-3 flex max-w-100 items-center gap-3">
      <ProgressBar aria-label={model.title} value={model.progress / 100} className="grow" />
      <span className="text-sm text-muted tabular-nums">
        {format.percent(Math.round(model.progress) / 100)}
      </span>
    </div>
  );
}
