import type { DialogContent } from "../../os/dialogs/contract.ts";
import styles from "./dialogs.css";
import { element } from "./elements.ts";
import { FileBrowser } from "./fileBrowser.ts";
import { showMessage } from "./messageBox.ts";

export { respond } from "./host.ts";

/** Draws the dialog in this empty page. The icon is a PNG picture in Base64. */
export function show(content: DialogContent, icon: string): void {
  // The page may have the policy of the one that opened it, which allows no style elements.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  document.adoptedStyleSheets = [sheet];
  document.documentElement.lang = content.locale;
  document.title = content.title;
  document.head.append(element("link", { rel: "icon", href: `data:image/png;base64,${icon}` }));
  if (content.dialog === "message") {
    showMessage(content);
    return;
  }
  const browser = new FileBrowser(content);
  document.body.append(browser.root);
  void browser.start();
}
