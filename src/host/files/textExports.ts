import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { FileDialog } from "../../../platform/desktop-shell/index.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";

export interface TextSavePort {
  /** Resolves to false when the user cancels. */
  save(file: { readonly content: string; readonly suggestedFileName: string }): Promise<boolean>;
}

export const valueFlowEvidenceExport = serviceToken<TextSavePort>(
  "DESKTOP_VALUE_FLOW_EVIDENCE_EXPORT_UNAVAILABLE",
);
export const companionMemoryExport = serviceToken<TextSavePort>("IPC_CAPABILITY_UNAVAILABLE");

const textSavePort = (host: DesktopHost, filters: NonNullable<FileDialog["filters"]>): TextSavePort => ({
  async save({ content, suggestedFileName }) {
    const { shell, mainWindow } = host;
    const target = await shell.dialogs.save({
      // The name may come from a record, and must not choose the folder.
      defaultPath: path.join(shell.application.paths.documents, path.basename(suggestedFileName)),
      filters,
      parent: mainWindow?.destroyed ? undefined : mainWindow,
    });
    if (!target) return false;
    // Writing in place would keep the permissions of the file that is replaced.
    const { saveThroughTemporaryFile } = await import("./attachmentSaving.ts");
    await saveThroughTemporaryFile(target, (temporary) =>
      writeFile(temporary, content, { mode: 0o600, flag: "wx", flush: true }),
    );
    return true;
  },
});

export const textExports: StartStep = {
  name: "text exports",
  run(host) {
    host.provide(valueFlowEvidenceExport, textSavePort(host, [{ name: "JSON", extensions: ["json"] }]));
    host.provide(companionMemoryExport, textSavePort(host, [{ name: "Markdown", extensions: ["md"] }]));
  },
};
