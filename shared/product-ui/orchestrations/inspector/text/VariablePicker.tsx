/*
 * Shows a searchable menu of references beside a field, drawn into document.body and fitted to
 * both the window and the field's container. Choices come from the graph, from the system and,
 * through a query, from the workspace, and are merged into one grouped list. The picker takes the
 * focus when it mounts. It reports a pick but doesn't close itself then; the caller does that by
 * unmounting it. A press outside or Escape calls onClose.
 */
import { variableReference } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import {
  promptVariableOptions,
  systemVariableOptions,
  type VariableOption,
} from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { use, useEffect, useEffectEvent, useMemo, useRef } from "react";
import { createPortal } from "react-dom";
import { cn } from "../../../components/cn.ts";
import { ChoiceList } from "../../../components/forms/Combobox.tsx";
import { isComposing } from "../../../components/forms/composition.ts";
import { decorativeIcon } from "../../../components/icon.tsx";
import { menuSurfaceClass } from "../../../components/overlays/menuClasses.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { componentIcon } from "../../componentIcons.ts";
import { RunsContext } from "../../runs/context.ts";
import { CHOICES } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { placeVariablePicker, variablePickerContainerBounds } from "./placement.ts";

interface VariablePickerProps {
  /** The field that it belongs to. */
  readonly field: HTMLElement;
  readonly anchor: { readonly left: number; readonly top: number; readonly bottom: number };
  /** Leaves out what can't be used in the field. */
  readonly filter?: ((options: readonly VariableOption[]) => readonly VariableOption[]) | undefined;
  readonly onPick: (reference: string) => void;
  readonly onClose: () => void;
}

/** What a field can refer to, by the steps that it comes from. Worked out only when it opens. */
export function VariablePicker({ field, anchor, filter, onPick, onClose }: VariablePickerProps) {
  const t = useTranslate();
  const { graph, node, catalogue } = useInspector();
  const { loadVariables } = catalogue;
  const runs = use(RunsContext);
  // A catalogue without loadVariables never starts the query. Until data arrives `shared` is
  // undefined and the list shows the other choices alone.
  const { data: shared } = useQuery({
    key: [CHOICES, catalogue.scope, "variables"],
    load: async () => (await loadVariables?.()) ?? [],
    enabled: loadVariables !== undefined,
  });
  const ref = useRef<HTMLDivElement>(null);
  const choices = useMemo(() => {
    // A snapshot, not a subscription: new samples from a run don't rebuild the list while it is
    // open, unless one of the dependencies changes.
    const samples = runs?.monitor.store.get().nodes;
    // Options from steps and from the system pass through the filter together, in one call.
    // Workspace variables are appended afterwards.
    const options = [...promptVariableOptions(graph, node, t, samples), ...systemVariableOptions(t)];
    const fromSteps = (filter?.(options) ?? options).map(({ value, group, label, type, componentKey }) => ({
      value,
      group,
      label,
      description: type,
      icon: componentKey && decorativeIcon(componentIcon(componentKey), "text-muted"),
    }));
    const fromWorkspace = (shared ?? []).map(({ name }) => ({
      value: variableReference(name),
      group: t("orchestration.variables.workspace"),
      label: name,
    }));
    return [...fromSteps, ...fromWorkspace];
  }, [graph, node, t, filter, shared, runs]);
  // Lets the listener below call the newest onClose, although its effect runs only once and
  // depends on nothing.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    // The search input belongs to ChoiceList, so it is looked up in the DOM. With no choices there
    // is none, and the focus stays where it was.
    ref.current?.querySelector("input")?.focus();
    const onPointerDown = ({ target }: PointerEvent) =>
      target instanceof Node && ref.current?.contains(target) ? undefined : close();
    // Listens in the capture phase, so a handler further down that stops the event can't keep the
    // picker open. The cleanup has to pass the same flag, or the listener would stay.
    document.addEventListener("pointerdown", onPointerDown, true);
    return () => document.removeEventListener("pointerdown", onPointerDown, true);
  }, []);

  const bounds = variablePickerContainerBounds(field);
  const { left, top, width, maxHeight } = placeVariablePicker(anchor, {
    width: innerWidth,
    height: innerHeight,
  });
  // Panels are narrow: the picker never covers the canvas beside them.
  const fitted = Math.min(width, bounds.width);
  // With bounds from 700 to 1000, a fitted width of 280 and a wanted left of 900, the picker lands
  // at min(900, 720) = 720 and so ends at the container's right edge.
  const style = {
    left: Math.max(bounds.left, Math.min(left, bounds.right - fitted)),
    top,
    width: fitted,
    maxHeight,
  };
  return createPortal(
    <div
      ref={ref}
      role="dialog"
      aria-label={t("orchestration.variables.title")}
      className={cn(menuSurfaceClass, "fixed z-50 flex flex-col p-0")}
      style={style}
      onKeyDown={(event) => {
        // During composition Escape belongs to the input method.
        if (event.key !== "Escape" || isComposing(event)) return;
        // React events bubble through the component tree even out of a portal, so without this a
        // parent would handle the same Escape.
        event.stopPropagation();
        onClose();
        // The search input had the focus and is about to go, so the field gets it back.
        field.focus();
      }}
    >
      {choices.length > 0 ? (
        <ChoiceList choices={choices} selected={[]} onPick={onPick} />
      ) : (
        <p className="px-3 py-4 text-sm text-muted">{t("orchestration.variables.empty")}</p>
      )}
    </div>,
    document.body,
  );
}
