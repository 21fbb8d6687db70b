import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { authorizationToastId } from "@corvane/product-ui/connectors/authorizationToast.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

/** An authorisation ends in the browser, whichever page the window shows by then. */
export function AuthorizationNotices() {
  const t = useTranslate();
  const { app } = useBridge();
  const { id } = useWorkspace();
  useEffect(
    () =>
      app.onManagedAuthorizationCompleted(({ connectionId, workspaceId }) => {
        if (workspaceId !== id) return;
        productToast.success(t("connectors.managed.authorizationComplete"), {
          id: authorizationToastId(connectionId),
          description: t("connectors.managed.connectedHint"),
          duration: Infinity,
          closeButton: true,
        });
      }),
    [app, id, t],
  );
  useEffect(
    () =>
      app.onManagedAuthorizationOpenFailed(() =>
        productToast.error(t("connectors.managed.authorizationOpenFailedHint")),
      ),
    [app, t],
  );
  return null;
}
