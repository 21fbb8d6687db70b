import type { StartStep } from "../lifecycle/host.ts";
import { officeDocumentPreviewer } from "../workbench/files/start.ts";

export const documents: StartStep = {
  name: "documents",
  run(host) {
    host.provide(officeDocumentPreviewer, async (...values) => {
      const [{ previewOfficeDocument }] = await Promise.all([
        import("./officeDocumentPreview.ts"),
        host.searchPath,
      ]);
      return previewOfficeDocument(...values);
    });
  },
};
