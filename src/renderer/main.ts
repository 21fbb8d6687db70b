import { loadMessages } from "@corvane/localization/messageTables.ts";
import { DesktopFrame } from "./app/desktopFrame.ts";

const surface = new URLSearchParams(location.search).get("surface");
if (surface === null) {
  // It sends its requests to the host, and receives the host's events, while the far larger rest of
  // the page's code is still being read.
  const frame = new DesktopFrame(globalThis.corvaneDesktop);

  const [{ showFrame }] = await Promise.all([
    import("./app/showFrame.tsx"),
    loadMessages(frame.state().locale),
  ]);
  showFrame(frame);
} else {
  const { showSurface } = await import("./app/showSurface.tsx");
  await showSurface(surface);
}
