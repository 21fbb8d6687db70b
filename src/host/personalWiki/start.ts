/*
 * Hooks the personal wiki into the host's start and opens Markdown files that arrive from outside.
 * Indexes and service are lazy and their modules are imported on demand, so starting up only
 * registers them. The current identity's scope is shared between the identity follower and the
 * loading of the indexes, whichever comes first. Closing and clean-up are registered with the host
 * as well.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { externalMarkdown } from "./externalMarkdown.ts";
import { personalWikiService } from "./tokens.ts";

export const personalWiki: StartStep = {
  name: "personal wiki",
  run(host) {
    const { application } = host.shell;
    // What the system's own folders are depends on the real one.
    const rules = { platform: application.platform, environment: host.environment };
    // Kept out here because the identity may be known long before the indexes are loaded.
    let scope: string | undefined;
    const { userData } = application.paths;
    const indexes = lazy(async () => {
      const [{ PersonalWikiIndexes }, { usableDirectory }, { wikiPlaces }] = await Promise.all([
        import("./index/indexes.ts"),
        import("./repository/locations.ts"),
        import("./ownerData.ts"),
      ]);
      const created = new PersonalWikiIndexes(wikiPlaces(userData).indexes, (folder) =>
        usableDirectory(folder, rules),
      );
      // Applies the latest scope, which the follower could only note down while there were no
      // indexes.
      created.retainScope(scope);
      return created;
    });
    const service = lazy(async () => {
      const { createPersonalWiki } = await import("./create.ts");
      // Gets the same rules as the indexes, so both judge folders alike.
      return createPersonalWiki(host, await indexes.load(), rules);
    });
    host.services.personalWiki = service;
    host.ownerData.push(async (owner) => (await import("./ownerData.ts")).wikiOwnerData(userData, owner));
    // The same lazy value stands behind all three tokens and host.services, so their users share
    // one service.
    host.provide(personalWikiService, service);
    host.provide(workbenchPorts.personalWikiSearchRootResolver, service);
    host.provide(workbenchPorts.personalWikiTool, service);
    host.identityFollowers.push({
      failureCode: "DESKTOP_PERSONAL_WIKI_INDEX_SCOPE_FAILED",
      reconcile(state) {
        // Set before the indexes are asked, so a later load finds it. It joins actor and workspace
        // with a colon; signed out, it is undefined.
        scope = state.authenticated ? `${state.actorId}:${state.currentWorkspaceId}` : undefined;
        // ifLoaded spares a change of identity from loading indexes that nobody has used.
        return indexes.ifLoaded((loaded) => loaded.retainScope(scope));
      },
    });
    // Start-up doesn't wait for this, so a failure is recorded here and not thrown.
    void host.calm
      .then(async () => {
        // Asked only once the host is calm, since quitting may have begun in the meantime.
        if (!host.quitRequested) await (await import("./ownerData.ts")).removeUnusedIndexes(userData);
      })
      .catch((failure: unknown) => recordDesktopError("DESKTOP_PERSONAL_WIKI_INDEX_REMOVAL_FAILED", failure));
    host.quit.atOnce.push(() => indexes.ifLoaded((loaded) => loaded.close()));
  },
};

/** Files that the user opened with the application, once its own window is up. */
export const externalMarkdownFiles: StartStep = {
  name: "external Markdown files",
  after: [personalWiki],
  afterWindow: true,
  run(host) {
    const files = host.use(externalMarkdown);
    // Registered before any file is opened, so that quitting early closes it too.
    host.quit.atOnce.push(() => files.close());
    // Start-up doesn't wait for their window.
    void files.openWith(async (file) =>
      (await host.use(personalWikiService).load()).openExternalMarkdown(file),
    );
  },
};
