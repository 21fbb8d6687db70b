import { DatabaseSync } from "node:sqlite";
import { createFile, hasCode } from "../../../files/durable.ts";
import {
  fileIdentity,
  placesOf,
  type FailureReport,
  type FolderPlaces,
  type SessionFolder,
} from "../folder.ts";
import { prepareSchema } from "./schema.ts";
import { registerFunctions } from "./sqlFunctions.ts";

const BUSY_TIMEOUT_MS = 3000;
const STATEMENTS = 200;

/** What SQLite makes by itself may be read by others. */
export function createPrivately(file: string): void {
  try {
    createFile(file);
  } catch (failure) {
    if (!hasCode(failure, "EEXIST")) throw failure;
  }
}

/** Makes the index if there is none, and brings one of an older release up to date. */
export function openDatabase(
  root: string,
  report: FailureReport,
  places: FolderPlaces = placesOf(root),
): SessionFolder {
  const { indexFile } = places;
  createPrivately(indexFile);
  const database = new DatabaseSync(indexFile, { timeout: BUSY_TIMEOUT_MS });
  try {
    const folder: SessionFolder = {
      root,
      ...places,
      database,
      sql: database.createTagStore(STATEMENTS),
      report,
      flushing: "FULL",
      readWindow: undefined,
      indexIdentity: fileIdentity(indexFile),
    };
    registerFunctions(folder);
    prepareSchema(database);
    return folder;
  } catch (failure) {
    database.close();
    throw failure;
  }
}
