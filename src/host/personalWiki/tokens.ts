import type { PersonalWikiService } from "../../main/personalWiki/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const personalWikiService = serviceToken<Lazy<PersonalWikiService>>("IPC_CAPABILITY_UNAVAILABLE");

/** Shows a Markdown file from outside the wiki in a window of its own, which it opens or focuses. */
export const externalMarkdownWindow = serviceToken<(sourceId: string, title: string) => Promise<void>>(
  "DESKTOP_PERSONAL_WIKI_EXTERNAL_DOCUMENT_INVALID",
);
