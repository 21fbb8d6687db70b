/**
 * Lets the user mark places inside a viewer frame. The page posts `{type: ANNOTATION_STATE, active, marks}` to
 * the frame, and while that is active the frame posts `{type: ANNOTATION_MARK, target}` for each mark. With a
 * `passage`, a text without white space, the frame also scrolls to where that stands.
 */
export const ANNOTATION_STATE = "corvane-annotation-state";
export const ANNOTATION_MARK = "corvane-annotation-mark";
/** Posted by a frame once it listens. */
export const ANNOTATION_READY = "corvane-annotation-ready";

/** For the frame that shows the document. Where its pages carry no `data-page`, a click marks the visible area. */
export const OFFICE_ANNOTATION_SCRIPT = `(() => {
  let active = false;
  let boxes = [];
  let drag;
  const mark = (target) => parent.postMessage({ type: "${ANNOTATION_MARK}", target }, "*");
  function paint({ page, bounds: { x, y, width, height } = { x: 0, y: 0, width: 1, height: 1 } }) {
    const box = document.createElement("div");
    box.style.cssText = "position:absolute;pointer-events:none;outline:2px solid #e8a013;background:#e8a01333";
    for (const [side, share] of Object.entries({ left: x, top: y, width, height })) box.style[side] = share * 100 + "%";
    document.querySelector('[data-page="' + Number(page) + '"]')?.append(box);
    return box;
  }
  function place(sheet, { left, top, width, height }) {
    const outer = sheet.getBoundingClientRect();
    const bounds = { x: (left - outer.x) / outer.width, y: (top - outer.y) / outer.height, width: width / outer.width, height: height / outer.height };
    return { page: Number(sheet.dataset.page), ...(width >= 6 && height >= 6 && { bounds }) };
  }
  function reveal(passage) {
    const lines = Array.from(document.querySelectorAll("[data-page] text"));
    const texts = lines.map(({ textContent }) => textContent.replace(/\\s/g, ""));
    let rest = texts.join("").indexOf(passage);
    if (rest >= 0) lines[texts.findIndex(({ length }) => (rest -= length) < 0)].scrollIntoView({ block: "center" });
  }
  const dragged = ({ x, y }) => place(drag.sheet, new DOMRect(Math.min(x, drag.x), Math.min(y, drag.y), Math.abs(x - drag.x), Math.abs(y - drag.y)));
  addEventListener("message", ({ source, data }) => {
    if (source !== parent || data?.type !== "${ANNOTATION_STATE}") return;
    active = data.active === true;
    for (const box of boxes) box.remove();
    boxes = data.marks.map(paint);
    if (data.passage) reveal(data.passage);
  });
  addEventListener("mousedown", (event) => {
    const sheet = active && event.button === 0 && !event.target.closest("text") && event.target.closest("[data-page]");
    drag = sheet && { sheet, x: event.x, y: event.y };
    if (drag) event.preventDefault();
  });
  addEventListener("mousemove", (event) => {
    if (!drag) return;
    drag.box?.remove();
    drag.box = paint(dragged(event));
  });
  addEventListener("mouseup", (event) => {
    if (!active || event.button !== 0) return;
    const selection = getSelection();
    const text = selection.toString().trim();
    const sheet = text && selection.getRangeAt(0).startContainer.parentElement.closest("[data-page]");
    if (drag) mark(dragged(event));
    else if (sheet) mark({ ...place(sheet, selection.getRangeAt(0).getBoundingClientRect()), elementType: "text", text });
    else if (!document.querySelector("[data-page]")) mark({ viewport: { width: innerWidth, height: innerHeight } });
    if (sheet) selection.removeAllRanges();
    drag?.box?.remove();
    drag = undefined;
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
