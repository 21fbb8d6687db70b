import type { ComposedLink, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { ExternalUrlPolicy } from "../../main/shell/externalUrls.ts";
import { isAllowedDesktopFrameNavigation, isSafeWebPreviewUrl } from "../../main/resources/frames.ts";
import {
  DESKTOP_MANAGED_AUTHORIZATION_OPEN_FAILED_CHANNEL,
  DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";

export const COMPOSED_LINK: ComposedLink = "about:composed";
const AUTHORIZATION_OPEN_FAILED = "RUDUZOROR_MCP_AUTHORIZATION_OPEN_FAILED";

/** Opens the sign-in pages of outside services, which need a browser of their own. */
export interface ManagedAuthorization {
  accepts(url: string): boolean;
  open(url: string): Promise<void>;
}

export interface NavigationRules {
  readonly externalUrls: ExternalUrlPolicy;
  /** Identifies the control plane's own pages that frames may show. */
  readonly controlPlaneUrl: string;
  /** Whether the host itself issued this address as a preview. */
  readonly isTrustedPreview: (url: string) => boolean;
  /** Whether it is the desktop of a cloud sandbox that this application holds a lease on. */
  readonly isTrustedDesktopUrl?: (url: string) => boolean;
  readonly authorization?: ManagedAuthorization;
  /** Whether a link that the user has clicked in what this opener shows may take its address outside. */
  readonly mayFollow: (window: ShellWindow, opener: string, url: string) => Promise<boolean>;
  /** Starts a message or a call that the user has clicked in a preview. */
  readonly openContact?: (url: string) => Promise<void>;
}

/** Some mail programs attach the file that a link names. */
const isContact = (address: string) => {
  const url = URL.parse(address);
  return (
    /^(?:mailto|tel):$/.test(url?.protocol ?? "") &&
    ![...(url?.searchParams.keys() ?? [])].some((name) => /attach/i.test(name))
  );
};

/**
 * Keeps the window on the application's own page: everything else opens outside, or not at all. Returns how a menu
 * opens a link.
 */
export function installExternalNavigation(
  window: ShellWindow,
  rules: NavigationRules,
): (url: string, opener?: string) => void {
  const { authorization, externalUrls } = rules;

  async function authorize(url: string, service: ManagedAuthorization): Promise<void> {
    try {
      await service.open(url);
    } catch {
      // The address holds short-lived credentials, and so may the failure.
      recordDesktopError(AUTHORIZATION_OPEN_FAILED, new Error(AUTHORIZATION_OPEN_FAILED));
      sendToLiveWindow(window, DESKTOP_MANAGED_AUTHORIZATION_OPEN_FAILED_CHANNEL, AUTHORIZATION_OPEN_FAILED);
    }
  }

  function openOutside(url: string, embedded: boolean): void {
    if (authorization?.accepts(url)) void authorize(url, authorization);
    else if (embedded && isContact(url)) rules.openContact?.(url).catch(() => undefined);
    // What a preview shows comes from anywhere, so it gets no say in what is opened on this machine.
    else if (!embedded || !/^file:/i.test(url)) externalUrls.openExternal(url).catch(() => undefined);
  }

  async function follow(url: string, embedded: boolean, opener: string): Promise<void> {
    if (await rules.mayFollow(window, opener, url)) openOutside(url, embedded);
  }

  function open(url: string, embedded: boolean, opener: string | undefined): void {
    if (opener === undefined) openOutside(url, embedded);
    else follow(url, embedded, opener).catch(() => undefined);
  }

  window.page.setNavigationPolicy({
    newWindow: open,
    leave(url, embedded) {
      if (/^(?:https?|file):\/\//i.test(url)) openOutside(url, embedded);
    },
    guest: isSafeWebPreviewUrl,
    embeds: (url) => rules.isTrustedDesktopUrl?.(url) ?? false,
    frame(url) {
      const allowed = isAllowedDesktopFrameNavigation(url, rules.controlPlaneUrl, rules.isTrustedPreview);
      if (!allowed) sendToLiveWindow(window, DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL, { url });
      return allowed;
    },
  });
  return (url, opener) => open(url, opener !== undefined && opener !== COMPOSED_LINK, opener);
}
