import path from "node:path";

/** Where the programs of a home folder keep their settings, keys and messages. On a Mac, documents in the cloud lie there, too. */
export const isPrivate = (home: string, file: string): boolean =>
  /^(?:\.(?!\.)|(?:Library(?![\\/](?:CloudStorage|Mobile Documents)[\\/])|AppData)(?:[\\/]|$))/i.test(
    path.relative(home, file),
  );
