/** Opens the system's file chooser. Resolves to null when cancelled. */
export function pickFiles({ multiple = true, webkitdirectory = false, accept = "" } = {}): Promise<
  File[] | null
> {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    multiple,
    webkitdirectory,
    accept,
    hidden: true,
  });
  // Only a folder's native path is ever needed, and preparing to look paths up freezes the page briefly.
  input.toggleAttribute("data-contents-only", !webkitdirectory);
  document.body.append(input);
  return new Promise<File[] | null>((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]), { once: true });
    input.addEventListener("cancel", () => resolve(null), { once: true });
    input.click();
  }).finally(() => input.remove());
}

export const pickFolderFiles = (): Promise<File[] | null> => pickFiles({ webkitdirectory: true });
