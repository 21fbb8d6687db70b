/*
 * Shows Markdown files from outside the wiki as tabs of one window, the first named by the
 * window's address and later ones sent by the host. Each tab's page reports its unsaved state
 * here, keyed by sourceId. From that the window tells the host whether any text is unsaved and
 * decides whether closing must ask first. Closing a tab and closing the window both end in the
 * same removal of tabs, and the window closes itself once the last one is gone.
 */
import { DesktopBrandMark } from "@corvane/product-ui/brand/DesktopBrandMark.tsx";
import { ProductToaster } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { DocumentTabs } from "@corvane/product-ui/components/layout/DocumentTabs.tsx";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { UnsavedDocument } from "@corvane/product-ui/personalWiki/screen.ts";
import { useShortcuts } from "@corvane/product-ui/personalWiki/useShortcuts.ts";
import FileText from "lucide-react/icons/file-text";
import { Activity, use, useEffect, useEffectEvent, useRef, useState } from "react";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { AccountContext, useBridge } from "../data/pageContext.ts";
import { DesktopPersonalWikiPage } from "./DesktopPersonalWikiPage.tsx";
import {
  closeExternalTab,
  externalMarkdownWindowInitialTab,
  openExternalTab,
  type ExternalMarkdownTabs,
} from "./externalTabs.ts";
import { UnsavedDialog } from "./UnsavedDialog.tsx";

/**
 * Does nothing: it swallows failed reports to the host, and as onNavigate it keeps a page from
 * leading away from its document.
 */
const stay = () => {};

const ExternalMarkdownWindowState = ({ message }: { readonly message: string }) => (
  <div role="status" className="grid h-dvh place-content-center justify-items-center gap-4 text-muted">
    <DesktopBrandMark className="block size-12" />
    {message}
  </div>
);

/**
 * Marks the body for as long as the window is mounted and takes the marks off again. The inset
 * mark is set only for the exact value "true".
 */
function useWindowMarks(): void {
  useEffect(() => {
    const { dataset } = document.body;
    dataset["surface"] = "external-markdown-window";
    const isInset = new URLSearchParams(location.search).get("titlebarInset") === "true";
    if (isInset) dataset["nativeTitlebarInset"] = "true";
    return () => {
      delete dataset["surface"];
      delete dataset["nativeTitlebarInset"];
    };
  }, []);
}

