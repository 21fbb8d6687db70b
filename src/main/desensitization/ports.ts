/** What the redaction service needs of this computer's disk. `src/host/desensitization/files.ts` has it. */

export interface SealedStorage {
  encrypt(text: string): Uint8Array;
  decrypt(sealed: Uint8Array): string;
}

/** One sealed file for each scope, under the scope's key. */
export interface ProfileFiles {
  read(key: string): Promise<Uint8Array | undefined>;
  /** Replaces the file once `verify` allows it; by then the new content is on disk. */
  write(key: string, content: Uint8Array, verify: () => Promise<void>): Promise<void>;
  isRegularFile(key: string): Promise<boolean>;
  /** Keeps a copy of a file that can't be opened. */
  backUp(key: string, content: Uint8Array): Promise<void>;
  /** Renames a file that can't be opened. */
  setAside(key: string): Promise<void>;
}

/** A private folder for the copies that one engine run works on. */
export interface WorkingFolder {
  readonly path: string;
  write(name: string, bytes: Uint8Array): Promise<void>;
  /** Writes a document that the engine has another program convert, and gives what that will read. */
  writeForConversion(name: string, bytes: Uint8Array): Promise<Uint8Array>;
  /** Fails for anything but a regular file, and for one that is larger. */
  read(name: string, maxBytes: number): Promise<Uint8Array>;
  remove(): Promise<void>;
}

export interface RedactionFiles {
  readonly profiles: ProfileFiles;
  createFolder(prefix: "job-" | "preview-"): Promise<WorkingFolder>;
  /** Removes what a killed engine was converting. Nothing may be running. */
  clearTemporary(): Promise<void>;
  /** Keeps the sealed account of a redacted copy, under the copy's digest. */
  saveReceipt(scopeKey: string, sha256: string, content: Uint8Array): Promise<void>;
}
