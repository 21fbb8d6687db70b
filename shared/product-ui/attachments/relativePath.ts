/** Marks a file as the browser marks those of a chosen folder. */
export const withRelativePath = (file: File, relativePath: string): File =>
  Object.defineProperty(file, "webkitRelativePath", { value: relativePath });
