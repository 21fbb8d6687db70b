/*
 * Converts an office file to PDF through the document runtime: asks what is installed, writes the
 * file without its outside links into a fresh folder, has it converted there and reads the result
 * back before the folder goes.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { officeFamily, type DocumentRuntime } from "@corvane/client-sdk/documents/runtimeContract.ts";
import { withoutOutsideLinks } from "./withoutOutsideLinks.ts";

/** An office file as a PDF, by Microsoft Office or WPS. Nothing where Windows has neither. */
export async function convertWithCom(
  runtime: DocumentRuntime,
  bytes: Uint8Array,
  extension: string,
): Promise<Uint8Array | undefined> {
  const inventory = await runtime.inspectSystemOffice();
  const family = officeFamily(extension);
  const isInstalled = inventory.applications.some(
    (each) => each.family === family && each.automation === "windows-com",
  );
  if (!isInstalled) return undefined;
  const directory = await mkdtemp(path.join(tmpdir(), "corvane-presentation-preview-"));
  try {
    const source = path.join(directory, `source${extension}`);
    // These programs keep their network.
    await writeFile(source, await withoutOutsideLinks(bytes), { flag: "wx", mode: 0o600 });
    // Without `await` here, the folder would be removed while the conversion or the reading is
    // still under way.
    return await readFile((await runtime.convertOfficeWithCom(inventory, source, directory, "pdf")).path);
  } finally {
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
  }
}
