import { createTranslator, matchLocale, type Locale } from "@corvane/localization";
import { FailurePage } from "@corvane/product-ui/start/FailurePage.tsx";
import { RunningPage } from "@corvane/product-ui/start/RunningPage.tsx";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { useApplicationInformation } from "./applicationInformation.ts";
import { htmlLanguage } from "./documentLanguage.ts";
import { usePendingDeepLinks } from "./pendingDeepLinks.ts";

interface DesktopAppProperties {
  readonly desktop: DesktopBridgeApi;
  /** What the page asked the host before it had a picture. */
  readonly firstAnswer?: DesktopBridgeApi["app"]["info"];
}

/** The root of the main window's page: decides what the window shows. */
export function DesktopApp({ desktop, firstAnswer }: DesktopAppProperties) {
  const { app, deepLinks, shell } = desktop;
  const { information, failure, retry } = useApplicationInformation(app, firstAnswer);
  const pendingDeepLinks = usePendingDeepLinks(deepLinks);
  const [pushedLocale, setPushedLocale] = useState<Locale>();
  const locale = pushedLocale ?? information?.systemLocale ?? matchLocale(navigator.languages);

  useEffect(() => app.onSystemLocaleChanged(setPushedLocale), [app]);
  useEffect(
    () =>
      shell.onCommand((command) => {
        // Without tabs it is the window that the user means.
        if (command === "tab.close") shell.closeWindow().catch(() => undefined);
      }),
    [shell],
  );
  useEffect(() => {
    document.documentElement.lang = htmlLanguage(locale);
  }, [locale]);
  useEffect(() => {
    // Only crash reports need it.
    shell.setRouteContext("/desktop").catch(() => undefined);
  }, [shell]);

  if (failure !== undefined) return <FailurePage locale={locale} code={failure} onRetry={retry} />;
  if (!information || !pendingDeepLinks) {
    return <WaitingPage message={createTranslator(locale)("desktop.start.waiting")} />;
  }
  return (
    <RunningPage
      locale={locale}
      version={information.version}
      address={new URL(information.appUrl).origin}
      onOpenDocumentation={shell.openDocumentation}
    />
  );
}
