import path from "node:path";

/** Where the programs of a home folder keep their settings, keys and messages. */
export const isPrivate = (home: string, file: string): boolean =>
  /^(?:\.(?!\.)|(?:Library|AppData)(?:[\\/]|$))/i.test(path.relative(home, file));
