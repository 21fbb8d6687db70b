/*
 * Checks the `Exec` line and the MIME type of a generated desktop entry.
 */
import { expect, test } from "vitest";
import { desktopEntry } from "./urlScheme.ts";

test("a desktop entry starts the application from any path", () => {
  const entry = desktopEntry({
    scheme: "example",
    applicationId: "com.example",
    name: "Example",
    icon: "/opt/icon.png",
    command: ["/opt/node", "/opt/My $HOME/100%/node", "/opt/back\\slash/main.js"],
  });
  // Quoting escapes once and the whole value once more: `$` ends up behind two backslashes, and
  // one backslash becomes four.
  expect(entry).toContain(
    'Exec=/opt/node "/opt/My \\\\$HOME/100%%/node" "/opt/back\\\\\\\\slash/main.js" %u\n',
  );
  expect(entry).toContain("MimeType=x-scheme-handler/example;\n");
});
