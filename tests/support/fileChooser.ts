import type { Locator } from "playwright-core";

/** Opens the system's file chooser with a button, by keyboard since a toast may lie over it, and answers it. */
export async function chooseFile(
  button: Locator,
  file: { readonly name: string; readonly mimeType: string; readonly buffer: Buffer },
): Promise<void> {
  const [chooser] = await Promise.all([button.page().waitForEvent("filechooser"), button.press("Enter")]);
  await chooser.setFiles(file);
}
