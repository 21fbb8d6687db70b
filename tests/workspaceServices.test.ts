/*
 * Two journeys call services through `app.invoke` and check their replies for the signed-in
 * workspace.
 */
import { expect } from "vitest";
import { journey } from "./support/journey.ts";

journey("a page reaches a lazily loaded service, also after a restart", async ({ app }) => {
  const load = () => app.invoke("memberships.load", app.workspace.id);
  expect(await load()).toMatchObject({ actorId: app.actorId, currentRole: "OWNER" });
  await app.restart();
  // An array inside `toMatchObject` must match in length too, so this expects exactly one member.
  expect(await load()).toMatchObject({ members: [{ email: "ann@example.com" }] });
});

journey("a page sends its files without a batch, since redaction is off", async ({ app }) => {
  const begin = "productSettings.desensitization.beginFileBatch";
  expect(await app.invoke(begin, app.workspace.id, "upload", 2)).toBeUndefined();
});
