/*
 * Loads the bill of the current workspace through the bridge and hands it to the shared billing
 * page. A failed load still draws that page, with empty data and a message chosen by billingError.
 */
import { failureCode, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { emptyBillingWorkspaceData } from "@corvane/client-sdk/usage/billing.ts";
import type { Translate } from "@corvane/localization";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { LoadingState } from "@corvane/product-ui/shell/statusPages.tsx";
import { ProductBillingPage } from "@corvane/product-ui/usage/ProductBillingPage.tsx";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

/** The platform explains in its own words why a workspace has no bill. Codes are no words. */
function billingError(failure: unknown, t: Translate): string {
  // "The trial has ended." is shown as it is, while a blank text or one with a code such as
  // DESKTOP_BILLING_LOAD_FAILED gives way to the general message.
  const text = failureText(failure);
  return text.trim() === "" || failureCode(failure)
    ? errorMessage(failure, { fallback: "billing.loadError" }, t)
    : text;
}

export function DesktopBillingPage() {
  const t = useTranslate();
  const locale = useLocale();
  const { billing } = useBridge();
  const { id } = useWorkspace();
  const { navigate } = useNavigation();
  // The locale is part of the key though load doesn't take it, so a change of language asks for
  // the bill again.
  const { data, error, isPending } = useQuery({ key: ["billing", id, locale], load: () => billing.load(id) });
  if (isPending) return <LoadingState message={t("common.loading")} />;
  return (
    <ProductBillingPage
      data={data ?? emptyBillingWorkspaceData()}
      error={error ? billingError(error, t) : undefined}
      locale={locale}
      onBack={() => void navigate("/usage")}
    />
  );
}
