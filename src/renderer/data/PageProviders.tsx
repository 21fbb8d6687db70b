import type { Locale } from "@corvane/localization";
import { ConfirmProvider } from "@corvane/product-ui/components/overlays/useConfirm.tsx";
import { QueryScope } from "@corvane/product-ui/data/QueryScope.tsx";
import { LocaleProvider } from "@corvane/product-ui/i18n/LocaleProvider.tsx";
import { OngoingWork } from "@corvane/product-ui/shell/tabs/OngoingWork.ts";
import { UnkeptDrafts } from "@corvane/product-ui/shell/tabs/UnkeptDrafts.ts";
import type { ReactNode } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { AccountContext, BridgeContext } from "./pageContext.ts";

interface PageProvidersProps {
  readonly bridge: DesktopBridgeApi;
  readonly account: SignedInState | undefined;
  readonly locale: Locale;
  /** Cached data lives as long as this stays the same; by default it names the account and workspace. */
  readonly scope?: string;
  readonly children: ReactNode;
}

/** Everything that the page hooks need. Each window's root renders it once. */
export function PageProviders({ bridge, account, locale, scope, children }: PageProvidersProps) {
  return (
    <BridgeContext value={bridge}>
      <AccountContext value={account}>
        <LocaleProvider locale={locale}>
          <QueryScope scope={scope ?? `${account?.actorId}:${account?.currentWorkspaceId}`}>
            <ConfirmProvider>
              <UnkeptDrafts />
              <OngoingWork />
              {children}
            </ConfirmProvider>
          </QueryScope>
        </LocaleProvider>
      </AccountContext>
    </BridgeContext>
  );
}
