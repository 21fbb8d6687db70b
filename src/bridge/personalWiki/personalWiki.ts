import { isString } from "@corvane/client-sdk/validation/values.ts";
import {
  DESKTOP_EXTERNAL_MARKDOWN_CLOSING_CHANNEL,
  DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL,
  DESKTOP_PERSONAL_WIKI_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { isDesktopExternalMarkdownTab } from "../../shared/shell/externalMarkdown.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push, signal } from "../pushes.ts";

export const personalWikiBridge = bridgeExtension("personalWiki", ({ subscribe }) =>
  listeners(subscribe, {
    onExternalMarkdownOpened: push(DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL, isDesktopExternalMarkdownTab),
    /** The user wants to close the window, which still has unsaved text. */
    onExternalMarkdownClosing: signal(DESKTOP_EXTERNAL_MARKDOWN_CLOSING_CHANNEL),
    /** With the workspace whose wiki changed; only for what pages have saved into it. */
    onRepositoryChanged: push(DESKTOP_PERSONAL_WIKI_CHANGED_CHANNEL, isString),
  }),
);
