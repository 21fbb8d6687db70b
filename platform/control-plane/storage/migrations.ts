/*
 * Brings the database's tables up to what the modules need. In one transaction it converts the
 * older count of migrations into names, then compares each module's recorded names with those it
 * defines and runs the rest in their order. A failure anywhere undoes all of it.
 */
import type { ControlPlane, ControlPlaneModule } from "../module.ts";

/** Early databases recorded how many of a module's migrations had run, not which. */
function nameCountedMigrations(
  { database, sql }: ControlPlane,
  modules: readonly ControlPlaneModule[],
): void {
  if (!sql.get`SELECT 1 FROM sqlite_schema WHERE name = 'modules'`) return;
  for (const row of database.prepare("SELECT name, migrations FROM modules").all()) {
    const module = modules.find(({ name }) => name === row["name"]);
    // Relies on the order of declaration: a count of 2 with migrations a, b and c records a and b.
    // New ones must therefore come after the old.
    for (const name of Object.keys(module?.migrations ?? {}).slice(0, Number(row["migrations"]))) {
      sql.run`INSERT INTO migrations VALUES (${String(row["name"])}, ${name})`;
    }
  }
  database.exec("DROP TABLE modules");
}

/** Its tables may have changed in ways that this release can't know. */
export class NewerDataError extends Error {
  constructor() {
    super("A newer version of Corvane has written it.");
  }
}

/** Applies all pending migrations, or none of them. */
export function migrate(plane: ControlPlane, modules: readonly ControlPlaneModule[]): void {
  const { database, sql } = plane;
  plane.transaction(() => {
    database.exec(`CREATE TABLE IF NOT EXISTS migrations (
      module TEXT NOT NULL, name TEXT NOT NULL, PRIMARY KEY (module, name)) STRICT`);
    // Must come before the names are read, or migrations that have already run would run again.
    nameCountedMigrations(plane, modules);
    for (const { name: module, migrations = {} } of modules) {
      const applied = sql.all`SELECT name FROM migrations WHERE module = ${module}`.map((row) =>
        String(row["name"]),
      );
      // A recorded name that the module doesn't define stops everything, so renaming or removing a
      // released migration locks out existing databases.
      if (applied.some((name) => !Object.hasOwn(migrations, name))) throw new NewerDataError();
      for (const [name, migration] of Object.entries(migrations)) {
        if (applied.includes(name)) continue;
        try {
          if (typeof migration === "string") database.exec(migration);
          else migration(plane);
        } catch (cause) {
          throw new Error(`The migration ${module}/${name} failed: ${(cause as Error).message}`, { cause });
        }
        // Recorded in the same transaction as the change itself, so neither can remain without the
        // other.
        sql.run`INSERT INTO migrations VALUES (${module}, ${name})`;
      }
    }
  });
}
