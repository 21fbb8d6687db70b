/**
 * Lets the user mark places inside a viewer frame. The page posts `{type: ANNOTATION_STATE, active, marks}` to
 * the frame, and while that is active the frame posts `{type: ANNOTATION_MARK, target}` for each mark.
 */
export const ANNOTATION_STATE = "corvane-annotation-state";
export const ANNOTATION_MARK = "corvane-annotation-mark";
/** Posted by a frame once it listens. */
export const ANNOTATION_READY = "corvane-annotation-ready";

/** For the frame that shows the document. Where its pages carry no `data-page`, a click marks the visible area. */
export const OFFICE_ANNOTATION_SCRIPT = `(() => {
  let active = false;
  let boxes = [];
  addEventListener("message", ({ source, data }) => {
    if (source !== parent || data?.type !== "${ANNOTATION_STATE}") return;
    active = data.active === true;
    for (const box of boxes) box.remove();
    boxes = data.marks.map(({ page, bounds = { x: 0, y: 0, width: 1, height: 1 } }) => {
      const box = document.createElement("div");
      box.style.cssText = "position:absolute;pointer-events:none;outline:2px solid #e8a013;background:#e8a01322";
      for (const [side, share] of Object.entries({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height })) {
        box.style[side] = share * 100 + "%";
      }
      document.querySelector('[data-page="' + Number(page) + '"]')?.append(box);
      return box;
    });
  });
  addEventListener("pointerup", (event) => {
    if (!active || event.button !== 0) return;
    const selection = getSelection();
    const text = selection.toString().trim();
    // A click on text may be the first half of a double click.
    if (!text && event.target.closest("text")) return;
    const sheet = (text ? selection.getRangeAt(0).startContainer.parentElement : event.target).closest("[data-page]");
    if (!sheet && document.querySelector("[data-page]")) return;
    const target = sheet ? { page: Number(sheet.dataset.page) } : { viewport: { width: innerWidth, height: innerHeight } };
    if (text && sheet) {
      const [inner, outer] = [selection.getRangeAt(0).getBoundingClientRect(), sheet.getBoundingClientRect()];
      const [x, y] = [(inner.x - outer.x) / outer.width, (inner.y - outer.y) / outer.height];
      Object.assign(target, { elementType: "text", text, bounds: { x, y, width: inner.width / outer.width, height: inner.height / outer.height } });
      selection.removeAllRanges();
    }
    parent.postMessage({ type: "${ANNOTATION_MARK}", target }, "*");
  }, true);
  parent.postMessage({ type: "${ANNOTATION_READY}" }, "*");
})();`;

/** For a host page around that frame: passes these messages, and no others, up and down. */
export const OFFICE_ANNOTATION_RELAY_SCRIPT = `addEventListener("message", ({ source, data }) => {
  const children = Array.from(document.querySelectorAll("iframe"), (frame) => frame.contentWindow);
  if (source === parent && data?.type === "${ANNOTATION_STATE}") for (const child of children) child.postMessage(data, "*");
  if (children.includes(source) && ["${ANNOTATION_MARK}", "${ANNOTATION_READY}"].includes(data?.type)) parent.postMessage(data, "*");
});
parent.postMessage({ type: "${ANNOTATION_READY}" }, "*");`;
