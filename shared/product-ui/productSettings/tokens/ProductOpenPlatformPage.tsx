/*
 * Shows what a client needs to reach the open platform, and manages its tokens. All requests go
 * through one transport, where the action names the operation: two queries load the configuration
 * and the keys, while creating and revoking are started from the tokens panel. The access section
 * is passed to that panel as its children, and its load state follows the configuration query
 * alone.
 */
import type {
  OpenPlatformCall,
  OpenPlatformResults,
} from "@corvane/client-sdk/productSettings/openPlatform.ts";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SettingsLoadState } from "../ProductSettingsPanel.tsx";
import { ProductSettingsTokensPanel } from "./ProductSettingsTokensPanel.tsx";

/**
 * The type of the result follows from the action of the call: "configuration" promises the
 * configuration entry of OpenPlatformResults, "list" the list entry. One function can so serve
 * every call without casts.
 */
export type OpenPlatformTransport = <Call extends OpenPlatformCall>(
  call: Call,
) => Promise<OpenPlatformResults[Call["action"]]>;

interface CredentialRowProps {
  readonly label: string;
  readonly value: string;
  /**
   * Without it the button speaks of copying an address, which fits the URL rows; the workspace ID
   * passes a plain "copy" instead.
   */
  readonly copyLabel?: string;
  /**
   * Placed between the value and the copy button. The documentation row puts its link there.
   */
  readonly children?: ReactNode;
}

/**
 * A long value is cut off only on screen; the copy button gets the whole text.
 */
function OpenPlatformCredentialRow({ label, value, copyLabel, children }: CredentialRowProps) {
  const t = useTranslate();
  return (
    <SettingsRow label={label}>
      <code className="truncate font-mono text-sm">{value}</code>
      {children}
      <CopyButton text={value} label={copyLabel ?? t("settings.openPlatform.copyAddress")} />
    </SettingsRow>
  );
}

interface ProductOpenPlatformPageProps {
  readonly transport: OpenPlatformTransport;
  /**
   * Shown for copying only; none of the calls made here carries it.
   */
  readonly workspaceId: string;
}

/**
 * The create call spreads the panel's input after the action, so that input must not have a field
 * named action, which would replace "create".
 */
export function ProductOpenPlatformPage({ transport, workspaceId }: ProductOpenPlatformPageProps) {
  const t = useTranslate();
  // The documentation URL may be missing or empty, and its row is then left out, link included.
  const configuration = useQuery({
    key: ["openPlatform", "configuration"],
    load: () => transport({ action: "configuration" }),
  });
  // Given to the panel as the whole query and not just its data, so the panel also receives the
  // state of loading.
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
              <OpenPlatformCredentialRow
                label={t("settings.openPlatform.workspaceId")}
                value={workspaceId}
                copyLabel={t("common.copy")}
              />
              {documentationUrl && (
                <OpenPlatformCredentialRow
                  label={t("settings.openPlatform.documentation")}
                  value={documentationUrl}
                >
                  <Button asChild size="compact">
                    <a href={documentationUrl} target="_blank" rel="noreferrer">
                      {t("settings.openPlatform.open")}
                    </a>
                  </Button>
                </OpenPlatformCredentialRow>
              )}
            </>
          )}
        </SettingsLoadState>
      </SettingsSection>
    </ProductSettingsTokensPanel>
  );
}
