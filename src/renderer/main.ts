import { loadMessages } from "@corvane/localization/messageTables.ts";
import { DesktopFrame } from "./app/desktopFrame.ts";

// It has its questions on their way to the host, and hears whatever that tells, while the far larger rest of
// the page's code is still being read.
const frame = new DesktopFrame(globalThis.corvaneDesktop);

const [{ showFrame }] = await Promise.all([
  import("./app/showFrame.tsx"),
  loadMessages(frame.state().locale),
]);
showFrame(frame);
