import {
  subscribeProductQuickCreate,
  type QuickCreatePreset,
} from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useEffect, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { useShellState } from "../shell/context.ts";
import { quickCreateReadiness } from "./readiness.ts";

const Dialog = lazyScreen(
  async () => (await import("./DesktopQuickCreateDialog.tsx")).DesktopQuickCreateDialog,
  null,
);

/** The steps of the first-run guide that explain the dialog. */
const GUIDE_STEPS = [11, 12];

/** Opens the dialog for every trigger: the "c" key, the create buttons, the palette and the guide. */
export function DesktopQuickCreate() {
  const { role } = useWorkspace();
  const canCreate = role !== "VIEWER" && role !== "SERVICE";
  const isGuided = GUIDE_STEPS.includes(useShellState().firstRunGuideStep ?? 0);
  const [preset, setPreset] = useState<QuickCreatePreset>();
  const [wasGuided, setWasGuided] = useState(false);
  if (isGuided !== wasGuided) {
    setWasGuided(isGuided);
    setPreset(isGuided ? {} : undefined);
  }

  useEffect(() => {
    if (!canCreate) return;
    // What is typed right after "c" must reach the dialog, so its code is there beforehand.
    const timer = setTimeout(() => void Dialog.preload().catch(() => undefined), 2000);
    const unsubscribe = subscribeProductQuickCreate((requested) =>
      setPreset((open) => open ?? requested ?? {}),
    );
    return () => {
      clearTimeout(timer);
      unsubscribe();
    };
  }, [canCreate]);
  useEffect(() => {
    quickCreateReadiness.set({ isListening: true });
    return () => quickCreateReadiness.set({ isListening: false });
  }, []);

  if (!canCreate || !preset) return null;
  return <Dialog preset={preset} onClose={() => setPreset(undefined)} />;
}
