import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import Play from "lucide-react/icons/play";
import { use } from "react";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { shortcutName } from "../../../components/text/shortcutName.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useEditor } from "../../editor/context.ts";
import { RunsContext } from "../context.ts";

/** Runs the selected step alone, with what earlier steps gave last. */
export function RunNodeButton({ node }: { readonly node: OrchestrationNode }) {
  const t = useTranslate();
  const { isEditable } = useEditor();
  const runs = use(RunsContext);
  if (!runs || !isEditable || findComponent(node.componentKey)?.role !== "step") return undefined;
  return (
    <IconButton
      size="compact"
      icon={Play}
      label={`${t("orchestration.run.node")} (${shortcutName("Shift+Enter")})`}
      onClick={() => runs.runNode(node.id)}
    />
  );
}
