import type { ShellPageContext } from "../../platform/desktop-shell/page.ts";
import members from "bridge-members";

declare const shellPageContext: ShellPageContext;

shellPageContext.expose("corvaneDesktop", members);

// Before the first picture: who signed in last chose these colours, also against the system's.
const query = new URLSearchParams(location.search);
const theme = query.get("theme");
const { dataset } = document.documentElement;
if (theme !== null) dataset["theme"] = theme;
if (query.has("frameless")) dataset["frameless"] = "";
