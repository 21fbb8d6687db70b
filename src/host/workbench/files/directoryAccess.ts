/** Bookmarks that the product makes itself, for which the system has nothing to grant. */
const OWN_BOOKMARK = /^(?:selection|managed|digital-companion|workflow-recorder):/;

/** Begins the access that a bookmark of macOS grants; what it gives ends it. */
export type StartAccess = (bookmark: string) => (() => void) | undefined;

export type DirectoryAccess = <Result>(
  bookmark: string | undefined,
  operation: () => Result | Promise<Result>,
) => Promise<Result>;

/**
 * Runs operations on a folder that the user has chosen. In a sandbox macOS opens the folder only as long
 * as its bookmark is in use; elsewhere, and in a shell that knows no such access, there is none to begin.
 */
export const createDirectoryAccess =
  (platform: NodeJS.Platform, startAccess?: StartAccess): DirectoryAccess =>
  async (bookmark, operation) => {
    const isGranted = platform === "darwin" && bookmark && !OWN_BOOKMARK.test(bookmark);
    const stop = isGranted ? startAccess?.(bookmark) : undefined;
    try {
      return await operation();
    } finally {
      stop?.();
    }
  };

/** The desktop shell is not sandboxed and issues no system bookmarks, so it has no access to start. */
export const withWorkbenchDirectoryAccess = createDirectoryAccess(process.platform);
