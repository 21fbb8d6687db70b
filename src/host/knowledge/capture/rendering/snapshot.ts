/*
 * Builds the source text of a promise that runs inside the page and resolves to its markup once
 * its visible text has stood still. Each DOM change leads to a comparison of the text, and only a
 * real difference restarts the timer; empty or loading text starts none. If a link on the page
 * leads to the wanted fragment, the promise also waits for a matching element or heading. Nothing
 * in it limits the whole wait, so the caller has to.
 */
import { HIDDEN_MARK, LOADING_TEXT } from "../extraction/pageState.ts";

/**
 * If the text changes 400 ms after the timer began, the earliest snapshot moves to 900 ms. When
 * the time is up, the state is cleared before the last check, as `update` would otherwise see no
 * difference and start no new timer.
 */
const QUIET_MS = 500;

/** An expression that gives a page's markup once its content has stood still, or nothing when it is too long. */
export const snapshotOf = (fragment: string, maxLength: number): string => `new Promise((resolve) => {
  const root =
    document.querySelector('article, main, [role="main"], #app, #root, #__next') ?? document.body;
  const loading = ${LOADING_TEXT};
  const fragmentOf = (text) => {
    let decoded = text;
    try { decoded = decodeURIComponent(text); } catch {}
    return decoded.normalize("NFKC").replace(/\\s/g, "").toLowerCase();
  };
  const section = fragmentOf(${JSON.stringify(fragment)});
  const isSection = section !== "" && !section.startsWith("/");

  const isWaiting = () => {
    if (!isSection) return false;
    const leadsThere = (link) => fragmentOf(link.getAttribute("href").slice(1)) === section;
    if (![...document.querySelectorAll('a[href^="#"]')].some(leadsThere)) return false;
    const headings = "h1, h2, h3, h4, h5, h6, [role=heading]";
    const isThere = (element) =>
      fragmentOf(element.id || element.getAttribute("name") || "") === section ||
      (element.matches(headings) && fragmentOf(element.textContent) === section);
    return ![...document.querySelectorAll(headings + ', [id], a[name]:not([href^="#"])')].some(isThere);
  };

  const take = () => {
    for (const element of document.body.querySelectorAll("*")) {
      const { display, visibility } = getComputedStyle(element);
      element.toggleAttribute("${HIDDEN_MARK}", display === "none" || visibility === "hidden");
    }
    const markup = document.documentElement.outerHTML;
    return markup.length > ${maxLength} ? null : markup;
  };

  let state;
  let timer;
  const observer = new MutationObserver(() => update());
  const update = () => {
    const text = (root.innerText ?? "").trim();
    const next = (isWaiting() ? "waiting:" : "ready:") + text;
    if (next === state) return;
    state = next;
    clearTimeout(timer);
    if (next.startsWith("waiting:") || text === "" || loading.test(text)) return;
    timer = setTimeout(() => {
      const settled = state;
      state = undefined;
      if (!isWaiting() && settled === "ready:" + (root.innerText ?? "").trim()) {
        observer.disconnect();
        resolve(take());
      } else update();
    }, ${QUIET_MS});
  };
  observer.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
  update();
})`;
