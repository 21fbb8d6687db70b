/** Opens the system's folder chooser. Resolves with the folder's files, or null when cancelled. */
export function pickFolderFiles(): Promise<File[] | null> {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    multiple: true,
    webkitdirectory: true,
    hidden: true,
  });
  document.body.append(input);
  return new Promise<File[] | null>((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]), { once: true });
    input.addEventListener("cancel", () => resolve(null), { once: true });
    input.click();
  }).finally(() => input.remove());
}
