const FOREIGN_FOLDERS = new Set([".git", ".hg", ".svn", "node_modules", "__pycache__", ".venv"]);

/** Whether programs keep others' files in such a folder. It is searched and attached only when it is named itself. */
export const isForeignFolder = (name: string): boolean => FOREIGN_FOLDERS.has(name);
