/** A region is heard only if it was there before its text. */
const READY_MS = 150;
const KEPT_MS = 60_000;

let lines: ShadowRoot | undefined;
const said = new Set<string>();

/**
 * Lets screen readers say what has arrived, once for each id. In a page, its text would stand there twice for whoever
 * searches or copies it.
 */
export function announce(id: string, text: string): void {
  if (text === "" || said.has(id)) return;
  said.add(id);
  const isNew = !lines?.host.isConnected;
  if (isNew) {
    const region = document.createElement("div");
    region.ariaLive = "polite";
    region.ariaRelevant = "additions";
    region.className = "sr-only";
    lines = region.attachShadow({ mode: "closed" });
    document.body.append(region);
  }
  const line = document.createElement("p");
  line.textContent = text;
  setTimeout(() => lines?.append(line), isNew ? READY_MS : 0);
  setTimeout(() => {
    line.remove();
    said.delete(id);
  }, KEPT_MS);
}
