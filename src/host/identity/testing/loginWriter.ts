/** `node loginWriter.ts FOLDER`: saves one login after the other and prints each once it is saved. */
import { writeSync } from "node:fs";
import { testLoginSession } from "../../../shared/testing/loginSession.ts";
import { createDesktopAuthSessionStore } from "../sessionStore.ts";

const store = createDesktopAuthSessionStore(process.argv[2] ?? "");
for (let version = (await store.load())?.version ?? 0; ; version += 1) {
  await store.save(testLoginSession({ version }));
  writeSync(1, `${version}\n`);
}
