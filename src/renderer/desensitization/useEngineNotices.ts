/*
 * Listens for status changes on the redaction port and turns them into toasts. Each change reads
 * the local status afresh: a running installation only sets a flag, and a later ready status
 * either settles that flag or leads on to the update notice. A damaged engine is reported before
 * both. Being on the redaction settings tab suppresses all three toasts.
 */
import { settingsTabFromRoute, settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { componentKinds } from "@corvane/client-sdk/desensitization/installation.ts";
import { hasDamagedEngine, runningInstallation } from "@corvane/client-sdk/desensitization/status.ts";
import { routePath } from "@corvane/client-sdk/navigation/routes.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { DesensitizationPortContext } from "@corvane/product-ui/desensitization/port.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { use, useEffect, useEffectEvent, useRef } from "react";
import { useShellState } from "../shell/context.ts";

const isSettings = (route = "/") =>
  routePath(route) === routePath(settingsTabRoute("desensitization")) &&
  settingsTabFromRoute(route) === "desensitization";

/**
 * Tells members who are elsewhere that the redaction engine they were waiting for is ready, and once that it
 * has an update or is damaged. Failures are shown by whatever has started the installation.
 */
export function useEngineNotices(): void {
  const t = useTranslate();
  const port = use(DesensitizationPortContext);
  const { activeRoute } = useShellState();
  const isAwaited = useRef(false);

  // As an effect event it reads the route and translations of the latest render, so navigating
  // does not renew the subscription, which depends on the port alone.
  const check = useEffectEvent(async () => {
    if (!port) return;
    const status = await port.api.localStatus();
    if (runningInstallation(status)) {
      isAwaited.current = true;
      return;
    }
    const { engineVersion: version, components, configuration } = status;
    const action = { label: t("desensitization.file.settings"), onClick: port.openSettings };
    const isNeeded = configuration.tenant.enabled && !isSettings(activeRoute);
    // The claim comes last in the condition, so none is made while the tenant has redaction off or
    // the settings tab is open.
    if (hasDamagedEngine(status) && isNeeded && (await port.api.claimComponentNotice("damaged")))
      productToast.error(t("desensitization.notReady"), { action });
    if (version === undefined || status.stage !== "ready") return;
    if (isAwaited.current) {
      isAwaited.current = false;
      // An engine can still be ready after a failed or cancelled run. The flag is cleared then as
      // well, but no success toast follows.
      const isDone = status.operation?.outcome !== "failed" && status.operation?.outcome !== "cancelled";
      if (isDone && !isSettings(activeRoute))
        productToast.success(t("desensitization.notice.ready", { version }), { action });
      return;
    }
    const updates = componentKinds.flatMap((kind) =>
      components?.[kind].state === "update" ? `${kind} ${components[kind].latestVersion}` : [],
    );
    if (updates.length === 0 || isSettings(activeRoute)) return;
    // Updates of two kinds to 1.2 and 3.0 give one claim key with both kinds and versions, so a
    // newer version of either makes a different claim.
    if (await port.api.claimComponentNotice(updates.join()))
      productToast.info(t("desensitization.notice.update"), { action });
  });
  // Nothing is known before something has asked for redaction, and then there is nothing to tell.
  useEffect(() => port?.onStatusChanged(() => void check().catch(() => undefined)), [port]);
}
