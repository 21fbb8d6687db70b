/*
 * Adds the home folder service to the host during start. The step itself only sets up the record
 * folder and leaves a lazy factory behind; the factory imports the heavier modules, loads the
 * directories and joins records, consents, system access and the scanner into one connections
 * object.
 */
import { opendir } from "node:fs/promises";
import path from "node:path";
import type { DesktopShell } from "../../../platform/desktop-shell/index.ts";
import type { HomeFolderSystemAccess } from "../../main/homeFolders/ports.ts";
import { requireService } from "../../main/requestRows.ts";
import { lazy } from "../../shared/async/lazy.ts";
import type { StartStep } from "../lifecycle/host.ts";

const MACOS_SETTINGS =
  "x-apple.systempreferences:com.apple.settings.PrivacySecurity.extension?Privacy_FilesAndFolders";

const systemAccess = ({ application, opener }: DesktopShell): HomeFolderSystemAccess => ({
  macOS: application.platform === "darwin",
  // Success means that the folder can be opened and read; the entry itself is dropped, and an
  // empty folder passes because read then gives null. Either call throws on failure, and `await
  // using` closes the handle in both cases.
  async verifyFixedDirectory(folder) {
    await using directory = await opendir(folder);
    await directory.read();
  },
  openFilesAndFoldersSettings: () => opener.openUrl(MACOS_SETTINGS),
});

export const homeFolders: StartStep = {
  name: "home folders",
  run(host) {
    const { home, desktop, documents, downloads } = host.shell.application.paths;
    // The callback names the record file that belongs to an owner in this folder.
    const root = host.memberFolder("home-folder-connections", async (owner, folder) => [
      (await import("./recordStore.ts")).homeFolderRecord(folder, owner),
    ]);
    host.services.homeFolders = lazy(async () => {
      const [{ DesktopHomeFolderConnections }, { HomeFolderRecords }, { scanFixedFolder }, directories] =
        await Promise.all([
          import("../../main/homeFolders/connections.ts"),
          import("./recordStore.ts"),
          import("./folderScan.ts"),
          requireService(host.services, "directories").load(),
        ]);
      const settings = requireService(host.services, "productSettings");
      // The record schema compares these with resolved paths, so they must be resolved as well: a
      // trailing slash here would make every matching record invalid.
      const expectedPaths = {
        desktop: path.resolve(desktop),
        documents: path.resolve(documents),
        downloads: path.resolve(downloads),
      };
      return new DesktopHomeFolderConnections({
        records: new HomeFolderRecords(root, expectedPaths, home),
        directories,
        expectedPaths,
        system: systemAccess(host.shell),
        consents: {
          // The same settings method serves both directions: without a second argument it reads
          // the consent, with one it stores it.
          load: async (owner) => (await settings.load()).homeFolderConsent(owner),
          save: async (owner, consent) => (await settings.load()).homeFolderConsent(owner, consent),
        },
        scan: scanFixedFolder,
      });
    });
  },
};
