import { expect, test } from "vitest";
import { projectResourceReferenceError } from "./resources.ts";
import { projectIdFromRoute } from "./routes.ts";

const ID = "0A1B2C3D-1111-4222-8333-444455556666";

test.each([
  [`/projects/${ID}?view=board`, ID],
  [`/projects/${ID}/`, undefined],
  [`/projects/${ID.replace("-4", "-9")}`, undefined],
  [`/projects/${ID.replace("-8", "-c")}`, undefined],
])("the project of %s", (route, id) => {
  expect(projectIdFromRoute(route)).toBe(id);
});

test.each([
  ["URL", " https://example.com ", undefined],
  ["REPOSITORY", "file:///srv/code", undefined],
  ["DOCUMENT", "Shelf 4", undefined],
  ["DOCUMENT", " ", "referenceRequired"],
  ["DOCUMENT", "x".repeat(2049), "referenceInvalid"],
  ["LOCAL_DIRECTORY", "/srv", "referenceInvalid"],
  ["URL", "javascript:alert(1)", "urlInvalid"],
  ["URL", "docs/plan", "urlInvalid"],
  ["REPOSITORY", "https://ann:secret@example.com", "urlInvalid"],
])("resource reference %#", (type, reference, problem) => {
  expect(projectResourceReferenceError(type, reference)?.split(".").at(-1)).toBe(problem);
});
