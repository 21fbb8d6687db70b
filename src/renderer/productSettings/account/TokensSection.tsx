/*
 * Lists the member's personal tokens and wires creating, renewing and revoking them straight to
 * the bridge. The tokens come from the shared account settings query.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductSettingsTokensPanel } from "@corvane/product-ui/productSettings/tokens/ProductSettingsTokensPanel.tsx";
import { useBridge } from "../../data/pageContext.ts";
import { useAccountSettings } from "./queries.ts";

export function TokensSection() {
  const t = useTranslate();
  const { identity } = useBridge();
  const settings = useAccountSettings();
  // Tokens with a revokedAt are left out. Data stays undefined until loaded, so loading is not
  // mistaken for an empty list.
  return (
    <ProductSettingsTokensPanel
      title={t("settings.apiTokens")}
      description={t("settings.token.description")}
      createLabel={t("settings.token.create")}
      emptyLabel={t("settings.token.empty")}
      tokens={{ ...settings, data: settings.data?.tokens.filter(({ revokedAt }) => revokedAt === undefined) }}
      onCreate={identity.createPersonalToken}
      onRenew={identity.renewPersonalToken}
      onRevoke={identity.revokePersonalToken}
    />
  );
}
