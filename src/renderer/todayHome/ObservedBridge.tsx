import {
  createTodayHomeDiagnostics,
  type TodayHomeDiagnostics,
} from "@corvane/client-sdk/todayHome/diagnosticsRecorder.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo, type ReactNode } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { DESKTOP_HOME_DIAGNOSTIC_EVENT } from "../../shared/ipc/channels.ts";
import { BridgeContext, useBridge, useWorkspace } from "../data/pageContext.ts";

/** The part of the page that each group of requests serves. */
const AREAS: { readonly [Name in keyof DesktopBridgeApi]?: string } = {
  digitalCompanion: "conversation",
  homeFolders: "folders",
  inbox: "companion",
  modelProviders: "conversation",
  productSettings: "preferences",
  shell: "page",
  skills: "conversation",
  todayInsights: "insight",
  workbench: "conversation",
  workItems: "page",
};

const SLOT = /^[a-z-]{1,64}$/;
const CONTROLS = "button, a, input, select, textarea, [role=tab], form";
const TEXT_FIELD = "textarea, input:not([type=checkbox], [type=radio], [type=file])";

/** Names the control that was used, never what it holds. */
function markInteraction(diagnostics: TodayHomeDiagnostics, kind: "click" | "change", target: EventTarget) {
  const control = target instanceof Element ? target.closest(CONTROLS) : null;
  if (!control || control.matches(TEXT_FIELD) || (kind === "click" && control.matches("input"))) return;
  const slot = control.closest<HTMLElement>("[data-slot]")?.dataset["slot"] ?? "";
  diagnostics.mark("page", `interaction.${kind}.${SLOT.test(slot) ? slot : "control"}`);
}

/** What went wrong on the page and what was slow, for the diagnostics log. */
export function useHomeDiagnostics(): TodayHomeDiagnostics {
  const { id: workspaceId } = useWorkspace();
  const locale = useLocale();
  return useMemo(
    () =>
      createTodayHomeDiagnostics({
        surface: "desktop",
        context: () => ({ workspaceId, locale }),
        report: (diagnostic) =>
          dispatchEvent(
            new CustomEvent(DESKTOP_HOME_DIAGNOSTIC_EVENT, { detail: JSON.stringify(diagnostic) }),
          ),
      }),
    [workspaceId, locale],
  );
}

/** Records in the diagnostics log how the requests of the home page fare, and which controls are used. */
export function ObservedBridge({ children }: { readonly children: ReactNode }) {
  const bridge = useBridge();
  const diagnostics = useHomeDiagnostics();
  const observed = useMemo(() => {
    const groups = Object.entries(AREAS).map(([name, area]) => [
      name,
      diagnostics.observe(area, bridge[name as keyof DesktopBridgeApi]),
    ]);
    const changed = new Map(groups as [string, object][]);
    return new Proxy({} as DesktopBridgeApi, {
      get: (_, name) => changed.get(name as string) ?? Reflect.get(bridge, name),
    });
  }, [bridge, diagnostics]);
  return (
    <BridgeContext value={observed}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events */}
      <div
        data-slot="desktop-workbench-home-page"
        className="h-full"
        onClickCapture={({ target }) => markInteraction(diagnostics, "click", target)}
        onChangeCapture={({ target }) => markInteraction(diagnostics, "change", target)}
      >
        {children}
      </div>
    </BridgeContext>
  );
}
