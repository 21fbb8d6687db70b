import path from "node:path";

/** Whether the candidate is the root or lies below it. Compares text: pass real paths. */
export function isInside(root: string, candidate: string): boolean {
  const relative = path.relative(root, candidate);
  return relative !== ".." && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative);
}

/** The relative path with "/" separators on every system. */
export const relativeSlashPath = (root: string, file: string): string =>
  path.relative(root, file).replaceAll(path.sep, "/");
