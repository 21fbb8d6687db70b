/*
 * Offers one button for each entry component while a graph is empty, with optional templates
 * beneath. A click measures the canvas around the button, turns a point near its top centre into
 * flow coordinates and passes all commands for the first nodes to the session in a single edit.
 * The first node that the definition then holds becomes the selection.
 */
import { useReactFlow } from "@xyflow/react";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { componentIcon } from "../componentIcons.ts";
import { NODE_WIDTH } from "./canvas/geometry.ts";
import { useEditor } from "./context.ts";
import { createEntryAndOutputNodeCommands } from "./firstNodes.ts";

const ENTRIES = ["native.user-input", "native.webhook", "native.start"] as const;

/** The ways to begin a graph: what starts it, or a template. */
export function EmptyGraph({ templates }: { readonly templates?: ReactNode }) {
  const t = useTranslate();
  const { session, canvas } = useEditor();
  const { screenToFlowPosition } = useReactFlow();
  const begin = (componentKey: string, button: HTMLElement) => {
    // Without a surrounding canvas element each measure falls back to 0.
    const {
      left = 0,
      top = 0,
      width = 0,
    } = button.closest("[data-slot=orchestration-canvas]")?.getBoundingClientRect() ?? {};
    // The x is a centre until half of NODE_WIDTH is taken off, which happens after the conversion
    // because NODE_WIDTH is in flow units. With left 200 and width 1000, the screen point is x
    // 700.
    const { x, y } = screenToFlowPosition({ x: left + width / 2, y: top + 96 });
    const commands = createEntryAndOutputNodeCommands(componentKey, { x: x - NODE_WIDTH / 2, y });
    session.edit(...commands);
    // Read after the edit, as the definition held no node before it.
    const [entry] = session.definition.nodes;
    if (entry) canvas.select([entry.id]);
  };
  return (
    // Between the tools above and below, which a small window brings close together.
    <div className="pointer-events-none absolute inset-x-0 top-14 bottom-14 z-10 grid place-items-center-safe overflow-y-auto px-6">
      <div className="pointer-events-auto max-w-170 pb-10 text-center">
        <h2 className="text-lg font-semibold">{t("orchestration.empty.title")}</h2>
        <p className="mt-1 text-muted">{t("orchestration.empty.hint")}</p>
        <div className="mt-4 flex flex-wrap justify-center gap-2">
          {ENTRIES.map((key) => (
            <Button
              key={key}
              icon={componentIcon(key)}
              onClick={({ currentTarget }) => begin(key, currentTarget)}
            >
              {t(`orchestration.empty.${key}`)}
            </Button>
          ))}
        </div>
        {templates}
      </div>
    </div>
  );
}
