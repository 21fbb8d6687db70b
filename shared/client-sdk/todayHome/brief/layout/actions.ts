/*
 * Adds a row of buttons to a card's parsed layout. The actions come from the card, the row becomes
 * the last child of the layout's root, and the result is parsed once more before it's returned.
 */
import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { present } from "../../../validation/values.ts";
import type { TodayBriefAnalysisCard } from "../document.ts";

/**
 * Listed actions win over the next step, which counts only when there are none; with neither, the
 * list is empty and no row is added.
 */
export function todayBriefCatalogActions({ actions, nextStep, policy }: TodayBriefAnalysisCard) {
  if (actions && actions.length > 0) return actions;
  return nextStep ? [present({ id: "nextStep", label: nextStep, intent: policy?.intent })] : [];
}

/** The card with a button for each action. The screen that shows it decides what they do. */
export function withBriefActions(spec: StaticViewSpec, card: TodayBriefAnalysisCard): StaticViewSpec {
  const { root, elements } = parseJsonRenderSpec(spec);
  const actions = todayBriefCatalogActions(card);
  if (actions.length === 0) return { root, elements };
  const isTaken = (id: string) => Object.hasOwn(elements, id);
  let row = "brief-actions";
  // A taken id would overwrite an element of the layout, so the row's name grows until it and its
  // buttons' names are free.
  while (isTaken(row) || actions.some((_action, index) => isTaken(`${row}-${index}`))) row += "-";
  const buttons = actions.map(({ label }, index) => [
    `${row}-${index}`,
    { type: "Button", props: { label, variant: index === 0 ? "primary" : "secondary" } },
  ]);
  const top = elements[root];
  return parseJsonRenderSpec({
    root,
    elements: {
      ...elements,
      [root]: { ...top, children: [...(top?.children ?? []), row] },
      [row]: {
        type: "Stack",
        props: { direction: "horizontal", gap: "small" },
        children: buttons.map(([id]) => id),
      },
      ...Object.fromEntries(buttons),
    },
  });
}
