import { desktopOpenUrl } from "@corvane/client-sdk/shell/desktopOpenUrl.ts";
import { normalizeDesktopDeepLink } from "../../main/shell/applicationIdentity.ts";
import { DeepLinkInbox } from "../../main/shell/deepLinks.ts";
import { DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL } from "../../shared/ipc/channels.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { focusDesktopWindow, reopenDesktopWindow, showDesktopWindow } from "../window/desktopWindow.ts";
import { ExternalMarkdownQueue, externalMarkdown } from "../personalWiki/externalMarkdown.ts";
import type { DesktopHost } from "../lifecycle/host.ts";

/** Links may carry a sign-in code or an invitation: one that is refused is never recorded. */
function acceptDeepLink(host: DesktopHost, inbox: DeepLinkInbox, rawUrl: string): void {
  if (rawUrl === desktopOpenUrl(host.identity.variant)) return showDesktopWindow(host);
  focusDesktopWindow(host);
  try {
    inbox.accept(normalizeDesktopDeepLink(rawUrl, host.identity));
    sendToLiveWindow(host.mainWindow, DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL);
  } catch {
    // Invalid, pending already, or one too many.
  }
}

/** Takes links and files from this start, from later starts and from the system. */
export function acceptOpenRequests(host: DesktopHost): void {
  const { application } = host.shell;
  const inbox = new DeepLinkInbox();
  host.services.deepLinks = inbox;
  const markdown = new ExternalMarkdownQueue();
  host.provide(externalMarkdown, markdown);
  /** Whether the command line asks for anything but the application itself. */
  const acceptArguments = (commandLine: readonly string[]): boolean => {
    const link = commandLine.find((text) => text.startsWith(`${host.identity.urlScheme}://`));
    if (link !== undefined) acceptDeepLink(host, inbox, link);
    return markdown.acceptArguments(commandLine) || link !== undefined;
  };
  application.on("second-instance", (commandLine) => {
    if (!acceptArguments(commandLine)) reopenDesktopWindow(host);
  });
  application.on("open-url", (url) => acceptDeepLink(host, inbox, url));
  application.on("open-file", (file) => markdown.accept(file));
  acceptArguments(application.commandLine);
}