/** The window for Markdown files from outside the wiki, each in a tab that keeps its edits. */
export function DesktopExternalMarkdownWindow() {
  const t = useTranslate();
  const locale = useLocale();
  const { personalWiki } = useBridge();
  const workspace = currentWorkspace(use(AccountContext));
  // The address is read once. Later tabs come through the bridge and do not change it.
  const [initialTab] = useState(() => externalMarkdownWindowInitialTab(location.search));
  const [{ tabs, activeSourceId }, setTabs] = useState<ExternalMarkdownTabs>({
    tabs: initialTab ? [initialTab] : [],
    activeSourceId: initialTab?.sourceId,
  });
  // The last state each page has reported. Closing a tab does not remove its entry, so whoever
  // asks what is unsaved has to start from the open tabs, as below.
  const [documents, setDocuments] = useState<ReadonlyMap<string, UnsavedDocument>>(new Map());
  /** The tabs whose text the user is asked about. */
  const [closing, setClosing] = useState<{ readonly ids: readonly string[]; readonly isWindow: boolean }>();
  useWindowMarks();

  // Removes the tabs one after the other from the latest state, so the active tab is chosen anew
  // at each step. It doesn't ask; callers have settled unsaved text before.
  function close(ids: readonly string[]): void {
    setClosing(undefined);
    setTabs((last) => ids.reduce(closeExternalTab, last));
  }
  const unsaved = tabs.filter(({ sourceId }) => documents.get(sourceId)?.isUnsaved);
  const hasUnsavedText = unsaved.length > 0;
  // The update works on the last state, so the listener needs no tabs of its own and stays
  // subscribed while they change.
  useEffect(
    () => personalWiki.onExternalMarkdownOpened((tab) => setTabs((last) => openExternalTab(last, tab))),
    [personalWiki],
  );
  const closeWindow = () => close(tabs.map(({ sourceId }) => sourceId));
  // An effect event sees the unsaved tabs of the latest render, although the effect that calls it
  // subscribes only once per bridge.
  const askForAll = useEffectEvent(() => {
    if (hasUnsavedText) setClosing({ ids: unsaved.map(({ sourceId }) => sourceId), isWindow: true });
    else closeWindow();
  });
  useEffect(() => personalWiki.onExternalMarkdownClosing(() => askForAll()), [personalWiki]);
  // After the listeners: the host then sends what it has kept back.
  useEffect(() => {
    // Sent at mount and whenever the answer flips, not at each keystroke.
    personalWiki.reportUnsavedExternalMarkdown(hasUnsavedText).catch(stay);
  }, [personalWiki, hasUnsavedText]);

  const title = tabs.find(({ sourceId }) => sourceId === activeSourceId)?.title;
  useEffect(() => {
    if (title !== undefined) document.title = title;
  }, [title]);

  // Tells a window whose tabs were all closed from one that never had any. The second stays open
  // and shows its message.
  const wasOpen = useRef(tabs.length > 0);
  useEffect(() => {
    // The host is told that nothing is unsaved before the window closes. The catch comes before
    // the then, so a failed report does not keep the window open.
    if (tabs.length > 0) wasOpen.current = true;
    else if (wasOpen.current)
      void personalWiki
        .reportUnsavedExternalMarkdown(false)
        .catch(stay)
        .then(() => window.close());
  }, [tabs.length, personalWiki]);

  // A tab whose page has reported nothing yet counts as saved and closes at once.
  const closeTab = (sourceId: string) =>
    documents.get(sourceId)?.isUnsaved ? setClosing({ ids: [sourceId], isWindow: false }) : close([sourceId]);
  useShortcuts({ "mod+shift+w": () => activeSourceId !== undefined && closeTab(activeSourceId) });

  // After the last tab the effect above closes the window. Until then nothing is drawn, as the
  // failure message below would flash up.
  if (initialTab && tabs.length === 0) return null;
  if (!workspace) return <ExternalMarkdownWindowState message={t("personalWiki.externalNeedsWorkspace")} />;
  if (!initialTab || activeSourceId === undefined)
    return <ExternalMarkdownWindowState message={t("desktop.shell.loadFailed")} />;

  // Looked up at each render, so saving and discarding reach the newest state that a page has
  // reported.
  const asked = closing?.ids.flatMap((id) => documents.get(id) ?? []) ?? [];
  // Closing the window takes the saved tabs too. With a saved and b unsaved, the question names
  // only b, but both close afterwards.
  const finishClosing = () => (closing?.isWindow ? closeWindow() : close(closing?.ids ?? []));
  return (
    <main aria-label={t("personalWiki.title")} className="flex h-dvh flex-col bg-surface">
      <div className="flex h-10 shrink-0 border-b border-line bg-canvas">
        <DocumentTabs
          aria-label={t("personalWiki.title")}
          tabs={tabs.map((tab) => ({
            id: tab.sourceId,
            title: tab.title,
            icon: FileText,
            isUnsaved: documents.get(tab.sourceId)?.isUnsaved ?? false,
          }))}
          activeId={activeSourceId}
          onSelect={(sourceId) => setTabs((last) => ({ ...last, activeSourceId: sourceId }))}
          onClose={closeTab}
        />
      </div>
      {tabs.map(({ sourceId }) => (
        <Activity key={sourceId} mode={sourceId === activeSourceId ? "visible" : "hidden"}>
          <div className="min-h-0 grow">
            <DesktopPersonalWikiPage
              controller={personalWiki}
              locale={locale}
              workspaceId={workspace.id}
              presentation="document-window"
              route={`/wiki/external/${sourceId}`}
              onNavigate={stay}
              onUnsavedChange={(state) => setDocuments((last) => new Map([...last, [sourceId, state]]))}
            />
          </div>
        </Activity>
      ))}
      {closing && asked.length > 0 && (
        <UnsavedDialog
          titles={tabs.filter(({ sourceId }) => closing.ids.includes(sourceId)).map((tab) => tab.title)}
          onCancel={() => setClosing(undefined)}
          onDiscard={() => {
            // Discarding comes first, while the pages are still mounted.
            for (const document of asked) document.discard();
            finishClosing();
          }}
          onSave={async () => {
            // The documents are saved side by side. One false is enough to keep every tab open,
            // also those that were saved.
            const saved = await Promise.all(asked.map((document) => document.save()));
            if (saved.every(Boolean)) finishClosing();
            return saved.every(Boolean);
          }}
        />
      )}
      <ProductToaster />
    </main>
  );
}
