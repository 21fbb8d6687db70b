import { enableCompileCache } from "node:module";
import path from "node:path";

/** Two folders up, from the sources as from what is built of them. */
const folder = path.dirname(path.dirname(import.meta.dirname));

// It serves only code that is loaded afterwards, and is off where the folder is read-only.
enableCompileCache(path.join(folder, "dist", "compile-cache"));

const [{ openDesktopShell }, { enterDesktop }, { PRODUCTION_DESKTOP_IDENTITY }] = await Promise.all([
  import("../../platform/desktop-shell/index.ts"),
  import("./startup/entry.ts"),
  import("../main/shell/applicationIdentity.ts"),
]);

await enterDesktop(openDesktopShell({ name: PRODUCTION_DESKTOP_IDENTITY.productName, folder }), process.env);
