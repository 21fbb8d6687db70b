import { canOpenSettingsTab } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useCallback } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

/** Leads to the model settings and back; undefined for members, who can't open them. */
export function useConfigureModels(): (() => void) | undefined {
  const { role } = useWorkspace();
  const { openModelSettings } = useNavigation();
  const open = useCallback(() => void openModelSettings(), [openModelSettings]);
  return canOpenSettingsTab("ai-models", role) ? open : undefined;
}
