import type {
  OpenPlatformCall,
  OpenPlatformResults,
} from "@corvane/client-sdk/productSettings/openPlatform.ts";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SettingsLoadState } from "../ProductSettingsPanel.tsx";
import { ProductSettingsTokensPanel } from "./ProductSettingsTokensPanel.tsx";

export type OpenPlatformTransport = <Call extends OpenPlatformCall>(
  call: Call,
) => Promise<OpenPlatformResults[Call["action"]]>;

function OpenPlatformCredentialRow({ label, value }: { readonly label: string; readonly value: string }) {
  const t = useTranslate();
  return (
    <SettingsRow label={label}>
      <code className="truncate font-mono text-sm">{value}</code>
      <CopyButton text={value} label={t("settings.openPlatform.copyAddress")} />
    </SettingsRow>
  );
}

export function ProductOpenPlatformPage({ transport }: { readonly transport: OpenPlatformTransport }) {
  const t = useTranslate();
  const configuration = useQuery({
    key: ["openPlatform", "configuration"],
    load: () => transport({ action: "configuration" }),
  });
  const keys = useQuery({ key: ["openPlatform", "keys"], load: () => transport({ action: "list" }) });
  return (
    <ProductSettingsTokensPanel
      title={t("settings.openPlatform")}
      description={t("settings.openPlatform.description")}
      createLabel={t("settings.openPlatform.create")}
      emptyLabel={t("settings.openPlatform.empty")}
      tokens={keys}
      onCreate={(input) => transport({ action: "create", ...input })}
      onRevoke={(id) => transport({ action: "revoke", id })}
    >
      <SettingsSection
        title={t("settings.openPlatform.access")}
        description={t("settings.openPlatform.accessHint")}
      >
        <SettingsLoadState query={configuration}>
          {({ apiBaseUrl, documentationUrl }) => (
            <>
              <OpenPlatformCredentialRow label={t("settings.openPlatform.apiBaseUrl")} value={apiBaseUrl} />
              {documentationUrl && (
                <OpenPlatformCredentialRow
                  label={t("settings.openPlatform.documentation")}
                  value={documentationUrl}
                />
              )}
            </>
          )}
        </SettingsLoadState>
      </SettingsSection>
    </ProductSettingsTokensPanel>
  );
}
