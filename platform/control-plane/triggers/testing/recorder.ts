/*
 * Provides a trigger owner that writes the text of an occasion into a table, and starts a control
 * plane with that owner as a module. Tests read the table back in the order of firing. Run as a
 * program, the same owner kills its own process in the middle of firing, at the time that the
 * command line gives.
 */
import { startControlPlane } from "../../controlPlane.ts";
import { ApiError, controlPlaneModule } from "../../module.ts";
import { provide } from "../../services.ts";
import { triggerOwners } from "../services.ts";

export const TYPE = "recorder";

/** Its triggers record each occasion. A refused body is "no". */
const recorder = (afterRecord: () => void) =>
  controlPlaneModule({
    name: TYPE,
    migrations: {
      "create-recorded": "CREATE TABLE recorded (position INTEGER PRIMARY KEY, occasion TEXT) STRICT",
    },
    provides: [
      provide(triggerOwners, ({ sql }) => ({
        type: TYPE,
        webhookPath: "/v1/recorder-webhooks",
        fire(_trigger, occasion) {
          const what = occasion.kind === "SCHEDULE" ? occasion.dueAt : occasion.body;
          sql.run`INSERT INTO recorded (occasion) VALUES (${what})`;
          // Runs after the insert but inside the caller's transaction, so a kill here leaves a row
          // that was never committed.
          afterRecord();
          // Thrown after the insert on purpose: a refused "no" is missing from the table only if
          // the refusal undoes the owner's writes.
          if (what === "no") throw new ApiError(409, "RECORDER_BUSY");
        },
      })),
    ],
  });

export async function startRecorder(dataRoot: string, now: () => number, afterRecord: () => void = () => {}) {
  const modules = [recorder(afterRecord)];
  const plane = await startControlPlane({ dataRoot, now, passwordHashCost: 16, modules });
  return {
    plane,
    recorded: () =>
      plane.sql.all`SELECT occasion FROM recorded ORDER BY position`.map((row) => row["occasion"]),
  };
}

// As a program of its own it is killed while a trigger fires.
if (import.meta.main) {
  const [dataRoot = "", time] = process.argv.slice(2);
  await startRecorder(
    dataRoot,
    () => Number(time),
    () => process.kill(process.pid, "SIGKILL"),
  );
}
