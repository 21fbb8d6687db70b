/** What the rendering of a page and its extraction agree on. */

/** The attribute of elements that the page did not display. */
export const HIDDEN_MARK = "data-cvn-hidden";

/** How the text of a page begins that waits for its scripts. */
export const LOADING_TEXT = /^(?:loading|正在加载|请启用\s*javascript)/i;
