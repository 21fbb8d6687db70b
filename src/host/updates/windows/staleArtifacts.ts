import { rm, stat } from "node:fs/promises";
import path from "node:path";

interface Installation {
  /** The application's executable. */
  readonly applicationPath: string;
  readonly applicationName: string;
  readonly applicationData: string;
}

/** Removes what finished installations on Windows leave: copies of the old version, and a second menu entry. */
export async function cleanupStaleDesktopUpdateArtifacts({
  applicationData,
  applicationName,
  applicationPath,
}: Installation): Promise<void> {
  if (!(await stat(applicationPath).catch(() => undefined))) return;
  const root = path.dirname(applicationPath);
  const menu = path.join(applicationData, "Microsoft", "Windows", "Start Menu", "Programs");
  const stale = [
    `${root}.previous-install`,
    `${root}.previous-install.staging`,
    path.join(menu, applicationName),
  ];
  for (const folder of stale) await rm(folder, { recursive: true, force: true });
}
