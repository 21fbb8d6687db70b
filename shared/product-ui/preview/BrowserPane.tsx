/*
 * Shows a web page below an address bar, leaving the page itself to the `renderBrowserPage`
 * callback. The bar shows the current address until the user types; Enter turns a valid draft into
 * the address, and leaving the field drops it. Navigation within the page reports back and updates
 * the same address.
 */
import ExternalLink from "lucide-react/icons/external-link";
import RotateCw from "lucide-react/icons/rotate-cw";
import { useState } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Input } from "../components/forms/Input.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PaneHeader } from "./PaneHeader.tsx";
import type { PreviewPaneProps } from "./types.ts";

function toWebUrl(typed: string): string | undefined {
  const text = typed.trim();
  const scheme = /^(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i.test(text) ? "http" : "https";
  const url = URL.parse(text.includes("://") ? text : `${scheme}://${text}`);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined;
}

interface BrowserPaneProps extends Pick<PreviewPaneProps, "renderBrowserPage" | "onClose"> {
  readonly initialUrl: string;
}

/** A web page with an address bar. */
export function BrowserPane({ initialUrl, renderBrowserPage, onClose }: BrowserPaneProps) {
  const t = useTranslate();
  const [url, setUrl] = useState(initialUrl);
  // Undefined means that nothing is being typed. An emptied field is "", which stays empty instead
  // of falling back to the address.
  const [draft, setDraft] = useState<string>();
  const [reloadKey, setReloadKey] = useState(0);
  const typedUrl = toWebUrl(draft ?? url);
  const go = () => {
    if (!typedUrl) return;
    setUrl(typedUrl);
    setDraft(undefined);
  };
  return (
    <>
      <PaneHeader onClose={onClose}>
        <Input
          aria-label={t("desktop.workbench.preview.address")}
          aria-invalid={!typedUrl}
          spellCheck={false}
          value={draft ?? url}
          onValueChange={setDraft}
          onEnter={go}
          onBlur={() => setDraft(undefined)}
          className="mr-1 -ml-2 min-w-0 grow text-sm"
        />
        <IconButton
          size="compact"
          icon={RotateCw}
          label={t("common.refresh")}
          onClick={() => setReloadKey(reloadKey + 1)}
        />
        <IconButton
          size="compact"
          icon={ExternalLink}
          label={t("desktop.workbench.preview.openInBrowser")}
          onClick={() => window.open(url, "_blank", "noreferrer")}
        />
      </PaneHeader>
      {renderBrowserPage?.({
        url,
        title: t("desktop.workbench.preview.webPage"),
        reloadKey,
        onNavigate: setUrl,
      })}
    </>
  );
}
