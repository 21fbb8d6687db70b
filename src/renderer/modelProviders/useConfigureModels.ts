import { canOpenSettingsTab } from "@corvane/client-sdk/productSettings/tabs.ts";
import type { ScreenCapability } from "@corvane/product-ui/models/records.ts";
import { useCallback } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

/** Leads to the model settings and back; undefined for members, who can't open them. */
export function useConfigureModels(capability?: ScreenCapability): (() => void) | undefined {
  const { role } = useWorkspace();
  const { openModelSettings } = useNavigation();
  const open = useCallback(() => void openModelSettings(capability), [openModelSettings, capability]);
  return canOpenSettingsTab("ai-models", role) ? open : undefined;
}
