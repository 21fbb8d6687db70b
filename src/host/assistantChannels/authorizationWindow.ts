/*
 * Builds the page that confirms a connected account as a self-contained data URL, and opens
 * authorization pages in a separate browser steered over the DevTools protocol. The browser starts
 * with the first load, and later loads navigate the same page. The window counts as destroyed once
 * the browser has closed or close was called, whichever comes first.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell } from "../../../platform/desktop-shell/index.ts";
import type { AssistantWindows } from "../connectors/authorization/ports.ts";

/**
 * Everything is denied except inline styles, which the page needs because its whole style sheet
 * sits in a style element.
 */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";
const STYLE = `:root{color-scheme:light dark}body{margin:0;min-height:100vh;display:grid;place-items:center;font:14px/1.6 system-ui;background:light-dark(#f6f7f9,#17181b);color:light-dark(#1d2129,#eceef2)}
main{max-width:420px;padding:40px;text-align:center;border:1px solid light-dark(#e4e6eb,#303238);border-radius:16px;background:light-dark(#fff,#1f2125)}
span{display:inline-grid;place-items:center;width:48px;height:48px;border-radius:50%;background:#1f9d62;color:#fff;font-size:24px}h1{font-size:20px;margin:16px 0 8px}p{margin:0;opacity:.7}`;

/** Shown once the account is connected. It holds nothing of the user's or the bot's. */
export function createWeComAssistantAuthorizationSuccessUrl(locale: string): string {
  const t = createTranslator(matchLocale([locale]));
  const title = escapeHtml(t("assistantChannels.wecom.connectedTitle"));
  const description = escapeHtml(t("assistantChannels.wecom.authorizationConnectedDescription"));
  const page = `<!doctype html><html lang="${escapeHtml(locale)}"><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width"><title>${title}</title><style>${STYLE}</style></head>
<body><main><span aria-hidden="true">✓</span><h1>${title}</h1><p>${description}</p></main></body></html>`;
  // The colours in STYLE contain "#", which would begin the URL's fragment and cut the page off
  // there if it weren't encoded.
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

/** Outside pages run in a browser of their own, without the user's accounts and the application's bridge. */
export const assistantAuthorizationWindows = (
  shell: Pick<DesktopShell, "openBrowser">,
): AssistantWindows => ({
  successUrl: createWeComAssistantAuthorizationSuccessUrl,
  create() {
    let destroyed = false;
    const openPage = async () => {
      const browser = await shell.openBrowser({ visible: true });
      void browser.closed.then(() => (destroyed = true));
      const { devTools } = browser;
      const { targetInfos } = (await devTools.send("Target.getTargets")) as {
        readonly targetInfos: readonly { readonly targetId: string; readonly type: string }[];
      };
      const targetId = targetInfos.find(({ type }) => type === "page")?.targetId;
      // With flatten, the page's messages travel over the browser's own connection, told apart by
      // the session id.
      const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
      return { browser, page: devTools.below(sessionId as string) };
    };
    let opening: ReturnType<typeof openPage> | undefined;
    return {
      get destroyed() {
        return destroyed;
      },
      async load(url) {
        // The promise is stored before it settles, so two loads in quick succession share one
        // browser.
        const { page } = await (opening ??= openPage());
        const { errorText } = (await page.send("Page.navigate", { url })) as { readonly errorText?: string };
        // A failed navigation comes back as text in the reply: "net::ERR_ABORTED" is thrown with
        // the code "ERR_ABORTED".
        if (errorText) throw Object.assign(new Error(errorText), { code: errorText.replace(/^net::/, "") });
      },
      show() {},
      focus() {},
      close() {
        destroyed = true;
        // A browser that is still starting is closed as soon as it is there. Without an earlier
        // load there is nothing to close.
        void opening?.then(({ browser }) => browser.close()).catch(() => undefined);
      },
    };
  },
});
