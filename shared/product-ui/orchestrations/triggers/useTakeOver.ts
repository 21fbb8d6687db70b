import type { OrchestrationTrigger } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * Whoever changes what a colleague's trigger starts takes its runs upon themselves. The result asks them first, and
 * says whether to go on.
 */
export function useTakeOver(): (trigger: OrchestrationTrigger) => Promise<boolean> {
  const t = useTranslate();
  const confirm = useConfirm();
  const nameOf = useMemberNames();
  const { actorId } = useOrchestrationsScreen();
  return async ({ runAsActorId }) =>
    runAsActorId === actorId ||
    confirm({
      title: t("orchestration.triggers.runAsMe"),
      description: t("orchestration.triggers.takeOverHint", {
        name: nameOf(runAsActorId, t("actorPicker.type.MEMBER")),
      }),
      confirmLabel: t("orchestration.triggers.runAsMe"),
    });
}
