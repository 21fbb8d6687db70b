/** Hidden files, programs' packages and, with ~$, Word's own files of documents that somebody has open. */
const SCRATCH = /^(?:\..*|~\$.*|node_modules|__pycache__|venv)$/;

/** Whether a file or folder of this name is no result of whoever works in its folder. */
export const isScratch = (name: string): boolean => SCRATCH.test(name);
