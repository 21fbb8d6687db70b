import { DatabaseSync } from "node:sqlite";
import { prepareOnce } from "@corvane/node/statements.ts";
import { createFile, hasCode } from "../../../files/durable.ts";
import {
  fileIdentity,
  placesOf,
  type FailureReport,
  type FolderPlaces,
  type SessionFolder,
} from "../folder.ts";
import { isDiskFull } from "../indexFailures.ts";
import { prepareSchema } from "./schema.ts";
import { registerFunctions } from "./sqlFunctions.ts";

const BUSY_TIMEOUT_MS = 3000;

/** What SQLite makes by itself may be read by others. */
export function createPrivately(file: string): void {
  try {
    createFile(file);
  } catch (failure) {
    if (!hasCode(failure, "EEXIST")) throw failure;
  }
}

function connect(
  root: string,
  report: FailureReport,
  places: FolderPlaces,
  isShared: boolean,
): SessionFolder {
  const { indexFile } = places;
  const database = new DatabaseSync(indexFile, { timeout: BUSY_TIMEOUT_MS });
  try {
    if (!isShared) database.exec("PRAGMA locking_mode = EXCLUSIVE");
    const folder: SessionFolder = {
      root,
      ...places,
      database,
      sql: prepareOnce(database),
      report,
      flushing: "FULL",
      readWindow: undefined,
      verifiedLogs: new Map(),
      indexIdentity: fileIdentity(indexFile),
      isShared,
    };
    registerFunctions(folder);
    prepareSchema(database);
    return folder;
  } catch (failure) {
    database.close();
    throw failure;
  }
}

/** Makes the index if there is none, and brings one of an older release up to date. */
export function openDatabase(
  root: string,
  report: FailureReport,
  places: FolderPlaces = placesOf(root),
): SessionFolder {
  createPrivately(places.indexFile);
  try {
    return connect(root, report, places, true);
  } catch (failure) {
    // Connections coordinate through a shared file. If the disk has no room for it, a single one can still read.
    if (!isDiskFull(failure)) throw failure;
    return connect(root, report, places, false);
  }
}
